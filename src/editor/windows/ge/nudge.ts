import { ControlTransform } from "./control-layout.ts";
import type { Design } from "./design.ts";

/** Moves by the keyboard that belong together. */
interface Nudge {
	placing: ControlTransform;
	right: number;
	down: number;
	timer: ReturnType<typeof setTimeout> | undefined;
}

let running: Nudge | null = null;

/** Moves the selection by some pixels. While a key is held down, all moves make up a single undo step. */
export function nudge(design: Design, right: number, down: number): void {
	running ??= { placing: new ControlTransform(design), right: 0, down: 0, timer: undefined };
	running.right += right;
	running.down += down;
	running.placing.moveBy(running.right, running.down);
	clearTimeout(running.timer);
	// Longer than systems wait before a held key is repeated.
	running.timer = setTimeout(finish, 1500);
}

function finish(): void {
	const ended = running;
	running = null;
	clearTimeout(ended?.timer);
	ended?.placing.finish();
}

// Finishes the edit before the next command, so that undo finds it complete.
window.addEventListener("keydown", (event) => event.repeat || finish(), true);
window.addEventListener("keyup", finish, true);
window.addEventListener("pointerdown", finish, true);
