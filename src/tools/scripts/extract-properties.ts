import { getVisibleInInspector, type VisibleInInspectorEntry } from "korvale-editor-tools";

/** A property that a script shows, with the value that it has at first. */
export type ScriptProperty = VisibleInInspectorEntry & { defaultValue?: unknown };

/** What a script's module gets when it asks for others. */
export type Require = (name: string) => unknown;

type ScriptClass = new (object: unknown) => Record<string, unknown>;

/** Loops such as `while (list.hasChildNodes()) list.firstChild.remove()` must end. Functions run out first: without them, the rest fails. */
const maxAnswers = 50_000;
const maxReads = 2 * maxAnswers;
const maxDepth = 10_000;

/**
 * Stands for the object that a script is attached to: whatever a constructor reads, calls or sets of it is there, and each
 * part of it is such a mock too.
 */
export function createMock(depth = 0): object {
	const record: Record<PropertyKey, unknown> = { length: 0 };
	const parts = new Map<string, { mock: object; reads: number }>();
	let answers = 0;
	const getPart = (name: string) => {
		const part = parts.get(name) ?? { mock: createMock(depth + 1), reads: 0 };
		parts.set(name, part);
		return depth < maxDepth && ++part.reads <= maxReads ? part.mock : undefined;
	};
	// biome-ignore lint/complexity/useArrowFunction: arrow functions can't be constructed
	return new Proxy(function () {}, {
		get(_, name) {
			if (name === Symbol.iterator) {
				return () => [].values(); // as a list it is empty
			}
			// By other symbols the language itself asks, and takes no mock for an answer.
			return name in record || typeof name !== "string" ? record[name] : getPart(name);
		},
		set(_, name, value) {
			record[name] = value;
			return true;
		},
		apply: () => (depth < maxDepth && ++answers <= maxAnswers ? createMock(depth + 1) : undefined),
		construct: () => createMock(depth + 1),
	});
}

function loadModule(code: string, path: string, require: Require): { default?: unknown } {
	const module = { exports: {} };
	const names = ["exports", "require", "module", "__filename", "__dirname"];
	const run = new Function(...names, `${code}\n//# sourceURL=${path}`);
	run(module.exports, require, module, path, path.replace(/\/[^/]*$/, ""));
	return module.exports;
}

/** Only data can travel to the editor. Numbers without end are none in its files. */
function toData(value: unknown): unknown {
	const list = (value as { asArray?(): unknown } | null | undefined)?.asArray?.() ?? value;
	try {
		return JSON.parse(JSON.stringify(list) ?? "null") ?? undefined;
	} catch {
		return undefined;
	}
}

/** As where a game starts for the first time: scripts parse what they have saved. */
const emptyStorage = { length: 0, key: () => null, getItem: () => null, setItem() {}, removeItem() {}, clear() {} };

const storages = { localStorage: emptyStorage, sessionStorage: emptyStorage };

/** Newer versions of Node.js have storages of their own, which don't work without a file. */
function replaceStorages() {
	for (const [name, value] of Object.entries(storages)) {
		Object.defineProperty(globalThis, name, { value, configurable: true });
	}
}

/**
 * Scripts are written for a page. What only a page has, such as its document, is a mock here once it is missed: a script that reads
 * the best score there would lose its initial values.
 */
function runWithPage<T>(run: () => T): T {
	try {
		return run();
	} catch (error) {
		const [, missing] = /^ReferenceError: (\w+) is not defined$/.exec(String(error)) ?? [];
		if (!missing) {
			throw error;
		}
		Reflect.set(globalThis, missing, Object.assign(createMock(), storages));
		return runWithPage(run);
	}
}

function readDefaults(properties: ScriptProperty[], type: ScriptClass) {
	try {
		const instance = runWithPage(() => new type(createMock()));
		for (const property of properties) {
			property.defaultValue = toData(instance[property.propertyKey]);
		}
	} catch {
		// Those that are missing have the usual values of their types.
	}
}

/**
 * Runs a compiled script as far as it takes to learn which properties its class shows, and what they are at first.
 * Null when it shows none.
 */
export function extractProperties(code: string, path: string, require: Require): ScriptProperty[] | null {
	replaceStorages();
	const type = runWithPage(() => loadModule(code, path, require)).default;
	const shown = getVisibleInInspector(type);
	if (!shown) {
		return null;
	}
	const properties = toData(shown) as ScriptProperty[]; // the list, less what is no data
	readDefaults(properties, type as ScriptClass); // only classes have such a list
	return properties;
}
