/*
 * Builds the styled parts of a menu from the Radix primitives of one menu kind. The factory takes
 * those primitives and a class that limits the height, and returns components with the same look
 * for each kind. Check and radio items share a helper that puts a mark beside their text. When a
 * menu closes, its content by default leaves the focus to focusAfterLayer.
 */
import { Check, ChevronRight, Circle } from "lucide-react";
import type { DropdownMenu } from "radix-ui";
import type { ReactNode } from "react";
import { focusAfterLayer } from "./focus-after-layer.ts";
import { styled } from "./styled.tsx";

// Menu bars, drop-down menus and context menus open in different ways. Their content is defined here for all three.

type Parts = Pick<
	typeof DropdownMenu,
	"Portal" | "Content" | "Item" | "CheckboxItem" | "RadioItem" | "ItemIndicator" | "Label" | "Separator" | "SubTrigger" | "SubContent"
>;

/** Above notices, which may appear while a menu is open. Dialogs are below notices, so that errors are visible. */
export const layerClasses =
	"menu-columns z-70 min-w-44 overflow-y-auto overflow-x-hidden rounded-lg border bg-popover p-1 text-popover-foreground shadow-layer outline-none layer-motion";

/**
 * The icon rules skip an svg with its own size or text class, so the check mark keeps both of its
 * own.
 */
const itemLook =
	"relative flex h-6 cursor-default select-none items-center gap-2 rounded-md px-2 text-base outline-none data-[highlighted]:bg-accent data-[disabled]:pointer-events-none data-[disabled]:opacity-45 [&_svg:not([class*='size-'])]:size-4 [&_svg]:shrink-0 [&_svg:not([class*='text-'])]:text-muted-foreground";
/**
 * The mark starts at 2 spacing units and is 4 wide, so padding of 8 leaves 2 before the text.
 */
const markedLook = `${itemLook} pl-8`;

/** `heightLook` keeps the menu within the window. */
export function createMenuParts(parts: Parts, heightLook: string) {
	// The first call fixes the mark, the second wraps the children of an item. Radix renders the
	// indicator only while the item is checked; the mark is positioned absolutely, so the text
	// doesn't shift.
	const marked = (mark: ReactNode) => (children: ReactNode) => (
		<>
			<span className="absolute left-2 grid size-4 place-content-center">
				<parts.ItemIndicator>{mark}</parts.ItemIndicator>
			</span>
			{children}
		</>
	);
	// Each call creates new component types. Call it outside of rendering, or React would mount
	// the menu again.
	return {
		Content: styled(parts.Content, `${layerClasses} ${heightLook}`, {
			within: parts.Portal,
			defaults: { onCloseAutoFocus: (event) => focusAfterLayer(event) },
		}),
		Item: styled(parts.Item, itemLook),
		CheckboxItem: styled(parts.CheckboxItem, markedLook, { content: marked(<Check className="size-3.5 text-foreground" />) }),
		RadioItem: styled(parts.RadioItem, markedLook, { content: marked(<Circle className="size-2 fill-current text-foreground" />) }),
		Label: styled(parts.Label, "px-2 pt-1.5 pb-1 text-xs font-medium text-muted-foreground"),
		Separator: styled(parts.Separator, "-mx-1 my-1 h-px bg-border"),
		Shortcut: styled("span", "ml-auto pl-6 text-xs tracking-wide text-muted-foreground"),
		SubTrigger: styled(parts.SubTrigger, `${itemLook} data-[state=open]:bg-accent`, {
			content: (children) => (
				<>
					{children}
					<ChevronRight data-arrow className="ml-auto size-3.5" />
				</>
			),
		}),
		SubContent: styled(parts.SubContent, `${layerClasses} ${heightLook}`, { within: parts.Portal }),
	};
}
