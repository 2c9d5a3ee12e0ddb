import type { PlainRecord } from "korvale";
import { Lock } from "lucide-react";
import { type DragEvent, useState } from "react";
import { applyAssets } from "../../../assets/drop.ts";
import { isClusteredLightContainer, isInstancedMesh, isLight, isNode } from "../../../tools/guards/nodes.ts";
import { isScene } from "../../../tools/guards/scene.ts";
import { isClusteredLight } from "../../../tools/light/cluster.ts";
import { isNodeLocked, isNodeSerializable } from "../../../tools/node/metadata.ts";
import { cn } from "../../../ui/class-names.ts";
import { explainForeignDrop, graphNodeDragType, readDroppedAssets } from "../../dragged.ts";
import { setNewParentForGraphSelectedNodes } from "../../edits/reparent.ts";
import type { GraphObject } from "../../graph-object.ts";
import type { Editor } from "../../main.tsx";
import type { GraphTreeNode } from "./tree-node.ts";

/** The name in a row of the scene tree. Rows are dragged from here, and dropped here to become children of the object. */
export function EditorGraphLabel({ editor, row }: { editor: Editor; row: GraphTreeNode }) {
	const [isOver, setOver] = useState(false);
	const object = row.nodeData;
	const name = getRowName(row);
	const drop = (event: DragEvent) => {
		event.preventDefault();
		event.stopPropagation();
		setOver(false);
		explainForeignDrop(event);
		const canHold = isNode(object) || isScene(object) || isClusteredLightContainer(object);
		if (canHold && event.dataTransfer.types.includes(graphNodeDragType)) {
			setNewParentForGraphSelectedNodes(editor, object, event.shiftKey);
		} else if (canHold) {
			applyAssets(editor, object, readDroppedAssets(editor, event));
		}
	};
	return (
		<div
			draggable
			title={name}
			className={`flex h-full items-center justify-between gap-1 rounded-sm px-1 transition-colors duration-300 ${isOver ? "bg-muted" : ""}`}
			onDragStart={(event) => startDrag(editor, row, event)}
			onDragOver={(event) => {
				event.preventDefault();
				event.stopPropagation();
				setOver(true);
			}}
			onDragLeave={() => setOver(false)}
			onDrop={drop}
		>
			{/* With Shift held, the browser drags nothing by its text. */}
			<span className={`pointer-events-none truncate pr-0.5 transition-[color,opacity] duration-300 ${getClasses(editor, row)}`}>
				{name}
			</span>
			{isNode(object) && isNodeLocked(object) && <Lock data-testid="locked" className="size-3.5 shrink-0 opacity-50" />}
		</div>
	);
}

export function getRowName({ caption, nodeData }: GraphTreeNode): string {
	return caption ?? ((nodeData as { name?: string }).name || "Unnamed Node"); // the scene alone has no name, but a caption
}

/** Drags all selected rows. If this row isn't selected, it alone becomes the selection. */
export function startDrag(editor: Editor, row: Pick<GraphTreeNode, "id" | "nodeData">, event: DragEvent): void {
	const { graph } = editor.layout;
	let rows: (typeof row)[] = graph.getSelectedNodes();
	if (!rows.some(({ nodeData }) => nodeData === row.nodeData)) {
		if (event.ctrlKey || event.metaKey) {
			graph.addToSelectedNodes(row.nodeData, { stays: true });
		} else {
			const former = rows.map(({ nodeData }) => nodeData);
			const finish = ({ dataTransfer }: globalThis.DragEvent) => {
				const isMoved = hasRow && dataTransfer?.dropEffect !== "none";
				// If a field accepts the dragged object, that restores the selection of its own object first.
				setTimeout(() => graph.isNodeSelected(row.nodeData) === hasRow && endDrag(editor, row.nodeData, isMoved ? [] : former));
			};
			event.currentTarget.addEventListener("dragend", finish as EventListener, { once: true });
			graph.setSelectedNode(row.nodeData, { stays: true });
			const hasRow = graph.isNodeSelected(row.nodeData); // objects of linked scenes have none, but tracks of cinematics show them
		}
		rows = [row];
	}
	// Slots take the first one.
	const ids = new Set([row.id, ...rows.map(({ id }) => id)]);
	event.dataTransfer.setData(graphNodeDragType, JSON.stringify([...ids]));
}

/**
 * During the drag, inspector and gizmo keep their object, since one of its fields may be the target. Afterwards they show the
 * selection again: Delete must not remove another object than they show.
 */
function endDrag({ layout: { graph, inspector, preview } }: Editor, dragged: GraphObject, [first, ...others]: readonly GraphObject[]) {
	if (first) {
		graph.setSelectedNode(first, { stays: true });
		for (const object of others) {
			graph.addToSelectedNodes(object, { stays: true });
		}
		return;
	}
	preview.gizmo.setAttachedObject(dragged);
	inspector.setEditedObject(dragged);
}

/** Everything with a row can have scripts, including the scene and sprites. The other marks only apply to nodes. */
function getClasses(editor: Editor, { nodeData, isGroup }: GraphTreeNode): string {
	const node = isNode(nodeData) ? nodeData : null;
	const isSerializable = !node || isNodeSerializable(node);
	const isFaint = node && (isInstancedMesh(node) || (isLight(node) && isClusteredLight(node, editor)));
	const hasScripts = !isGroup && (nodeData as { metadata?: PlainRecord | null }).metadata?.["scripts"]?.length > 0; // skeletons have none
	return cn(
		isFaint && "italic opacity-50",
		hasScripts && "font-bold text-orange opacity-100",
		!isSerializable && "line-through",
		(!isSerializable || (node && isNodeLocked(node))) && "text-foreground/35",
	);
}
