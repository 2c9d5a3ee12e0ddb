import { isClick, isStill } from "korvale/click";

// For the pages of windows, which import it. The browser takes a press on something draggable for a drag after 3 pixels, and two
// clicks for a double click only if they are within 2 pixels. Here, short and quick drags are clicks as well: nothing is dropped,
// and what was pressed gets its click.

/** In milliseconds. */
const doubleClickTime = 500;

let press: PointerEvent | null = null;
let pressBefore: PointerEvent | null = null;
let drag: { wasSelected: boolean; isSlip: boolean } | null = null;

const isSelected = () => (press?.target as Element | null)?.closest("[aria-selected]")?.ariaSelected === "true";

const isSecondPress = () =>
	press !== null &&
	pressBefore?.target === press.target &&
	pressBefore.button === press.button &&
	press.timeStamp - pressBefore.timeStamp <= doubleClickTime &&
	isClick(pressBefore, press, "drag");

function send(type: "click" | "dblclick"): void {
	if (press) {
		const { ctrlKey, metaKey, shiftKey, altKey, clientX, clientY } = press;
		const keys = { ctrlKey, metaKey, shiftKey, altKey };
		press.target?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, view: window, ...keys, clientX, clientY }));
	}
}

function sendDoubleClick(): void {
	send("dblclick");
	press = null; // with a third click, it isn't one again
}

const listen = <K extends keyof WindowEventMap>(name: K, listener: (event: WindowEventMap[K]) => void) =>
	window.addEventListener(name, listener, true);

listen("pointerdown", (event) => {
	pressBefore = press;
	press = event;
	drag = null;
});
listen("pointerup", (event) => {
	// Outside of the window, it may be the document.
	const menu = event.target instanceof Element && event.target.closest("[role=menu]");
	// The press has opened this menu, and a slip must not choose what happens to be there, however long the button was held.
	if (press && menu && !menu.contains(press.target as Node)) {
		const { clientX, clientY } = event;
		if (isClick(press, { clientX, clientY, timeStamp: press.timeStamp }, "drag")) {
			event.preventDefault();
		}
	}
});
listen("click", ({ isTrusted, detail }) => {
	if (isTrusted && detail === 1 && isSecondPress() && !isStill(pressBefore!, press!)) {
		setTimeout(sendDoubleClick);
	}
});
listen("dragstart", () => {
	drag = { wasSelected: isSelected(), isSlip: false };
});
listen("dragover", (event) => {
	if (drag && press) {
		drag.isSlip = isClick(press, event, "drag");
		if (drag.isSlip) {
			event.preventDefault();
			event.stopPropagation();
			event.dataTransfer!.dropEffect = "none"; // all drags have one
		}
	}
});
// Whoever has begun the drag ends it first.
window.addEventListener("dragend", (event) => {
	if (!drag || !press || !(drag.isSlip || isClick(press, event, "drag"))) {
		return;
	}
	const { wasSelected } = drag;
	setTimeout(() => {
		if ((press?.ctrlKey || press?.metaKey) && isSelected() && !wasSelected) {
			send("click"); // the drag has added it to the selection already: this takes it out, and the next one adds it
		}
		send("click");
		if (isSecondPress()) {
			sendDoubleClick();
		}
	});
});
