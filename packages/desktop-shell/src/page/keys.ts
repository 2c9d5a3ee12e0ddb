import type { PageAccelerator } from "../messages.ts";
import { on, send } from "./link.ts";
import { listenIn, type PageWindow } from "./listen-in.ts";
import { runNext } from "./run-next.ts";
import { application } from "./system.ts";
import { isTextInput } from "./text-input.ts";

/**
 * Keys that the browser handles although no menu item has them: new windows, printing, searching, going back. Ctrl+Z would also
 * undo changes in a text field that no longer has the focus, even behind a dialog.
 */
const browserKeys = {
	withControl: new Set("BDEFGHJKLNOPRSTUWYZ123456789".split("")),
	withAlt: new Set(["ARROWLEFT", "ARROWRIGHT", "HOME", "D", "E", "F"]),
	alone: new Set(["F1", "F3", "F5", "F6", "F7", "BROWSERBACK", "BROWSERFORWARD"]),
	/** Clearing the browser's data would also delete the list of projects and all settings. */
	withControlAndShift: new Set(["DELETE"]),
	withShift: new Set(["ESCAPE"]),
};

/** With Ctrl (or Command), these keys belong to the text that is being edited. */
const editingKeys = new Set("ACVXZY".split(""));

let accelerators: PageAccelerator[] = [];

/** Letters as printed on the key. Keyboards with another alphabet use the physical key. */
export function nameOfKey({ key, code }: Pick<KeyboardEvent, "key" | "code">): string {
	const letter = /^Key([A-Z])$/.exec(code)?.[1];
	// The key for Ctrl+Q on other keyboards is Ctrl+' on Dvorak, which must not quit.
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
			// "+" and "?" need Shift on some keyboards, but not on others.
			(shift === event.shiftKey || !/^[A-Z0-9]$|..$/.test(name)),
	);
}

/** On macOS, Option types characters, Ctrl moves the text cursor, Command+H hides the application, and Ctrl+Command+F fills the screen. */
const isSystemKey = ({ ctrlKey, metaKey, altKey }: KeyboardEvent, name: string) =>
	application.platform === "darwin" && (metaKey ? ctrlKey || name === "H" : ctrlKey || altKey);

export function isBrowserKey(event: KeyboardEvent): boolean {
	const name = nameOfKey(event);
	if (isSystemKey(event, name)) {
		return false;
	}
	if (event.ctrlKey || event.metaKey) {
		const isTaken = browserKeys.withControl.has(name) && !(event.shiftKey && "IJ".includes(name));
		return !event.altKey && (isTaken || (event.shiftKey && browserKeys.withControlAndShift.has(name)));
	}
	return (event.altKey ? browserKeys.withAlt : browserKeys.alone).has(name) || (event.shiftKey && browserKeys.withShift.has(name));
}

/**
 * The page's own listeners come first, and can prevent the menu item by `preventDefault`. But the browser must never handle the
 * key, even if a listener stops the event's propagation. So the default is prevented at once, and a later `preventDefault` of the
 * page is only recorded.
 */
function handleKey(event: KeyboardEvent): void {
	// A frame passes on copies of its keys, which it has already handled itself.
	if (!event.isTrusted || event.getModifierState("AltGraph")) {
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
 * With Ctrl held, as when selecting several rows, the wheel would zoom all windows. The listener is only added meanwhile, because
 * pages with such a listener scroll less smoothly.
 */
function keepSize(page: PageWindow): void {
	let held: AbortController | undefined;
	const release = () => {
		held?.abort();
		// It would keep the page of a frame whose event has led here.
		held = undefined;
	};
	listenIn(
		page,
		"keydown",
		({ key }) => {
			if (key === "Control") {
				release();
				held = new AbortController();
				page.addEventListener("wheel", (event) => event.preventDefault(), { passive: false, signal: held.signal });
			}
		},
		{ capture: true },
	);
	listenIn(page, "keyup", ({ key }) => key === "Control" && release(), { capture: true });
	listenIn(page, "blur", release);
}

/** Browsers undo the latest change in the page, even if another field has the focus by now. */
function keepOtherTexts(event: InputEvent): void {
	if (event.inputType.startsWith("history") && event.target !== (event.target as Node).ownerDocument?.activeElement) {
		event.preventDefault();
	}
}

export function followMenu(): void {
	on("menu.accelerators", (items) => {
		accelerators = items;
	});
}

export function installKeys(page: PageWindow): void {
	keepSize(page);
	listenIn(page, "keydown", handleKey, { capture: true });
	listenIn(page, "beforeinput", keepOtherTexts, { capture: true });
}
