import type { Node } from "korvale";
import { isDisposed } from "../../../tools/disposed.ts";
import { isAbstractMesh, isNode } from "../../../tools/guards/nodes.ts";
import { toast } from "../../../ui/toaster.tsx";
import type { EditorWindow } from "../../editor-window.ts";
import { pasteCopies, pasteCutNodes } from "../../edits/paste.ts";
import { copyTransform, pasteTransform, type Transform } from "../../edits/paste-transform.ts";
import { isPresent } from "../../edits/scene-order.ts";
import type { GraphObject } from "../../graph-object.ts";

const listAlive = <T extends object>(objects: readonly WeakRef<T>[]) => objects.flatMap((object) => object.deref() ?? []);

const listWeakly = <T extends object>(objects: readonly T[]) => objects.map((object) => new WeakRef(object));

/**
 * Objects, cut nodes and transforms that were copied in this window. The system's clipboard isn't used. References are weak: an
 * object of a game would keep all of that in memory.
 */
export class NodeClipboard {
	private _copied: WeakRef<GraphObject>[] = [];
	/** Removed nodes don't know theirs any more. */
	private _parents = new WeakMap<GraphObject, Node>();
	private _cut: WeakRef<GraphObject>[] = [];
	private _transformSource: WeakRef<Node>[] = [];
	/** As they were when the transform was copied: the way to keep what somebody has found out in a running game. */
	private _transform: Transform | null = null;

	constructor(private readonly _editor: EditorWindow) {}

	get isEmpty(): boolean {
		return this._copied.length === 0 && this._cut.length === 0;
	}

	get hasTransform(): boolean {
		return this._transform !== null;
	}

	copy(objects: GraphObject[]): void {
		this._copied = listWeakly(objects);
		this._parents = new WeakMap(objects.flatMap((object) => (isNode(object) && object.parent ? [[object, object.parent]] : [])));
		this._cut = [];
	}

	cut(objects: GraphObject[]): void {
		this._cut = listWeakly(objects);
		this._copied = [];
	}

	copyTransform(node: Node): void {
		this._transformSource = listWeakly([node]);
		this._transform = copyTransform(node);
	}

	/**
	 * Moves the cut objects, or adds clones of the copied ones. With `keepWorldTransform` their world transforms stay the same. Without a
	 * target, cut nodes go to the top level and stay where they are seen, and clones are added beside their sources.
	 */
	paste(target: Node | null, keepWorldTransform: boolean): void {
		const isThere = (object: GraphObject) => this._isPresent(object) || this._isRemovedAlone(object);
		const [cut, copied] = [this._listPresent(this._cut), listAlive(this._copied).filter(isThere)];
		if (cut.length > 0) {
			pasteCutNodes(this._editor, cut.filter(isNode), target, keepWorldTransform || !target);
		} else if (copied.length > 0) {
			const parentOf = (object: GraphObject) => {
				const parent = this._isPresent(object) ? undefined : this._parents.get(object);
				return parent && this._isPresent(parent) ? parent : null;
			};
			pasteCopies(this._editor, copied, target, keepWorldTransform, parentOf);
		} else if (!this.isEmpty) {
			toast.warning("Nothing was pasted: what you copied or cut is not in this scene any more.");
		}
	}

	pasteTransform(target: Node): void {
		const source = this._listPresent(this._transformSource)[0] ?? this._transform;
		if (source) {
			pasteTransform(source, target);
		}
	}

	/** Between copying and pasting, objects may have been removed, or another scene opened. */
	private _listPresent<T extends GraphObject>(objects: readonly WeakRef<T>[]): T[] {
		return listAlive(objects).filter((object) => this._isPresent(object));
	}

	private _isPresent(object: GraphObject): boolean {
		return isNode(object) ? isPresent(this._editor, object) : !isDisposed(object);
	}

	/** Lights, cameras and groups can be copied though they were removed. Copies of meshes would need what went with these. */
	private _isRemovedAlone(object: GraphObject): boolean {
		const { scene } = this._editor.layout.preview;
		return (
			isNode(object) && !object.isDisposed() && object.getScene() === scene && ![object, ...object.getDescendants()].some(isAbstractMesh)
		);
	}
}
