/*
 * Plays input that arrives while a system dialog is open, with a bare event target as the window
 * and a faked dialog that answers at once.
 */
import { expect, test, vi } from "vitest";

const page = vi.hoisted(() => {
	const page = new EventTarget();
	Object.assign(globalThis, { window: page });
	return page;
});
const queued: Event[] = [];
vi.mock("desktop-shell/page", () => ({
	dialogs: {
		openFile() {
			// Made before the dialog returns, these events carry times earlier than its answer.
			queued.push(...["pointerdown", "pointerup", "click", "keydown", "keyup"].map((type) => new Event(type)));
			return "/a.png";
		},
	},
}));

test("presses and keys beside an open dialog do nothing once it is closed, but releases arrive", async () => {
	// Loaded before the listeners below are added, so that its own run first and can stop an
	// event.
	const { openSingleFileDialog } = await import("./dialog.ts");
	const seen: string[] = [];
	for (const type of ["pointerdown", "pointerup", "click", "keydown", "keyup"]) {
		page.addEventListener(type, () => seen.push(type));
	}
	expect(openSingleFileDialog()).toBe("/a.png");
	// The added click is made after the answer and must pass.
	for (const event of [...queued, new Event("click")]) {
		page.dispatchEvent(event);
	}
	expect(seen).toEqual(["pointerup", "keyup", "click"]);
});
