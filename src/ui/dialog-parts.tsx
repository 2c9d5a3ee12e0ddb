import { useEffect, useState } from "react";
import { styled } from "./styled.tsx";

// What dialogs of both kinds share: those with a question and those with any content.

/** `dialog-overlay` tells keyboard-scope.ts that a click beside the dialog is none on what lies below. */
export const overlayClasses = "dialog-overlay fixed inset-0 z-50 bg-black/45 layer-motion";

export const dialogClasses =
	"fixed top-1/2 left-1/2 z-50 flex max-h-[95vh] w-full max-w-[min(28rem,95vw)] -translate-x-1/2 -translate-y-1/2 flex-col gap-3 overflow-auto wrap-anywhere rounded-xl border bg-popover p-5 text-popover-foreground shadow-layer outline-none layer-motion";

/** Escape first takes back what is being typed in a field that can do so; the next one closes the layer. */
export function leaveEscapeToField(event: Event): void {
	if (document.activeElement?.hasAttribute("data-takes-escape")) {
		event.preventDefault();
	}
}

/** What had the keyboard last. Layers don't count: a question is often asked from a menu, which is gone by the answer. */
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

/** Stands in a dialog. Whoever had the keyboard before has it again afterwards: a camera flies on, a text is typed on. */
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
/** Code gives its first button the keyboard, which browsers don't count as a focus to show. */
export const DialogFooter = styled(
	"footer",
	"mt-2 flex justify-end gap-2 empty:hidden [&_button:focus]:outline-2 [&_button:focus]:outline-ring [&_button:focus]:outline-offset-2",
);
