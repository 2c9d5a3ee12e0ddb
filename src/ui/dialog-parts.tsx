import { useEffect, useState } from "react";
import { dress } from "./dress.tsx";

// What dialogs of both kinds share: those with a question and those with any content.

export const overlayLook = "fixed inset-0 z-50 bg-black/45 layer-motion";

export const boxLook =
	"fixed top-1/2 left-1/2 z-50 flex max-h-[95vh] w-full max-w-[min(28rem,95vw)] -translate-x-1/2 -translate-y-1/2 flex-col gap-3 overflow-auto wrap-anywhere rounded-xl border bg-popover p-5 text-popover-foreground shadow-layer outline-none layer-motion";

/** Escape first takes back what is being typed in a field that can do so; the next one closes the layer. */
export function leaveEscapeToField(event: Event): void {
	if (document.activeElement?.hasAttribute("data-takes-escape")) {
		event.preventDefault();
	}
}

/** Stands in a dialog. Whoever had the keyboard before has it again afterwards: a camera flies on, a text is typed on. */
export function FocusReturn() {
	// While it is drawn: fields of the dialog take the focus before any effect runs.
	const [before] = useState(() => document.activeElement);
	useEffect(
		() => () =>
			void setTimeout(() => {
				if (document.activeElement === document.body && before instanceof HTMLElement && before.isConnected) {
					before.focus({ preventScroll: true });
				}
			}),
		[before],
	);
	return null;
}

export const DialogHeader = dress("div", "flex flex-col gap-1.5");
export const DialogFooter = dress("footer", "mt-2 flex justify-end gap-2 empty:hidden");
