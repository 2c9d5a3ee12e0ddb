import { requestSync } from "../link.ts";
import type { PageWindow } from "../listen-in.ts";
import { dirname } from "../paths.ts";
import { Buffer, builtins, process, setImmediate } from "./builtins.ts";
import { nameInStacks } from "./stack-names.ts";

interface Module {
	id: string;
	filename: string;
	exports: unknown;
	loaded: boolean;
	require: Require;
}

interface Require {
	(request: string): unknown;
	resolve(request: string): string;
	cache: Record<string, Module>;
}

type ModuleProvider = (request: string, from: string) => unknown | undefined;

/** One cache for the whole page, so that each file is loaded only once. */
const cache: Record<string, Module> = Object.create(null);
/** Importing module and specifier → file. Saves the search for modules that are loaded already. */
const found = new Map<string, string>();
const provided = new Map<string, unknown>();
const providers: ModuleProvider[] = [];

const notFound = (request: string, from: string) =>
	Object.assign(new Error(`Cannot find module '${request}'\nRequire stack:\n- ${from}`), { code: "MODULE_NOT_FOUND" });

function load(path: string, source: string, globals?: Record<string, unknown>, page?: PageWindow): Module {
	const require = createRequire(path);
	const module: Module = { id: path, filename: path, exports: {}, loaded: false, require };
	// Known before it runs: modules may ask for each other.
	cache[path] = module;
	try {
		run(module, source, globals, page);
		module.loaded = true;
	} catch (error) {
		delete cache[path];
		throw error;
	}
	return module;
}

/** Errors of the language's own parsers don't say which file they are about. */
function parse<T>(path: string, read: () => T, findLocation = () => ""): T {
	try {
		return read();
	} catch (error) {
		const { name, message } = error as Error; // of a parser
		throw name === "SyntaxError" ? new SyntaxError(`${path}${findLocation()}: ${message}`) : error;
	}
}

/** Line and column, which browsers tell only of scripts in the page. Code that has such an error doesn't run there either. */
function findSyntaxError(code: string): string {
	let location = "";
	const note = (event: ErrorEvent) => {
		location = `:${event.lineno}:${event.colno}`;
		event.preventDefault();
		event.stopImmediatePropagation();
	};
	const script = Object.assign(document.createElement("script"), { text: code });
	window.addEventListener("error", note, { capture: true });
	document.head.append(script);
	script.remove();
	window.removeEventListener("error", note, { capture: true });
	return location;
}

function run(module: Module, source: string, globals: Record<string, unknown> = {}, page: typeof globalThis = globalThis): void {
	const path = module.filename;
	if (path.endsWith(".json")) {
		module.exports = parse(path, () => JSON.parse(source));
		return;
	}
	if (path.endsWith(".node")) {
		throw new Error(`${path} is a native add-on, which a page can't load.`);
	}
	// Node's globals are parameters of an outer function, so that a module can redeclare them.
	const text = source.replace(/^\uFEFF?(#!.*)?/, "");
	const outer = { process, Buffer, global: page, setImmediate, ...globals };
	const code = `(function (${Object.keys(outer).join(", ")}) { return function (exports, require, module, __filename, __dirname) {${text}\n}; })\n//# sourceURL=${nameInStacks(path, page)}`;
	// Running code from outside is what this loader is for. Indirect: the code sees the page's globals, nothing of ours.
	const evaluate = () => page.eval(code);
	const wrapped = parse(path, evaluate, () => findSyntaxError(code))(...Object.values(outer));
	wrapped.call(module.exports, module.exports, module.require, module, path, dirname(path));
}

function createRequire(from: string): Require {
	return Object.assign((request: string) => requireFrom(request, from), {
		resolve: (request: string) => modules.resolve(request, from),
		cache,
	});
}

function findFile(request: string, from: string): { path: string; source: string } {
	const file = requestSync("modules.find", request, from);
	if (!file) {
		throw notFound(request, from);
	}
	return file;
}

function requireFrom(request: string, from: string): unknown {
	if (provided.has(request)) {
		return provided.get(request);
	}
	for (const provide of providers) {
		const exports = provide(request, from);
		if (exports !== undefined) {
			return exports;
		}
	}
	const builtin = request.replace(/^node:/, "");
	if (Object.hasOwn(builtins, builtin)) {
		return builtins[builtin];
	}
	const key = `${from}\0${request}`;
	const known = cache[found.get(key) ?? request];
	if (known) {
		return known.exports;
	}
	const file = findFile(request, from);
	found.set(key, file.path);
	return (cache[file.path] ?? load(file.path, file.source)).exports;
}

/**
 * CommonJS from outside the application: plug-ins, play bundles, scripts of agents. Synchronous, as such code expects it.
 * What the page provides comes first, so that such code works with the very objects that the editor runs on.
 */
export const modules = {
	/** `from`: the file or folder that asks; it matters for relative requests and for packages. */
	require: (request: string, from = "/"): unknown => requireFrom(request, from),
	/** Runs a file as it is now, and keeps nothing of it. `globals` stand in its code for those of `page`, which may be in a frame. */
	requireAnew(path: string, globals?: Record<string, unknown>, page?: PageWindow): unknown {
		const file = findFile(path, "/");
		try {
			return load(file.path, file.source, globals, page).exports;
		} finally {
			modules.forget(file.path);
		}
	},
	/** The whole request must be `name`. */
	provide(name: string, exports: unknown): void {
		provided.set(name, exports);
	},
	/** The first that answers anything wins. */
	addProvider(provide: ModuleProvider): void {
		providers.push(provide);
	},
	/** The next load reads the files again: this one, or all of a folder. */
	forget(fileOrFolder: string): void {
		const forgotten = fileOrFolder.replaceAll("\\", "/").replace(/\/$/, "");
		for (const path of Object.keys(cache)) {
			if (path === forgotten || path.startsWith(`${forgotten}/`)) {
				delete cache[path];
			}
		}
		found.clear();
	},
	resolve(request: string, from: string): string {
		const path = requestSync("modules.resolve", request, from);
		if (!path) {
			throw notFound(request, from);
		}
		return path;
	},
};
