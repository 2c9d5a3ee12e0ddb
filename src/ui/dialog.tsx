/*
 * Puts a modal dialog together from Radix's parts: the content brings its own portal, overlay,
 * close button and return of the focus, so a caller supplies only what is inside.
 */
import { X } from "lucide-react";
import { Dialog as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";
import { dialogClasses, FocusReturn, leaveEscapeToField, overlayClasses } from "./dialog-parts.tsx";
import { styled } from "./styled.tsx";

// To open a dialog from code, use `showAlert`, `showConfirm`, `showPrompt` or `showDialog`.
export { DialogFooter, DialogHeader } from "./dialog-parts.tsx";
export * from "./show-dialog.tsx";

/** A modal dialog with any content. Escape and a click outside call `onOpenChange`, which may refuse. */
export const Dialog = Parts.Root;
export const DialogTrigger = Parts.Trigger;
export const DialogClose = Parts.Close;

/**
 * `props` come after the Escape handler, so a caller's own `onEscapeKeyDown` replaces
 * `leaveEscapeToField`, while `className` is merged with the usual classes.
 */
export function DialogContent({
	showCloseButton = true,
	className,
	children,
	...props
}: ComponentProps<typeof Parts.Content> & { showCloseButton?: boolean }) {
	// `FocusReturn` is inside the content so that it mounts when the dialog opens and notes who
	// had the focus then. The undefined `aria-describedby` keeps Radix from warning about dialogs
	// without a description.
	return (
		<Parts.Portal>
			<Parts.Overlay className={overlayClasses} />
			<Parts.Content aria-describedby={undefined} onEscapeKeyDown={leaveEscapeToField} {...props} className={cn(dialogClasses, className)}>
				<FocusReturn />
				{children}
				{showCloseButton && (
					<Parts.Close
						aria-label="Close"
						className="absolute top-3 right-3 grid size-6 place-content-center rounded-md text-muted-foreground hover:bg-accent hover:text-foreground"
					>
						<X className="size-4" />
					</Parts.Close>
				)}
			</Parts.Content>
		</Parts.Portal>
	);
}

/**
 * Radix names the dialog by this title for screen readers, so each dialog needs one.
 */
export const DialogTitle = styled(Parts.Title, "text-lg font-semibold");
export const DialogDescription = styled(Parts.Description, "text-muted-foreground");
