import { AlertDialog as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { buttonVariants } from "./button.tsx";
import { cn } from "./class-names.ts";
import { boxLook, DialogFooter, DialogHeader, FocusReturn, overlayLook } from "./dialog-parts.tsx";
import { dress } from "./dress.tsx";

/** A question that only its buttons answer. Escape asks `onOpenChange`, which may refuse. */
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
	/** The page behind it can't be used, but doesn't darken. */
	isPageBright?: boolean;
}) {
	return (
		<Parts.Portal container={container}>
			<Parts.Overlay className={cn(overlayLook, isPageBright && "bg-transparent")} />
			<Parts.Content {...props} className={cn(boxLook, className)}>
				<FocusReturn />
				{children}
			</Parts.Content>
		</Parts.Portal>
	);
}

export const AlertDialogHeader = DialogHeader;
export const AlertDialogFooter = DialogFooter;
export const AlertDialogTitle = dress(Parts.Title, "text-lg font-semibold");
export const AlertDialogDescription = dress(Parts.Description, "text-muted-foreground");
export const AlertDialogAction = dress(Parts.Action, buttonVariants());
export const AlertDialogCancel = dress(Parts.Cancel, buttonVariants({ variant: "secondary" }));
