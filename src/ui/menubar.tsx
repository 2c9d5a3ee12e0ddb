/*
 * Connects the shared menu parts to the Radix menu bar. The bar and its triggers are styled here,
 * the grouping parts are passed on as they are, and the look of content and items comes from
 * createMenuParts.
 */
import { Menubar as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { createMenuParts } from "./menu-parts.tsx";
import { styled } from "./styled.tsx";

export const Menubar = styled(Parts.Root, "flex items-center gap-0.5");
export const MenubarMenu = Parts.Menu;
export const MenubarTrigger = styled(
	Parts.Trigger,
	"flex h-6 cursor-default items-center rounded-md px-2 outline-none hover:bg-accent data-[highlighted]:bg-accent data-[state=open]:bg-accent",
);
export const MenubarGroup = Parts.Group;
export const MenubarRadioGroup = Parts.RadioGroup;
export const MenubarSub = Parts.Sub;

/**
 * Radix names the variable for the available height after the kind of menu, so each kind has to
 * pass its own class.
 */
const parts = createMenuParts(Parts, "max-h-(--radix-menubar-content-available-height)");

/**
 * Props come last, so a caller can replace the alignment and the offset.
 */
export const MenubarContent = (props: ComponentProps<typeof parts.Content>) => <parts.Content align="start" sideOffset={4} {...props} />;
export const MenubarItem = parts.Item;
export const MenubarCheckboxItem = parts.CheckboxItem;
export const MenubarRadioItem = parts.RadioItem;
export const MenubarLabel = parts.Label;
export const MenubarSeparator = parts.Separator;
export const MenubarShortcut = parts.Shortcut;
export const MenubarSubTrigger = parts.SubTrigger;
export const MenubarSubContent = parts.SubContent;
