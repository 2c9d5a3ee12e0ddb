import type { Mesh, Node } from "korvale";
import { Plus } from "lucide-react";
import { Component, Fragment, type ReactNode } from "react";
import { addPointLight, addSpotLight } from "../../../project/add/light.ts";
import { isClusteredLightContainer, isLight, isMesh, isNode } from "../../../tools/guards/nodes.ts";
import { isScene, isSceneLinkNode } from "../../../tools/guards/scene.ts";
import { isClusteredLight } from "../../../tools/light/cluster.ts";
import { isNodeLocked, isNodeSerializable } from "../../../tools/node/metadata.ts";
import { isDarwin } from "../../../tools/os.ts";
import {
	ContextMenu,
	ContextMenuCheckboxItem,
	ContextMenuContent,
	ContextMenuItem,
	ContextMenuSeparator,
	ContextMenuShortcut,
	ContextMenuSub,
	ContextMenuSubContent,
	ContextMenuSubTrigger,
	ContextMenuTrigger,
} from "../../../ui/context-menu.tsx";
import {
	type EditorCommand,
	getCameraCommands,
	getLightCommands,
	getMeshCommands,
	getNodeCommands,
} from "../../dialogs/command-palette/commands.ts";
import type { Editor } from "../../main.tsx";
import { cloneWithOptions, createInstance, mergeMeshes, toggleLocked, toggleSerializable } from "./edits.tsx";
import { removeNodes } from "./remove.ts";
import type { GraphObject } from "./tree-node.ts";

interface ContextMenuProps {
	editor: Editor;
	object: GraphObject | undefined;
	onOpenChange?(open: boolean): void;
	children: ReactNode;
}

const shortcut = (key: string) => (isDarwin() ? `⌘+${key}` : `CTRL+${key}`);

/** The right-click menu of the scene, on rows of the tree and on objects of the viewport. */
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
						{isClusteredLightContainer(object) ? (
							<ContainerMenu editor={editor} container={object} />
						) : (
							<>
								{isNode(object) && this._renderNodeItems(object)}
								<AddMenu editor={editor} object={object} />
								{isNode(object) && <NodeFlags editor={editor} node={object} />}
								{!isScene(object) && (
									<>
										<ContextMenuSeparator />
										<ContextMenuItem className="text-destructive" onClick={() => removeNodes(editor)}>
											Remove
										</ContextMenuItem>
									</>
								)}
							</>
						)}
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

	private _renderNodeItems(node: Node) {
		const { editor } = this.props;
		const { selectedMeshes } = this.state;
		const { graph, preview } = editor.layout;
		const { clipboard } = graph;
		return (
			<>
				<ContextMenuItem onClick={() => preview.focusObject(node)}>
					Focus <ContextMenuShortcut>{shortcut("F")}</ContextMenuShortcut>
				</ContextMenuItem>
				<ContextMenuSeparator />
				{isMesh(node) && <ContextMenuItem onClick={() => createInstance(editor, node)}>Create Instance</ContextMenuItem>}
				{isMesh(node) && selectedMeshes.length > 1 && (
					<ContextMenuItem onClick={() => mergeMeshes(selectedMeshes, node.parent)}>Merge meshes...</ContextMenuItem>
				)}
				<ContextMenuItem onClick={() => void cloneWithOptions(editor, node)}>Clone</ContextMenuItem>
				<ContextMenuSeparator />
				<ContextMenuItem onClick={() => graph.copySelectedNodes()}>
					Copy <ContextMenuShortcut>{shortcut("C")}</ContextMenuShortcut>
				</ContextMenuItem>
				<ContextMenuItem onClick={() => graph.cutSelectedNodes()}>
					Cut <ContextMenuShortcut>{shortcut("X")}</ContextMenuShortcut>
				</ContextMenuItem>
				<ContextMenuItem
					disabled={clipboard.isEmpty}
					onClick={(event: { shiftKey: boolean }) => graph.pasteSelectedNodes(node, event.shiftKey)}
				>
					Paste <ContextMenuShortcut>{shortcut("V")}</ContextMenuShortcut>
				</ContextMenuItem>
				<ContextMenuSeparator />
				<ContextMenuItem onClick={() => clipboard.copyTransform(node)}>Copy Transform</ContextMenuItem>
				<ContextMenuItem disabled={!clipboard.hasTransform} onClick={() => clipboard.pasteTransform(node)}>
					Paste Transform
				</ContextMenuItem>
				<ContextMenuSeparator />
			</>
		);
	}
}

function ContainerMenu({ editor, container }: { editor: Editor; container: Node }) {
	return (
		<ContextMenuSub>
			<ContextMenuSubTrigger>
				<Plus className="size-4" /> Add
			</ContextMenuSubTrigger>
			<ContextMenuSubContent>
				<ContextMenuItem onClick={() => addPointLight(editor, container)}>Point Light</ContextMenuItem>
				<ContextMenuItem onClick={() => addSpotLight(editor, container)}>Spot Light</ContextMenuItem>
			</ContextMenuSubContent>
		</ContextMenuSub>
	);
}

function NodeFlags({ editor, node }: { editor: Editor; node: Node }) {
	return (
		<>
			<ContextMenuSeparator />
			<ContextMenuCheckboxItem checked={isNodeLocked(node)} onClick={() => toggleLocked(editor, node)}>
				Locked
			</ContextMenuCheckboxItem>
			<ContextMenuCheckboxItem checked={!isNodeSerializable(node)} onClick={() => toggleSerializable(editor, node)}>
				Do not serialize
			</ContextMenuCheckboxItem>
		</>
	);
}

function AddMenu({ editor, object }: { editor: Editor; object: GraphObject }) {
	const canHold = isScene(object) || (isNode(object) && !isSceneLinkNode(object) && !(isLight(object) && isClusteredLight(object, editor)));
	if (!canHold) {
		return null;
	}
	return (
		<ContextMenuSub>
			<ContextMenuSubTrigger>
				<Plus className="size-4" /> Add
			</ContextMenuSubTrigger>
			<ContextMenuSubContent>
				<AddCommandItems editor={editor} parent={isNode(object) ? object : undefined} />
			</ContextMenuSubContent>
		</ContextMenuSub>
	);
}

/** The add commands as the tree's menus group them: lights, nodes, a submenu of meshes, cameras. */
export function AddCommandItems({ editor, parent }: { editor: Editor; parent?: Node | undefined }) {
	const items = (commands: EditorCommand[]) =>
		commands.map((command) => (
			<ContextMenuItem key={command.key} disabled={command.disabled} onClick={() => void command.action()}>
				{command.text}
			</ContextMenuItem>
		));
	return (
		<Fragment>
			{items(getLightCommands(editor, parent))}
			<ContextMenuSeparator />
			{items(getNodeCommands(editor, parent))}
			<ContextMenuSeparator />
			<ContextMenuSub>
				<ContextMenuSubTrigger>Meshes</ContextMenuSubTrigger>
				<ContextMenuSubContent>{items(getMeshCommands(editor, parent))}</ContextMenuSubContent>
			</ContextMenuSub>
			<ContextMenuSeparator />
			{items(getCameraCommands(editor, parent))}
		</Fragment>
	);
}
