/*
 * Makes the menu that opens from a trigger such as a button, divided like the context menu:
 * behaviour directly from Radix, looks from `createMenuParts`.
 */
import { DropdownMenu as Parts } from "radix-ui";
import { createMenuParts } from "./menu-parts.tsx";

export const DropdownMenu = Parts.Root;
export const DropdownMenuTrigger = Parts.Trigger;
export const DropdownMenuGroup = Parts.Group;
export const DropdownMenuRadioGroup = Parts.RadioGroup;
export const DropdownMenuSub = Parts.Sub;

/**
 * Radix names this variable differently for each kind of menu. With the name of another kind it
 * would be undefined here, and the height would have no limit.
 */
const parts = createMenuParts(Parts, "max-h-(--radix-dropdown-menu-content-available-height)");

export const DropdownMenuContent = parts.Content;
export const DropdownMenuItem = parts.Item;
export const DropdownMenuCheckboxItem = parts.CheckboxItem;
export const DropdownMenuRadioItem = parts.RadioItem;
export const DropdownMenuLabel = parts.Label;
export const DropdownMenuSeparator = parts.Separator;
export const DropdownMenuShortcut = parts.Shortcut;
export const DropdownMenuSubTrigger = parts.SubTrigger;
export const DropdownMenuSubContent = parts.SubContent;
