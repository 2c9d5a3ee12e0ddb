/*
 * Builds a styled dropdown list from the Radix select parts. Root, group and value pass through
 * unchanged, so Radix keeps the open state and the choice, while the trigger, list and items here
 * add looks, icons and placement.
 */
import { Check, ChevronDown } from "lucide-react";
import { Select as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";
import { focusAfterLayer } from "./focus-after-layer.ts";
import { layerClasses } from "./menu-parts.tsx";
import { styled } from "./styled.tsx";

export const Select = Parts.Root;
export const SelectGroup = Parts.Group;
export const SelectValue = Parts.Value;

/**
 * `size` is taken out of the props so that it doesn't reach the button. The classes for `span`
 * children also apply to the element that `SelectValue` renders.
 */
export function SelectTrigger({ size, className, children, ...props }: ComponentProps<typeof Parts.Trigger> & { size?: "sm" | "default" }) {
	return (
		<Parts.Trigger
			{...props}
			className={cn(
				"field flex h-7 w-full min-w-0 cursor-default items-center justify-between gap-2 px-2 text-left disabled:opacity-50 data-[placeholder]:text-muted-foreground [&>span]:flex [&>span]:min-w-0 [&>span]:items-center [&>span]:gap-2 [&>span]:truncate [&_svg:not([class*='size-'])]:size-4",
				size === "sm" && "h-6",
				className,
			)}
		>
			{children}
			<Parts.Icon asChild>
				<ChevronDown className="size-3.5 shrink-0 text-muted-foreground" />
			</Parts.Icon>
		</Parts.Trigger>
	);
}

/**
 * The portal keeps parents with hidden overflow from clipping the list. The defaults stand before
 * `props`, so a caller can replace them, including the handling of focus on closing.
 */
export function SelectContent({ className, children, ...props }: ComponentProps<typeof Parts.Content>) {
	return (
		<Parts.Portal>
			<Parts.Content
				position="popper"
				sideOffset={4}
				collisionPadding={8}
				onCloseAutoFocus={(event) => focusAfterLayer(event)}
				{...props}
				className={cn(layerClasses, "max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width) p-0", className)}
			>
				<Parts.Viewport className="p-1">{children}</Parts.Viewport>
			</Parts.Content>
		</Parts.Portal>
	);
}

export const SelectLabel = styled(Parts.Label, "px-2 pt-1.5 pb-1 text-xs font-medium text-muted-foreground");
export const SelectSeparator = styled(Parts.Separator, "-mx-1 my-1 h-px bg-border");

/**
 * Radix shows the content of the chosen item's `ItemText` in the trigger. The check mark stays
 * outside it and so appears only in the list. A plain string gets a span of its own that can be
 * truncated.
 */
export function SelectItem({ className, children, ...props }: ComponentProps<typeof Parts.Item>) {
	return (
		<Parts.Item
			{...props}
			className={cn(
				"relative flex h-6 cursor-default select-none items-center rounded-md pr-7 pl-2 outline-none data-[disabled]:pointer-events-none data-[highlighted]:bg-accent data-[disabled]:opacity-45 [&_svg:not([class*='size-'])]:size-4",
				className,
			)}
		>
			<Parts.ItemText asChild>
				<span className="flex min-w-0 items-center gap-2">
					{typeof children === "string" ? <span className="truncate">{children}</span> : children}
				</span>
			</Parts.ItemText>
			<Parts.ItemIndicator className="absolute right-2">
				<Check className="size-3.5" />
			</Parts.ItemIndicator>
		</Parts.Item>
	);
}
