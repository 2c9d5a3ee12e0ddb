// Node's own modules, as far as plug-ins, play bundles and scripts of a page can use them.
import { Buffer } from "buffer";
import * as events from "events";
import * as stream from "readable-stream";

import { fileUrl } from "../../urls.ts";
import { requestSync } from "../link.ts";
import * as paths from "../paths.ts";
import { application } from "../system.ts";
import { childProcess } from "./child-process.ts";
import { fs, fsPromises } from "./fs.ts";
import { util } from "./util.ts";

const path = {
	...paths,
	sep: "/",
	delimiter: application.platform === "win32" ? ";" : ":",
	// The last absolute part wins: for "/a", "b", "/c", "d", `start` is 2 and only "/c" and "d"
	// are joined. Without an absolute part, all count from the application's folder.
	resolve: (...parts: string[]) => {
		const start = parts.findLastIndex((part) => paths.isAbsolute(part));
		return start < 0 ? paths.join(application.folder, ...parts) : paths.join(...parts.slice(start));
	},
	parse: (path: string) => {
		const base = paths.basename(path);
		const ext = paths.extname(path);
		// The end is computed because `slice(0, -ext.length)` would give an empty name when there
		// is no extension.
		return { root: path.startsWith("/") ? "/" : "", dir: paths.dirname(path), base, ext, name: base.slice(0, base.length - ext.length) };
	},
	// As in Node, `base` takes precedence over `name` and `ext`.
	format: ({ dir = "", base = "", name = "", ext = "" }) => paths.join(dir, base || name + ext),
};

const os = {
	EOL: application.platform === "win32" ? "\r\n" : "\n",
	arch: () => application.arch,
	platform: () => application.platform,
	type: () => ({ win32: "Windows_NT", darwin: "Darwin", linux: "Linux" })[application.platform],
	homedir: () => application.home,
	tmpdir: () => application.temporary,
	// Only the number of entries tells something; model and speed are placeholders.
	cpus: () => Array.from({ length: application.processors }, () => ({ model: "", speed: 0 })),
	availableParallelism: () => application.processors,
};

const url = {
	URL,
	URLSearchParams,
	// `/(?!)/` never matches, so other platforms keep the leading slash. On Windows, "/C:/a"
	// becomes "C:/a".
	fileURLToPath: (url: string | URL) =>
		decodeURIComponent(new URL(url).pathname).replace(application.platform === "win32" ? /^\// : /(?!)/, ""),
	pathToFileURL: (path: string) => new URL(`file://${fileUrl(path)}`),
};

/**
 * Collects the parts and has them hashed by the main process only in `digest`, which blocks the
 * page for one request. The answer arrives as hex text and is turned back into bytes.
 */
class Hash {
	private parts: Uint8Array[] = [];

	constructor(private readonly algorithm: string) {}

	update(data: string | Uint8Array): this {
		this.parts.push(typeof data === "string" ? Buffer.from(data) : data);
		return this;
	}

	digest(encoding?: "hex" | "base64"): string | Buffer {
		const bytes = Buffer.from(requestSync("digests.compute", this.algorithm, Buffer.concat(this.parts)), "hex");
		return encoding ? bytes.toString(encoding) : bytes;
	}
}

const crypto = {
	webcrypto: globalThis.crypto,
	randomUUID: () => globalThis.crypto.randomUUID(),
	randomBytes: (size: number) => Buffer.from(globalThis.crypto.getRandomValues(new Uint8Array(size))),
	createHash: (algorithm: string) => new Hash(algorithm),
	timingSafeEqual: (a: Uint8Array, b: Uint8Array) => {
		if (a.length !== b.length) {
			throw new RangeError("Input buffers must have the same byte length");
		}
		// Goes through all bytes instead of stopping at the first difference, so that the duration
		// doesn't tell where it is. For [1, 2] and [1, 3], the result is 0 | 1 = 1, hence false.
		return a.reduce((difference, byte, index) => difference | (byte ^ b[index]!), 0) === 0;
	},
};

export const process = {
	platform: application.platform,
	arch: application.arch,
	env: application.env,
	argv: [] as string[],
	version: "v20.0.0",
	versions: { node: "20.0.0" },
	cwd: () => application.folder,
	// A microtask runs after the current code, but before any timer.
	nextTick: (task: (...args: unknown[]) => void, ...args: unknown[]) => queueMicrotask(() => task(...args)),
	// Drops the listener, and returns `process` for chained calls.
	on: () => process,
	// Read anew at each access, while `platform`, `arch` and `env` are taken once when this module
	// loads.
	get pid() {
		return application.processId;
	},
};

const timers = {
	setTimeout: globalThis.setTimeout,
	clearTimeout: globalThis.clearTimeout,
	setInterval: globalThis.setInterval,
	clearInterval: globalThis.clearInterval,
	setImmediate,
};

/**
 * Being a hoisted declaration, it can already be used in `timers` above. Its result is a timeout's
 * id, so `clearTimeout` cancels it.
 */
export function setImmediate(task: (...args: unknown[]) => void, ...args: unknown[]) {
	return globalThis.setTimeout(task, 0, ...args);
}

/**
 * The keys are the names that scripts ask for. "events" gives the class itself, as in Node, and
 * both names for paths share one object.
 */
export const builtins: Record<string, unknown> = {
	buffer: { Buffer },
	child_process: childProcess,
	crypto,
	events: events.EventEmitter,
	fs,
	"fs/promises": fsPromises,
	os,
	path,
	"path/posix": path,
	perf_hooks: { performance },
	process,
	stream,
	timers,
	url,
	util,
};

export { Buffer };
