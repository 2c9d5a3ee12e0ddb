import type { Camera } from "korvale";
import { onEditedObservable } from "../../../tools/undoredo.ts";
import type { EditorWindow } from "../../editor-window.ts";
import type { GraphObject } from "../../graph-object.ts";

/** Selection, inspector and gizmo from before a game, restored when it ends. */
export class WorkBeforePlay {
	readonly selected: ReadonlySet<GraphObject>;
	private readonly _editedObject: unknown;
	private readonly _animatedObject: unknown;
	private readonly _attachedObject: unknown;
	private readonly _previewCamera: Camera | null;
	private readonly _scene: unknown;
	private readonly _scrolled: readonly [graph: number, inspector: number];

	constructor({ layout: { graph, inspector, animations, preview } }: EditorWindow) {
		this.selected = new Set(graph.getSelectedNodes().map((row) => row.nodeData));
		this._editedObject = inspector.state.editedObject;
		this._animatedObject = animations.state.animatable;
		this._attachedObject = preview.gizmo.attachedObject;
		this._previewCamera = preview.previewCamera;
		this._scene = preview.scene;
		this._scrolled = [graph.scrollTop, inspector.scrollTop];
	}

	/** An empty panel is emptied again, since it must not keep an object of the game. */
	giveBack({ layout: { inspector, animations, preview } }: EditorWindow): void {
		// Opening another scene ends the game, too.
		if (preview.scene !== this._scene) {
			return;
		}
		inspector.setEditedObject(this._editedObject);
		animations.setEditedObject(this._animatedObject);
		preview.gizmo.setAttachedObject(this._attachedObject);
		preview.setCameraPreviewActive(this._previewCamera);
		// If the game was restarted, an undo may have removed some of it meanwhile.
		onEditedObservable.notify({ isShown: false });
	}

	/** To be called once the panels are drawn. */
	scrollBack({ layout: { graph, inspector, preview } }: EditorWindow): void {
		if (preview.scene === this._scene) {
			[graph.scrollTop, inspector.scrollTop] = this._scrolled;
		}
	}
}
