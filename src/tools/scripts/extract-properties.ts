import { chooseScriptValue, getVisibleInInspector, type VisibleInInspectorEntry } from "korvale-editor-tools";

/** A property that a script shows, with the value that it has at first. NaN if that can't be told before the game runs. */
export type ScriptProperty = VisibleInInspectorEntry & { defaultValue?: unknown };

/** What a script's module gets when it asks for others. */
export type Require = (name: string) => unknown;

type ScriptClass = new (object: unknown) => Record<string, unknown>;

/** Loops such as `while (list.hasChildNodes()) list.firstChild.remove()` must end. Functions run out first: without them, the rest fails. */
const maxAnswers = 50_000;
const maxReads = 2 * maxAnswers;
const maxDepth = 10_000;

/** What becomes text of it isn't known. */
const unknownText = "\uFFFF";

/**
 * Stands for the object that a script is attached to: whatever a constructor reads, calls or sets of it is there, and each
 * part of it is such a mock too.
 */
export function createMock(depth = 0): object {
	const record: Record<PropertyKey, unknown> = { length: 0, toString: () => unknownText };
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

/**
 * Stand-ins for the object of a script. Once a constructor passes it to the engine, such as by `lamp.parent = mesh`, only a real one
 * will do. Nobody knows its name and place here.
 */
const standIns: readonly ((require: Require) => object)[] = [
	() => createMock(),
	...(["Mesh", "PointLight", "FreeCamera", "Scene"] as const).map((type) => (require: Require) => {
		const engine = require("korvale") as typeof import("korvale");
		const scene = new engine.Scene(new engine.NullEngine());
		const place = new engine.Vector3(Number.NaN, Number.NaN, Number.NaN);
		if (type === "Mesh") {
			const mesh = engine.MeshBuilder.CreateBox(unknownText, {}, scene);
			mesh.position = place;
			return mesh;
		}
		return type === "Scene" ? scene : new engine[type](unknownText, place, scene);
	}),
];

function makeInstance(type: ScriptClass, code: string, require: Require): Record<string, unknown> | undefined {
	for (const makeObject of /\brequire\("korvale["/]/.test(code) ? standIns : standIns.slice(0, 1)) {
		try {
			return runWithPage(() => new type(makeObject(require)));
		} catch {
			// The next one may do.
		}
	}
	return undefined;
}

/** Without functions, which can't travel to the editor. JSON would also lose endless numbers, such as a maximum. */
function copyData(value: unknown): unknown {
	if (Array.isArray(value)) {
		return value.map(copyData);
	}
	const entries = typeof value === "object" && value !== null ? Object.entries(value) : null;
	return entries
		? Object.fromEntries(entries.filter(([, part]) => typeof part !== "function").map(([key, part]) => [key, copyData(part)]))
		: value;
}

/** Only data can travel to the editor. */
function readDefault({ propertyKey, configuration }: VisibleInInspectorEntry, instance: Record<string, unknown> | undefined): unknown {
	const choose = (own: unknown) => chooseScriptValue(configuration, undefined, own);
	try {
		const value = choose(instance ? instance[propertyKey] : Number.NaN);
		if (Array.isArray(value)) {
			return value.map((component) => (typeof component === "number" ? component : Number.NaN));
		}
		return String(value).includes(unknownText) ? choose(Number.NaN) : value;
	} catch {
		return choose(Number.NaN);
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
	const instance = makeInstance(type as ScriptClass, code, require); // only classes have such a list
	const properties = copyData(shown) as VisibleInInspectorEntry[]; // of the same shape
	return properties.map((property) => ({ ...property, defaultValue: readDefault(property, instance) }));
}
