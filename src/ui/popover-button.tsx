import { type ComponentProps, type ReactNode, useRef, useState } from "react";
import { redoItem, undoItem } from "../tools/commands/edit.ts";
import { isDomTextInputFocused } from "../tools/dom.ts";
import { arePressed } from "../tools/keys.ts";
import { focusAfterLayer } from "./focus-after-layer.ts";
import { Popover, PopoverAnchor, PopoverContent } from "./popover.tsx";

export interface PopoverButtonProps extends Omit<ComponentProps<"button">, "content"> {
	/** Rendered when the popover opens. */
	content: (close: () => void) => ReactNode;
	/** Clicks outside only close the popover. */
	modal?: boolean;
	layer?: Omit<ComponentProps<typeof PopoverContent>, "children">;
}

/** A modal layer keeps all keys from the page behind it. Those for undo mean what was just chosen here, so they close it first. */
function passUndo(event: KeyboardEvent, close: () => void) {
	if (!isDomTextInputFocused() && [undoItem, redoItem].some((item) => arePressed(item, event))) {
		event.preventDefault();
		event.stopPropagation(); // or the page, which is free by then, would undo twice
		close();
		setTimeout(() => document.body.dispatchEvent(new KeyboardEvent("keydown", event)));
	}
}

/** A button that opens a popover. While it is closed, only a plain button is rendered, because some panels have hundreds of them. */
export function PopoverButton({ content, modal, layer, children, ...props }: PopoverButtonProps) {
	const button = useRef<HTMLButtonElement>(null);
	const [isOpen, setOpen] = useState(false);
	return (
		<>
			<button type="button" aria-haspopup="dialog" aria-expanded={isOpen} {...props} ref={button} onClick={() => setOpen(!isOpen)}>
				{children}
			</button>
			{isOpen && (
				<Popover open modal={modal} onOpenChange={setOpen}>
					<PopoverAnchor virtualRef={button as { current: HTMLButtonElement }} />
					<PopoverContent
						{...layer}
						onKeyDown={(event) => modal && passUndo(event.nativeEvent, () => setOpen(false))}
						onCloseAutoFocus={(event) => focusAfterLayer(event, button.current)}
						// The button's own click closes it.
						onInteractOutside={(event) => button.current?.contains(event.target as Node) && event.preventDefault()}
					>
						{content(() => setOpen(false))}
					</PopoverContent>
				</Popover>
			)}
		</>
	);
}
