import type { PageWindow } from "desktop-shell/page";
import type { Engine } from "korvale";
import type { GameSources } from "../../../../../tools/scripts/game-sources.ts";
import type { EditorWindow } from "../../../../editor-window.ts";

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
	sources: GameSources;
	/** The viewport's, which the game shares. */
	engine: Engine;
	canvas: HTMLCanvasElement;
	/** The game's own page. */
	page: PageWindow;
	/** Run from the last to the first. */
	restore: (() => void)[];
}

/** Replaces a function by another one, until the game ends. Whatever the game itself put there goes with it. */
export function replace({ restore }: Sandbox, owner: object, name: string, make: (original: Callable) => Callable): void {
	const functions = owner as Record<string, AnyFunction>;
	const own = Object.getOwnPropertyDescriptor(owner, name);
	functions[name] = make(functions[name] as Callable) as AnyFunction;
	restore.push(() => (own ? Object.defineProperty(owner, name, own) : delete functions[name]));
}
