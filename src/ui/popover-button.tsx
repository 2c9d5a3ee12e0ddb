import { type ComponentProps, type ReactNode, useRef, useState } from "react";
import { focusAfterLayer } from "./focus-after-layer.ts";
import { Popover, PopoverAnchor, PopoverContent } from "./popover.tsx";

export interface PopoverButtonProps extends Omit<ComponentProps<"button">, "content"> {
	/** Rendered when the popover opens. */
	content: (close: () => void) => ReactNode;
	/** Clicks outside only close the popover. */
	modal?: boolean;
	layer?: Omit<ComponentProps<typeof PopoverContent>, "children">;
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
