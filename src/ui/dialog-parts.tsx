import { useEffect, useState } from "react";
import { styled } from "./styled.tsx";

// Shared by alert dialogs and other dialogs.

/** By `dialog-overlay`, keyboard-scope.ts recognizes that a click beside the dialog isn't meant for the panel behind it. */
export const overlayClasses = "dialog-overlay fixed inset-0 z-50 bg-black/45 layer-motion";

export const dialogClasses =
	"fixed top-1/2 left-1/2 z-50 flex max-h-[95vh] w-full max-w-[min(28rem,95vw)] -translate-x-1/2 -translate-y-1/2 flex-col gap-3 overflow-auto wrap-anywhere rounded-xl border bg-popover p-5 text-popover-foreground shadow-layer outline-none layer-motion";

/** The first Escape cancels the input in a field that supports this, the next one closes the dialog. */
export function leaveEscapeToField(event: Event): void {
	if (document.activeElement?.hasAttribute("data-takes-escape")) {
		event.preventDefault();
	}
}

/** The last element that had the focus, except for popups: a question is often opened from a menu, which is gone when it is answered. */
let keyboardOwner: HTMLElement | null = null;
const layers = '[role="menu"], [role="menubar"], [role="dialog"], [role="alertdialog"]';

globalThis.document?.addEventListener("focusin", ({ target }) => {
	if (target instanceof HTMLElement && !target.closest(layers)) {
		keyboardOwner = target;
	}
});
globalThis.document?.addEventListener("focusout", ({ target, relatedTarget }) => {
	if (target === keyboardOwner && !relatedTarget) {
		keyboardOwner = null;
	}
});
// A frame, such as that of a game, gets the focus without such an event.
globalThis.window?.addEventListener("blur", () => {
	if (document.activeElement instanceof HTMLIFrameElement) {
		keyboardOwner = document.activeElement;
	}
});

/** Part of each dialog. When it closes, the previous element gets the focus back, so that flying a camera or typing can continue. */
export function FocusReturn() {
	const [owner] = useState(() => keyboardOwner);
	useEffect(
		() => () =>
			void setTimeout(() => {
				if (document.activeElement === document.body && owner?.isConnected) {
					owner.focus({ preventScroll: true });
				}
			}),
		[owner],
	);
	return null;
}

export const DialogHeader = styled("div", "flex flex-col gap-1.5");
/** The first button gets the focus by code, for which browsers show no focus ring. */
export const DialogFooter = styled(
	"footer",
	"mt-2 flex justify-end gap-2 empty:hidden [&_button:focus]:outline-2 [&_button:focus]:outline-ring [&_button:focus]:outline-offset-2",
);
