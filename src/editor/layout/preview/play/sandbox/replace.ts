import type { EditorWindow } from "../../../../editor-window.ts";
import type { GameSources } from "../game-sources.ts";

type AnyFunction = (...args: never[]) => unknown;
export type Callable = (this: unknown, ...args: unknown[]) => unknown;

/** A file that the game is about to ask for, already being read. */
export interface EarlyFile {
	path: string;
	content: Promise<Uint8Array>;
}

/** What else the window does with a game. */
export interface GameControl {
	restart(): void;
	stop(): void;
	/** Ends it, and tells why. */
	fail(error: unknown): void;
}

export interface Sandbox {
	editor: EditorWindow;
	control: GameControl;
	early: EarlyFile | undefined;
	projectFolder: string;
	/** The folder of the compiled game, which stands in the call stack of all that it does, also after it has waited. */
	codeFolder: string;
	sources: GameSources;
	/** Run from the last to the first. */
	restore: (() => void)[];
}

/** Deep enough for a script that calls through many layers of the engine. */
const longestStack = 60;

export function isCalledByGame({ codeFolder }: Sandbox): boolean {
	const limit = Error.stackTraceLimit;
	Error.stackTraceLimit = longestStack;
	const { stack = "" } = new Error();
	Error.stackTraceLimit = limit;
	return stack.includes(codeFolder);
}

/** Replaces a function by another one, until the game ends. Whatever the game itself put there goes with it. */
export function replace(sandbox: Sandbox, owner: object, name: string, make: (original: Callable) => Callable): void {
	const functions = owner as Record<string, AnyFunction>;
	const original = functions[name];
	if (original) {
		functions[name] = make(original as Callable) as AnyFunction;
		sandbox.restore.push(() => {
			functions[name] = original;
		});
	}
}

interface Accessor {
	get(): unknown;
	set(value: unknown): void;
}

/** The same for a property of the page's elements. */
export function replaceAccessor(
	{ restore }: Sandbox,
	{ prototype }: { prototype: object },
	name: string,
	make: (original: Accessor) => Partial<Accessor>,
): void {
	const original = Object.getOwnPropertyDescriptor(prototype, name) as PropertyDescriptor & Accessor; // all browsers have it there
	Object.defineProperty(prototype, name, { ...original, ...make(original) });
	restore.push(() => Object.defineProperty(prototype, name, original));
}
