/*
 * Makes the menu that a right click opens: the parts that only hold state or group items are
 * Radix's own, while those with looks come from `createMenuParts`.
 */
import { ContextMenu as Parts } from "radix-ui";
import { createMenuParts } from "./menu-parts.tsx";

export const ContextMenu = Parts.Root;
export const ContextMenuTrigger = Parts.Trigger;
export const ContextMenuGroup = Parts.Group;
export const ContextMenuRadioGroup = Parts.RadioGroup;
export const ContextMenuSub = Parts.Sub;

/**
 * Radix sets this CSS variable to the height that is left in the window, which keeps a long menu
 * from reaching beyond it.
 */
const parts = createMenuParts(Parts, "max-h-(--radix-context-menu-content-available-height)");

export const ContextMenuContent = parts.Content;
export const ContextMenuItem = parts.Item;
export const ContextMenuCheckboxItem = parts.CheckboxItem;
export const ContextMenuRadioItem = parts.RadioItem;
export const ContextMenuLabel = parts.Label;
export const ContextMenuSeparator = parts.Separator;
export const ContextMenuShortcut = parts.Shortcut;
export const ContextMenuSubTrigger = parts.SubTrigger;
export const ContextMenuSubContent = parts.SubContent;
