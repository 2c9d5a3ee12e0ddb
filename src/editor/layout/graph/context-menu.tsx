import { Fragment, type ReactNode, useEffect, useState } from "react";
import {
	ContextMenu,
	ContextMenuCheckboxItem,
	ContextMenuContent,
	ContextMenuItem,
	ContextMenuSeparator,
	ContextMenuShortcut,
	ContextMenuTrigger,
} from "../../../ui/context-menu.tsx";
import { getCommandKeys } from "../../commands.ts";
import type { Editor } from "../../main.tsx";
import { AddMenu } from "./add-items.tsx";
import { getMenuGroups, type MenuItem } from "./menu-items.ts";
import type { GraphObject } from "./tree-node.ts";

interface ContextMenuProps {
	editor: Editor;
	/** What was right-clicked. Without it nothing opens. */
	object: GraphObject | undefined;
	onOpenChange?(open: boolean): void;
	children: ReactNode;
}

/** The right-click menu of the scene, on rows of the tree and on objects of the viewport. Its items are in menu-items.ts. */
export function EditorGraphContextMenu({ editor, object, onOpenChange, children }: ContextMenuProps) {
	const [isOpen, setOpen] = useState(false);
	const isEmpty = object === undefined;
	useEffect(() => {
		// Opened without anything under the pointer, it would show with the next object, beside the menu of that one.
		if (isOpen && isEmpty) {
			setOpen(false);
		}
	}, [isOpen, isEmpty]);
	const change = (open: boolean) => {
		setOpen(open);
		onOpenChange?.(open);
	};
	return (
		<ContextMenu open={isOpen} onOpenChange={change}>
			<ContextMenuTrigger asChild>
				<div className="h-full w-full min-w-0">{children}</div>
			</ContextMenuTrigger>
			{object && (
				<ContextMenuContent className="w-56" onClick={(event: { stopPropagation(): void }) => event.stopPropagation()}>
					<Groups editor={editor} object={object} />
				</ContextMenuContent>
			)}
		</ContextMenu>
	);
}

/** A component of its own, so that nobody looks for the items before the menu opens. */
function Groups({ editor, object }: { editor: Editor; object: GraphObject }) {
	return getMenuGroups(editor, object).map((group, index) => (
		// biome-ignore lint/suspicious/noArrayIndexKey: the groups of an open menu stay where they are
		<Fragment key={index}>
			{index > 0 && <ContextMenuSeparator />}
			{group.map((item) =>
				"text" in item ? <Item key={item.text} item={item} /> : <AddMenu key="add" editor={editor} parent={item.parent} />,
			)}
		</Fragment>
	));
}

function Item({ item }: { item: MenuItem }) {
	const { text, command, isChecked, isDisabled, isDestructive, run } = item;
	if (isChecked !== undefined) {
		return (
			<ContextMenuCheckboxItem checked={isChecked} onClick={run}>
				{text}
			</ContextMenuCheckboxItem>
		);
	}
	const keys = command && getCommandKeys(command);
	return (
		<ContextMenuItem disabled={isDisabled} className={isDestructive ? "text-danger" : ""} onClick={run}>
			{text}
			{keys && <ContextMenuShortcut aria-hidden>{keys}</ContextMenuShortcut>}
		</ContextMenuItem>
	);
}
