import { AlertDialog as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { buttonVariants } from "./button.tsx";
import { cn } from "./class-names.ts";
import { DialogFooter, DialogHeader, dialogClasses, FocusReturn, overlayClasses } from "./dialog-parts.tsx";
import { styled } from "./styled.tsx";

/** A question that can only be closed by its buttons. Escape calls `onOpenChange`, which may refuse. */
export const AlertDialog = Parts.Root;
export const AlertDialogTrigger = Parts.Trigger;

export function AlertDialogContent({
	container,
	isPageBright,
	className,
	children,
	...props
}: ComponentProps<typeof Parts.Content> & {
	container?: HTMLElement;
	/** The page behind it can't be used, but isn't darkened. */
	isPageBright?: boolean;
}) {
	return (
		<Parts.Portal container={container}>
			<Parts.Overlay
				className={cn(overlayClasses, isPageBright && "bg-transparent")}
				// The second press of a double click would take the focus from the field, and typed text would go nowhere.
				onMouseDown={(event) => event.preventDefault()}
			/>
			<Parts.Content {...props} className={cn(dialogClasses, className)}>
				<FocusReturn />
				{children}
			</Parts.Content>
		</Parts.Portal>
	);
}

export const AlertDialogHeader = DialogHeader;
export const AlertDialogFooter = DialogFooter;
export const AlertDialogTitle = styled(Parts.Title, "text-lg font-semibold");
export const AlertDialogDescription = styled(Parts.Description, "text-muted-foreground");
export const AlertDialogAction = styled(Parts.Action, buttonVariants());
export const AlertDialogCancel = styled(Parts.Cancel, buttonVariants({ variant: "secondary" }));
