import { files, paths } from "desktop-shell/page";
import { Engine, FileReading, Observable, type Observer, TextureParsing, WebRequest } from "korvale";
import { temporaryDirectoryName } from "../../../../tools/project.ts";
import { isValidUrl } from "../../../../tools/tools.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { formatConsoleArgument } from "./console-text.ts";
import type { GameSources } from "./game-sources.ts";

/*
 * A game runs in the editor's page, on the editor's engine. While it does, the sandbox stands between them: it leads the game's
 * requests to the project's files, shows its console in the panel, and takes back all that the game has begun when it ends.
 * Each part replaces something for the while and says how that is put back.
 */

type AnyFunction = (...args: never[]) => unknown;
type Callable = (this: unknown, ...args: unknown[]) => unknown;

/** A file that the game is about to ask for, already on its way. */
export interface EarlyFile {
	path: string;
	content: Promise<Uint8Array>;
}

interface Sandbox {
	editor: EditorWindow;
	early: EarlyFile | undefined;
	projectFolder: string;
	/** The folder of the compiled game, which stands in the call stack of all that it does, also after it has waited. */
	codeFolder: string;
	sources: GameSources;
	/** Run from the last to the first. */
	restore: (() => void)[];
}

let sandbox: Sandbox | null = null;

/** Call it before any code of the game is loaded. */
export function applyOverrides(editor: EditorWindow, sources: GameSources, early?: EarlyFile): void {
	restorePlayOverrides();
	const projectFolder = paths.dirname(editor.state.projectPath!);
	const codeFolder = paths.join(projectFolder, temporaryDirectoryName, "play");
	sandbox = { editor, early, projectFolder, codeFolder, sources, restore: [] };
	for (const part of [
		keepPageEvents,
		keepObservers,
		keepTimers,
		keepElements,
		keepSources,
		leadRequests,
		leadTextures,
		keepEngine,
		echoConsole,
		echoUncaughtErrors,
	]) {
		part(sandbox);
	}
}

/** Takes back whatever the game has done to the page. Without a game it changes nothing. */
export function restorePlayOverrides(): void {
	const ending = sandbox;
	sandbox = null;
	for (const restore of ending?.restore.reverse() ?? []) {
		try {
			restore();
		} catch (error) {
			console.error("A part of the game could not be ended.", error);
		}
	}
}

/** Deep enough for a script that calls through many layers of the engine. */
const longestStack = 60;

function isCalledByGame({ codeFolder }: Sandbox): boolean {
	const limit = Error.stackTraceLimit;
	Error.stackTraceLimit = longestStack;
	const { stack = "" } = new Error();
	Error.stackTraceLimit = limit;
	return stack.includes(codeFolder);
}

/** Puts another function in the place of one, until the game ends. Whatever the game itself put there goes with it. */
function replace(sandbox: Sandbox, owner: object, name: string, make: (original: Callable) => Callable): void {
	const functions = owner as Record<string, AnyFunction>;
	const original = functions[name];
	if (original) {
		functions[name] = make(original as Callable) as AnyFunction;
		sandbox.restore.push(() => {
			functions[name] = original;
		});
	}
}

// ── What the game has begun ──

const timers = [
	{ start: "setTimeout", clear: "clearTimeout", isOnce: true },
	{ start: "setInterval", clear: "clearInterval", isOnce: false },
	{ start: "requestAnimationFrame", clear: "cancelAnimationFrame", isOnce: true },
	{ start: "requestIdleCallback", clear: "cancelIdleCallback", isOnce: true },
];

function keepTimers(sandbox: Sandbox) {
	for (const { start, clear, isOnce } of timers) {
		const running = new Set<unknown>();
		const originalClear = (globalThis as unknown as Record<string, Callable>)[clear]!;
		sandbox.restore.push(() => {
			for (const id of running) {
				originalClear.call(globalThis, id);
			}
		});
		replace(sandbox, globalThis, start, (original) => (callback, ...rest) => {
			if (!isCalledByGame(sandbox)) {
				return original.call(globalThis, callback, ...rest);
			}
			const run = (...values: unknown[]) => {
				running.delete(id);
				return (callback as Callable).apply(globalThis, values);
			};
			const id = original.call(globalThis, isOnce && typeof callback === "function" ? run : callback, ...rest);
			running.add(id);
			return id;
		});
		replace(sandbox, globalThis, clear, (original) => (id) => {
			running.delete(id);
			return original.call(globalThis, id);
		});
	}
}

interface Listening {
	target: EventTarget;
	type: string;
	listener: unknown;
	capture: boolean;
}

const isCapture = (options: unknown) =>
	typeof options === "object" ? (options as AddEventListenerOptions | null)?.capture === true : options === true;

function keepPageEvents(sandbox: Sandbox) {
	const listening = new Map<EventTarget, Listening[]>();
	const { prototype } = EventTarget;
	const remove = prototype.removeEventListener as unknown as Callable;
	sandbox.restore.push(() => {
		for (const { target, type, listener, capture } of [...listening.values()].flat()) {
			remove.call(target, type, listener, capture);
		}
	});
	replace(
		sandbox,
		prototype,
		"addEventListener",
		(original) =>
			function (this: unknown, type, listener, options) {
				const target = (this ?? globalThis) as EventTarget;
				original.call(target, type, listener, options);
				// What is no part of the page ends with the game's own objects.
				if ((target instanceof Node || target === window) && isCalledByGame(sandbox)) {
					listening.set(target, [...(listening.get(target) ?? []), { target, type: String(type), listener, capture: isCapture(options) }]);
				}
			},
	);
	replace(
		sandbox,
		prototype,
		"removeEventListener",
		(original) =>
			function (this: unknown, type, listener, options) {
				const target = (this ?? globalThis) as EventTarget;
				original.call(target, type, listener, options);
				const left = listening
					.get(target)
					?.filter((one) => one.type !== type || one.listener !== listener || one.capture !== isCapture(options));
				left?.length ? listening.set(target, left) : listening.delete(target);
			},
	);
	for (const target of [window, document, document.body, sandbox.editor.layout.preview.engine?.inputElement]) {
		keepHandlers(sandbox, target as unknown as Record<string, unknown>);
	}
}

/** `window.onkeydown = …` */
function keepHandlers({ restore }: Sandbox, target: Record<string, unknown> | null | undefined) {
	const handlers: [string, unknown][] = [];
	for (const name in target) {
		if (name.startsWith("on")) {
			handlers.push([name, target[name]]);
		}
	}
	restore.push(() => {
		for (const [name, handler] of handlers) {
			if (target![name] !== handler) {
				target![name] = handler;
			}
		}
	});
}

/** Buttons and texts that the game has put over the page. */
function keepElements(sandbox: Sandbox) {
	const made: WeakRef<Element>[] = [];
	sandbox.restore.push(() => {
		for (const element of made.flatMap((reference) => reference.deref() ?? [])) {
			element.remove();
			if (element instanceof HTMLMediaElement) {
				element.pause();
			}
		}
	});
	replace(
		sandbox,
		Document.prototype,
		"createElement",
		(original) =>
			function (this: unknown, ...args) {
				const element = original.apply(this, args) as Element;
				if (isCalledByGame(sandbox)) {
					made.push(new WeakRef(element));
				}
				return element;
			},
	);
}

/** What goes on by itself, with nothing of the game left: sounds, connections, other threads. */
const sources: Record<string, (source: never) => unknown> = {
	Audio: (audio: HTMLAudioElement) => audio.pause(),
	AudioContext: (context: AudioContext) => context.state !== "closed" && context.close(),
	EventSource: (source: EventSource) => source.close(),
	WebSocket: (socket: WebSocket) => socket.close(),
	Worker: (worker: Worker) => worker.terminate(),
};

function keepSources(sandbox: Sandbox) {
	const page = globalThis as unknown as Record<string, new (...args: unknown[]) => object>;
	for (const [name, end] of Object.entries(sources)) {
		const original = page[name]!;
		const made: WeakRef<object>[] = [];
		const construct = (type: typeof original, args: unknown[], newTarget: typeof original) => {
			const source: object = Reflect.construct(type, args, newTarget);
			// The engine makes some on behalf of the game, and goes on using them.
			const call = { stack: "" };
			Error.captureStackTrace(call, construct);
			if (call.stack.split("\n")[1]?.includes(sandbox.codeFolder)) {
				made.push(new WeakRef(source));
			}
			return source;
		};
		page[name] = new Proxy(original, { construct });
		sandbox.restore.push(() => {
			page[name] = original;
			for (const source of made) {
				const left = source.deref();
				if (left) {
					end(left as never); // of the class that this row names
				}
			}
		});
	}
}

type AnyObservable = Observable<unknown>;

function keepObservers(sandbox: Sandbox) {
	const kept = new Map<AnyObservable, Set<Observer<unknown>>>();
	const { prototype } = Observable;
	const remove = prototype.remove as unknown as Callable;
	sandbox.restore.push(() => {
		for (const [observable, observers] of kept) {
			for (const observer of observers) {
				remove.call(observable, observer);
			}
		}
	});
	for (const name of ["add", "addOnce"]) {
		replace(
			sandbox,
			prototype,
			name,
			(original) =>
				function (this: unknown, callback) {
					const observer = original.call(this, callback) as Observer<unknown>;
					if (isCalledByGame(sandbox)) {
						const observable = this as AnyObservable;
						kept.set(observable, (kept.get(observable) ?? new Set()).add(observer));
					}
					return observer;
				},
		);
	}
	replace(
		sandbox,
		prototype,
		"remove",
		(original) =>
			function (this: unknown, target) {
				const observers = kept.get(this as AnyObservable);
				for (const observer of observers ?? []) {
					if (observer === target || observer.callback === target) {
						observers!.delete(observer);
						break;
					}
				}
				if (observers?.size === 0) {
					kept.delete(this as AnyObservable);
				}
				return original.call(this, target);
			},
	);
	replace(
		sandbox,
		prototype,
		"clear",
		(original) =>
			function (this: unknown) {
				const observers = kept.get(this as AnyObservable);
				kept.delete(this as AnyObservable);
				if (!isCalledByGame(sandbox)) {
					return original.call(this);
				}
				// The editor and the engine go on listening.
				for (const observer of observers ?? []) {
					remove.call(this, observer);
				}
				return undefined;
			},
	);
}

/** Render loops, the reading of textures, the pointer and the screen, and the scenes of further levels. */
function keepEngine(sandbox: Sandbox) {
	const { editor, restore } = sandbox;
	const { engine } = editor.layout.preview;
	const loops = [...(engine?.activeRenderLoops ?? [])];
	const scenes = new Set(engine?.scenes);
	const { parser } = TextureParsing;
	const { read } = FileReading;
	FileReading.read = (url) => readFile(sandbox, url);
	restore.push(() => {
		TextureParsing.parser = parser;
		FileReading.read = read;
		if (!engine || engine.isDisposed) {
			return;
		}
		engine.stopRenderLoop();
		for (const loop of loops) {
			engine.runRenderLoop(loop);
		}
		if (engine.isPointerLocked) {
			engine.exitPointerLock();
		}
		engine.exitFullscreen();
		engine.resize();
		for (const scene of engine.scenes.filter((scene) => !scenes.has(scene))) {
			scene.dispose();
		}
	});
}

// ── Where the game's files are ──

/** Players get an exported scene's thousands of files from their servers one by one; here those asked for together come together. */
async function readFile(sandbox: Sandbox, url: string): Promise<ArrayBuffer> {
	const path = findServed(sandbox, url) ?? url;
	if (paths.isAbsolute(path)) {
		const early = sandbox.early?.path === path ? sandbox.early.content : undefined;
		// Later it may have changed, and whoever has it may change it.
		sandbox.early = early ? undefined : sandbox.early;
		return (await (early ?? files.read(path))).buffer as ArrayBuffer; // holds this file alone
	}
	const response = await fetch(url);
	if (!response.ok) {
		throw new Error(`the server answered ${response.status} ${response.statusText}`.trimEnd());
	}
	return response.arrayBuffer();
}

const isComplete = (address: string) => paths.isAbsolute(address) || isValidUrl(address);

/** Games name their files from the folder that their server shows, or from the one of the exported scenes. */
const normalize = (address: string) => address.replace(/^scene\//, "");

/** What the game's own server shows under an address, which may begin with a slash: the pages of players are no files. */
function findServed({ projectFolder }: Sandbox, address: string): string | undefined {
	if (isValidUrl(address) || paths.isInside(projectFolder, address)) {
		return undefined;
	}
	const served = paths.join(projectFolder, "public", address);
	return files.existsSync(served.replace(/[?#].*$/, "")) ? served : undefined;
}

/** What the editor derives from the project lies beside the project file. */
function leadToTemporaryFolder({ projectFolder }: Sandbox, address: string): string {
	const at = address.indexOf(temporaryDirectoryName);
	return at < 0 ? address : paths.join(projectFolder, address.slice(at));
}

function leadRequests(sandbox: Sandbox) {
	const publicFolder = paths.join(sandbox.projectFolder, "public");
	const lead = (address: string) =>
		findServed(sandbox, address) ?? (isComplete(address) ? address : paths.join(publicFolder, normalize(address)));
	replace(sandbox, globalThis, "fetch", (original) => (input, options) => {
		// A request that was made before has an address of its own.
		const isLed = !(input instanceof Request) && !isValidUrl(String(input)) && isCalledByGame(sandbox);
		return original.call(globalThis, isLed ? lead(String(input)) : input, options);
	});
	replace(
		sandbox,
		WebRequest.prototype,
		"open",
		(original) =>
			function (this: unknown, method, url) {
				return original.call(this, method, typeof url === "string" && url ? leadToTemporaryFolder(sandbox, lead(url)) : url);
			},
	);
}

/** The exported scene shows the pictures of the project itself, which the edited scene has loaded already. */
function leadTextures(sandbox: Sandbox) {
	const { projectFolder } = sandbox;
	const sceneFolder = paths.join(projectFolder, "public/scene");
	const leadToProject = (address: string) => address.replace(sceneFolder, () => projectFolder);
	for (const name of ["createCubeTexture", "createRawCubeTextureFromUrl"]) {
		replace(
			sandbox,
			Engine.prototype,
			name,
			(original) =>
				function (this: unknown, url, ...rest) {
					return original.call(this, typeof url === "string" ? leadToProject(url) : url, ...rest);
				},
		);
	}
	const lead = (url: string) => {
		const address = findServed(sandbox, url) ?? (isComplete(url) ? url : paths.join(sceneFolder, normalize(url)));
		if (address.startsWith("data:")) {
			return address;
		}
		if (address.includes(temporaryDirectoryName)) {
			return leadToTemporaryFolder(sandbox, address);
		}
		// Only the export has these.
		return address.includes("assets/editor-generated_extracted-textures") ? address : leadToProject(address);
	};
	replace(
		sandbox,
		Engine.prototype,
		"createTexture",
		(original) =>
			function (this: unknown, url, ...rest) {
				return original.call(this, typeof url === "string" && url ? lead(url) : url, ...rest);
			},
	);
}

// ── What the game says ──

const levels = { log: "log", info: "log", warn: "warn", error: "error" } as const;

function echoConsole(sandbox: Sandbox) {
	const panel = sandbox.editor.layout.console;
	for (const [name, level] of Object.entries(levels)) {
		replace(sandbox, console, name, (original) => (...args) => {
			panel[level](
				<>
					<b>[{name.toUpperCase()}] </b>
					{sandbox.sources.name(args.map(formatConsoleArgument).join(" "))}
				</>,
			);
			return original.apply(console, args);
		});
	}
}

function echoUncaughtErrors(sandbox: Sandbox) {
	const { editor, restore, sources } = sandbox;
	// The browser tells nobody of an answer that is no JSON: such an error has no call stack.
	replace(
		sandbox,
		Response.prototype,
		"json",
		() =>
			async function (this: unknown) {
				return JSON.parse(await (this as Response).text());
			},
	);
	const listening = new AbortController();
	const { signal } = listening;
	restore.push(() => listening.abort());
	let last = "";
	const tell = (message: string) => {
		// A game may fail in the same way with each frame.
		if (message !== last) {
			last = message;
			editor.layout.console.error(
				<>
					<b>[UNCAUGHT ERROR] </b>
					{sources.name(message)}
				</>,
			);
		}
	};
	window.addEventListener("error", ({ error, message }) => tell(error ? formatConsoleArgument(error) : message), { signal });
	window.addEventListener("unhandledrejection", ({ reason }) => tell(`Unhandled promise rejection: ${formatConsoleArgument(reason)}`), {
		signal,
	});
}
