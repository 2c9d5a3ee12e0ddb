import { Lock } from "lucide-react";
import { Component, createRef, type DragEvent, type KeyboardEvent } from "react";
import { isClusteredLightContainer, isInstancedMesh, isLight, isNode } from "../../../tools/guards/nodes.ts";
import { isScene } from "../../../tools/guards/scene.ts";
import { isClusteredLight } from "../../../tools/light/cluster.ts";
import { isNodeLocked, isNodeSerializable } from "../../../tools/node/metadata.ts";
import { isDarwin } from "../../../tools/os.ts";
import { registerUndoRedo } from "../../../tools/undoredo.ts";
import type { Editor } from "../../main.tsx";
import { setNewParentForGraphSelectedNodes } from "./reparent.ts";
import type { GraphTreeNode } from "./tree-node.ts";

/** Data type of dragged rows: a JSON list of their ids. */
export const graphNodeDragType = "graph/node";

interface LabelProps {
	editor: Editor;
	row: GraphTreeNode;
	/** The row is in rename mode; the panel keeps which rows are, since rows come and go while scrolling. */
	renaming: boolean;
	onRenameEnd(): void;
}

/** Name, look and drag and drop of one row of the scene tree. */
export class EditorGraphLabel extends Component<LabelProps, { over: boolean }> {
	override state = { over: false };

	override render() {
		const { editor, row, renaming } = this.props;
		const object = row.nodeData;
		const name = row.caption ?? (object as { name?: string }).name ?? "Unnamed Node";
		if (renaming) {
			return <RenameInput name={name} onCommit={(text) => this._rename(text)} onCancel={this.props.onRenameEnd} />;
		}
		const isLocked = isNode(object) && isNodeLocked(object);
		return (
			<div
				draggable
				className={`flex min-w-0 flex-1 items-center justify-between rounded px-1 transition-colors duration-300 ${getStyle(editor, row)} ${this.state.over ? "bg-muted" : ""}`}
				onDragStart={(event) => this._startDrag(event)}
				onDragOver={(event) => {
					event.preventDefault();
					event.stopPropagation();
					this.setState({ over: true });
				}}
				onDragLeave={() => this.setState({ over: false })}
				onDrop={(event) => this._drop(event)}
			>
				<span className="truncate">{name}</span>
				{isLocked && <Lock aria-label="Locked" className="size-3.5 shrink-0 opacity-50" />}
			</div>
		);
	}

	private _rename(text: string) {
		const { editor, row, onRenameEnd } = this.props;
		const object = row.nodeData as { name: string };
		const before = object.name;
		registerUndoRedo({
			executeRedo: true,
			redo: () => {
				object.name = text;
			},
			undo: () => {
				object.name = before;
			},
		});
		onRenameEnd();
		void editor.layout.graph.refresh();
		editor.layout.inspector.refresh();
	}

	private _startDrag(event: DragEvent) {
		const { editor, row } = this.props;
		const { graph } = editor.layout;
		let rows = graph.getSelectedNodes();
		if (!rows.some(({ nodeData }) => nodeData === row.nodeData)) {
			if (event.ctrlKey || event.metaKey) {
				graph.addToSelectedNodes(row.nodeData);
			} else {
				graph.setSelectedNode(row.nodeData);
			}
			rows = [row];
		}
		event.dataTransfer.setData(graphNodeDragType, JSON.stringify(rows.map(({ id }) => id)));
	}

	private _drop(event: DragEvent) {
		event.preventDefault();
		event.stopPropagation();
		this.setState({ over: false });
		const { editor, row } = this.props;
		const target = row.nodeData;
		if ((isNode(target) || isScene(target) || isClusteredLightContainer(target)) && event.dataTransfer.getData(graphNodeDragType)) {
			setNewParentForGraphSelectedNodes(editor, target, event.shiftKey);
		}
	}
}

function getStyle(editor: Editor, { nodeData, caption }: GraphTreeNode): string {
	if (caption || !isNode(nodeData)) {
		return "";
	}
	const styles: string[] = [];
	if (nodeData.metadata?.["scripts"]?.length > 0) {
		styles.push("font-bold text-orange-500");
	} else if (isInstancedMesh(nodeData) || (isLight(nodeData) && isClusteredLight(nodeData, editor))) {
		styles.push("italic opacity-50");
	}
	const isSerializable = isNodeSerializable(nodeData);
	if (!isSerializable) {
		styles.push("line-through");
	}
	if (!isSerializable || isNodeLocked(nodeData)) {
		styles.push("text-foreground/35");
	}
	return styles.join(" ");
}

/** Enter and the loss of focus keep the text, once; Escape drops it. */
class RenameInput extends Component<{ name: string; onCommit(text: string): void; onCancel(): void }> {
	private readonly _input = createRef<HTMLInputElement>();
	private _isDone = false;

	override componentDidMount() {
		this._input.current?.focus();
		this._input.current?.select();
	}

	override render() {
		return (
			<input
				ref={this._input}
				aria-label="Name"
				defaultValue={this.props.name}
				className="min-w-0 flex-1 rounded border border-ring bg-background px-1 outline-none"
				onKeyDown={(event) => this._press(event)}
				onBlur={() => this._end(true)}
				onClick={(event) => event.stopPropagation()}
				onCopy={(event) => event.stopPropagation()}
				onCut={(event) => event.stopPropagation()}
				onPaste={(event) => event.stopPropagation()}
			/>
		);
	}

	private _press(event: KeyboardEvent) {
		event.stopPropagation();
		if (event.key === "Enter" || event.key === "Escape" || (event.key === "F2" && !isDarwin())) {
			this._end(event.key === "Enter");
		}
	}

	private _end(keep: boolean) {
		if (!this._isDone) {
			this._isDone = true;
			keep ? this.props.onCommit(this._input.current!.value) : this.props.onCancel();
		}
	}
}
