import type { Mesh } from "korvale";
import { Component, Fragment, type ReactNode } from "react";
import { isMesh } from "../../../tools/guards/nodes.ts";
import { isDarwin } from "../../../tools/os.ts";
import {
	ContextMenu,
	ContextMenuCheckboxItem,
	ContextMenuContent,
	ContextMenuItem,
	ContextMenuSeparator,
	ContextMenuShortcut,
	ContextMenuTrigger,
} from "../../../ui/context-menu.tsx";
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
export class EditorGraphContextMenu extends Component<ContextMenuProps, { selectedMeshes: Mesh[] }> {
	override state = { selectedMeshes: [] as Mesh[] };

	override render() {
		const { editor, object, children } = this.props;
		return (
			<ContextMenu onOpenChange={(open: boolean) => this._changeOpen(open)}>
				<ContextMenuTrigger asChild>
					<div className="h-full w-full min-w-0">{children}</div>
				</ContextMenuTrigger>
				{object && (
					<ContextMenuContent className="w-56" onClick={(event: { stopPropagation(): void }) => event.stopPropagation()}>
						{getMenuGroups(editor, object, this.state.selectedMeshes).map((group, index) => (
							// The groups of an open menu stay where they are.
							// biome-ignore lint/suspicious/noArrayIndexKey: as said above
							<Fragment key={index}>
								{index > 0 && <ContextMenuSeparator />}
								{group.map((item) =>
									"text" in item ? <Item key={item.text} item={item} /> : <AddMenu key="add" editor={editor} parent={item.parent} />,
								)}
							</Fragment>
						))}
					</ContextMenuContent>
				)}
			</ContextMenu>
		);
	}

	private _changeOpen(open: boolean) {
		if (open) {
			const selected = this.props.editor.layout.graph.getSelectedNodes().map((row) => row.nodeData);
			this.setState({ selectedMeshes: selected.filter(isMesh).filter((mesh) => mesh.geometry) });
		}
		this.props.onOpenChange?.(open);
	}
}

function Item({ item }: { item: MenuItem }) {
	const { text, key, isChecked, isDisabled, isDestructive, run } = item;
	if (isChecked !== undefined) {
		return (
			<ContextMenuCheckboxItem checked={isChecked} onClick={run}>
				{text}
			</ContextMenuCheckboxItem>
		);
	}
	return (
		<ContextMenuItem disabled={isDisabled} className={isDestructive ? "text-destructive" : ""} onClick={run}>
			{text}
			{key && <ContextMenuShortcut aria-hidden>{isDarwin() ? `⌘+${key}` : `CTRL+${key}`}</ContextMenuShortcut>}
		</ContextMenuItem>
	);
}
