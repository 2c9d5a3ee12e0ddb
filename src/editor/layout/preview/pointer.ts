import type { Node, PickingInfo } from "korvale";
import { isNode } from "../../../tools/guards/nodes.ts";
import { isNodeLocked } from "../../../tools/node/metadata.ts";
import type { Editor } from "../../main.tsx";
import { getPickedObject, refreshDeformedBounds, ViewportPicker } from "./picking.ts";

/** Moved farther than this between press and release, in pixels, the pointer dragged and did not click. */
const clickTolerance = 2;

/** Turns the pointer's events on the viewport into hover, selection and focus. */
export class ViewportPointer {
	/** The picking of the last click; null after any other pointer event. */
	lastPickingInfo: PickingInfo | null = null;

	private readonly _picker = new ViewportPicker();
	private _pressedAt = { x: 0, y: 0 };

	constructor(private readonly editor: Editor) {}

	press(event: PointerEvent): void {
		this.lastPickingInfo = null;
		const { preview } = this.editor.layout;
		if (!preview.state.pickingEnabled) {
			return;
		}
		this._pressedAt = { x: event.clientX, y: event.clientY };
		if (event.button !== 2) {
			return;
		}
		const object = this._pickUnlocked();
		preview.setState({ rightClickedObject: object ?? undefined });
		if (object) {
			// The camera must not turn while the context menu is open, and the menu acts on the selection.
			preview.scene?.activeCamera?.inputs.detachElement();
			this.release(event);
		}
	}

	release(event: PointerEvent): void {
		this.lastPickingInfo = null;
		const { preview } = this.editor.layout;
		const scene = preview.scene;
		// Alt and the middle button steer the camera.
		if (!scene || !preview.state.pickingEnabled || event.altKey || event.button === 1) {
			return;
		}
		if (Math.hypot(event.clientX - this._pressedAt.x, event.clientY - this._pressedAt.y) > clickTolerance) {
			return;
		}
		refreshDeformedBounds(scene);
		const info = this._picker.pick(scene, scene.pointerX, scene.pointerY);
		const object = getPickedObject(info);
		this.lastPickingInfo = info;
		if (object) {
			selectObject(this.editor, object, event.shiftKey);
		}
	}

	doubleClick(): void {
		this.lastPickingInfo = null;
		const { preview } = this.editor.layout;
		const scene = preview.scene;
		if (scene && preview.state.pickingEnabled && !preview.axis?.isUnderPointer) {
			const { pickedMesh } = this._picker.pick(scene, scene.pointerX, scene.pointerY);
			if (pickedMesh) {
				preview.focusObject(pickedMesh);
			}
		}
	}

	leave(): void {
		this.lastPickingInfo = null;
	}

	private _pickUnlocked(): Node | null {
		const scene = this.editor.layout.preview.scene;
		const object = scene ? getPickedObject(this._picker.pick(scene, scene.pointerX, scene.pointerY)) : null;
		return object && isNode(object) && !isNodeLocked(object) ? object : null;
	}
}

/** Selects an object in tree, gizmo and inspector, as a click on it does. */
export function selectObject(editor: Editor, object: Node, add = false): void {
	const { graph, preview, inspector } = editor.layout;
	if (add) {
		graph.addToSelectedNodes(object);
	} else {
		graph.setSelectedNode(object);
	}
	preview.gizmo.setAttachedObject(object);
	inspector.setEditedObject(object);
}
