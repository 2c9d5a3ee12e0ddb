import type { PageAccelerator } from "../messages.ts";
import { on, send } from "./link.ts";
import { listen, runNext } from "./native-globals.ts";
import { isTextInput } from "./text-input.ts";

/**
 * What browsers do with a key although no menu item has it: new windows, printing, searching, going back. Ctrl+Z also takes back
 * what was typed in a field that has the keyboard no more, though a dialog may lie over it.
 */
const browserKeys = {
	withControl: new Set("BDEFGHJKLNOPRSTUWYZ123456789".split("")),
	withAlt: new Set(["ARROWLEFT", "ARROWRIGHT", "HOME", "D", "E", "F"]),
	alone: new Set(["F1", "F3", "F5", "F6", "F7", "BROWSERBACK", "BROWSERFORWARD"]),
	/** Clearing the browser's data would take the list of projects and all settings along. */
	withControlAndShift: new Set(["DELETE"]),
	withShift: new Set(["ESCAPE"]),
};

/** Ctrl (or Command) with these belongs to a text that is being edited. */
const editingKeys = new Set("ACVXZY".split(""));

let accelerators: PageAccelerator[] = [];

/** Letters by what is printed on the key; by the physical key where the keyboard writes another alphabet. */
export function nameOfKey({ key, code }: Pick<KeyboardEvent, "key" | "code">): string {
	const letter = /^Key([A-Z])$/.exec(code)?.[1];
	// Where Ctrl+Q is on other keyboards, Dvorak has Ctrl+', which must not quit.
	return letter && !/^[ -~]$/.test(key) ? letter : key.toUpperCase();
}

function findAccelerator(event: KeyboardEvent): PageAccelerator | undefined {
	const name = nameOfKey(event);
	return accelerators.find(
		({ key, control, meta, alt, shift }) =>
			key.toUpperCase() === name &&
			control === event.ctrlKey &&
			meta === event.metaKey &&
			alt === event.altKey &&
			// "+" and "?" need Shift on some keyboards and not on others.
			(shift === event.shiftKey || !/^[A-Z0-9]$|..$/.test(name)),
	);
}

function isBrowserKey(event: KeyboardEvent): boolean {
	const name = nameOfKey(event);
	if (event.ctrlKey || event.metaKey) {
		const isTaken = browserKeys.withControl.has(name) && !(event.shiftKey && "IJ".includes(name));
		return !event.altKey && (isTaken || (event.shiftKey && browserKeys.withControlAndShift.has(name)));
	}
	return (event.altKey ? browserKeys.withAlt : browserKeys.alone).has(name) || (event.shiftKey && browserKeys.withShift.has(name));
}

/**
 * The page's own listeners come first, and one that prevents the default stops the menu item. Yet the browser must not act
 * in any case, also when a listener stops the event's propagation. So the browser is refused at once, and the page's refusal is noted.
 */
function handleKey(event: KeyboardEvent): void {
	if (event.getModifierState("AltGraph")) {
		return;
	}
	if ((event.ctrlKey || event.metaKey) && event.altKey && nameOfKey(event) === "I") {
		event.preventDefault();
		send("window.openDevTools");
		return;
	}
	const accelerator = findAccelerator(event);
	const isEditing = (event.ctrlKey || event.metaKey) && editingKeys.has(nameOfKey(event)) && isTextInput(event.composedPath()[0]);
	if (isEditing || (!accelerator && !isBrowserKey(event))) {
		return;
	}
	event.preventDefault();
	let refused = false;
	Object.defineProperties(event, {
		preventDefault: {
			value: () => {
				refused = true;
			},
		},
		defaultPrevented: { get: () => refused },
	});
	if (accelerator) {
		runNext(() => {
			if (!refused) {
				send("window.accelerator", accelerator.name);
			}
		});
	}
}

/**
 * With Ctrl held, as for selecting several rows, the wheel would change the size of everything in all windows.
 * Listening only then: a page that may refuse the wheel scrolls no faster than it draws.
 */
function keepSize(): void {
	let held: AbortController | undefined;
	const release = () => held?.abort();
	listen(
		"keydown",
		({ key }) => {
			if (key === "Control") {
				release();
				held = new AbortController();
				listen("wheel", (event) => event.preventDefault(), { passive: false, signal: held.signal });
			}
		},
		{ capture: true },
	);
	listen("keyup", ({ key }) => key === "Control" && release(), { capture: true });
	listen("blur", release);
}

/** Browsers take back what was typed last in the page, also when another field has the keyboard by now. */
function keepOtherTexts(event: InputEvent): void {
	if (event.inputType.startsWith("history") && event.target !== document.activeElement) {
		event.preventDefault();
	}
}

export function installKeys(): void {
	keepSize();
	on("menu.accelerators", (items) => {
		accelerators = items;
	});
	listen("keydown", handleKey, { capture: true });
	listen("beforeinput", keepOtherTexts, { capture: true });
}
