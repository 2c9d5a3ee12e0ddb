import type { Node } from "korvale";
import { isDisposed } from "../../../tools/disposed.ts";
import { isNode } from "../../../tools/guards/nodes.ts";
import { toast } from "../../../ui/toaster.tsx";
import type { EditorWindow } from "../../editor-window.ts";
import { pasteCopies, pasteCutNodes } from "../../edits/paste.ts";
import { pasteTransform } from "../../edits/paste-transform.ts";
import { isPresent } from "../../edits/scene-order.ts";
import type { GraphObject } from "../../graph-object.ts";

/** Objects, cut nodes and transforms that were copied in this window. The system's clipboard isn't used. */
export class NodeClipboard {
	private _copied: GraphObject[] = [];
	private _cut: GraphObject[] = [];
	private _transformSource: Node | null = null;

	constructor(private readonly _editor: EditorWindow) {}

	get isEmpty(): boolean {
		return this._copied.length === 0 && this._cut.length === 0;
	}

	get hasTransform(): boolean {
		return this._transformSource !== null;
	}

	copy(objects: GraphObject[]): void {
		this._copied = objects;
		this._cut = [];
	}

	cut(objects: GraphObject[]): void {
		this._cut = objects;
		this._copied = [];
	}

	copyTransform(node: Node): void {
		this._transformSource = node;
	}

	/**
	 * Moves the cut objects, or adds clones of the copied ones. With `keepPlace` their world transforms stay the same. Without a
	 * target, cut nodes go to the top level, and clones are added beside their sources.
	 */
	paste(target: Node | null, keepWorldTransform: boolean): void {
		const [cut, copied] = [this._keepPresent(this._cut), this._keepPresent(this._copied)];
		if (cut.length > 0) {
			pasteCutNodes(this._editor, cut.filter(isNode), target, keepWorldTransform);
		} else if (copied.length > 0) {
			pasteCopies(this._editor, copied, target, keepWorldTransform);
		} else if (!this.isEmpty) {
			toast.warning("Nothing was pasted: what you copied or cut is not in this scene any more.");
		}
	}

	pasteTransform(target: Node): void {
		const source = this._transformSource;
		if (source && this._keepPresent([source]).length > 0) {
			pasteTransform(source, target);
		}
	}

	/** Between copying and pasting, objects may have been removed, or another scene opened. */
	private _keepPresent(objects: GraphObject[]): GraphObject[] {
		return objects.filter((object) => (isNode(object) ? isPresent(this._editor, object) : !isDisposed(object)));
	}
}
