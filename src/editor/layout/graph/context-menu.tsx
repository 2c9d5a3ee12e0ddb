import { type ReactNode, useEffect, useState } from "react";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../../ui/context-menu.tsx";
import { MenuGroups } from "../../../ui/menu-groups.tsx";
import type { GraphObject } from "../../graph-object.ts";
import type { Editor } from "../../main.tsx";
import { tellFailure } from "../../tell-failure.ts";
import { getMenuGroups } from "./menu-items.ts";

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
		// If it opened without an object, it would appear later beside the menu of the next one.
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

/** A separate component, so that the items are only computed when the menu opens. */
function Groups({ editor, object }: { editor: Editor; object: GraphObject }) {
	return <MenuGroups groups={getMenuGroups(editor, object)} report={(error) => tellFailure(editor, error)} />;
}
