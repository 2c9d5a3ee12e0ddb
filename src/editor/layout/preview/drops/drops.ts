import { type AbstractMesh, readPointerPosition, Vector3 } from "korvale";
import type { DragEvent } from "react";
import { dropAssets } from "../../../../assets/drop.ts";
import { assetsDragType, explainForeignDrop, graphNodeDragType, readDragged, readDroppedAssets, spriteDragType } from "../../../dragged.ts";
import type { Editor } from "../../../main.tsx";
import { getPickedObject, pickPlace, refreshDeformedBounds } from "../picking.ts";
import { dropRows } from "./rows.ts";
import { dropSprite } from "./sprite.ts";

/** Where in the scene something was dropped. */
export interface DropPoint {
	/** Null: nothing was hit. */
	mesh: AbstractMesh | null;
	point: Vector3 | null;
}

/** Rounded, since nobody can point more precisely: an object dropped on the ground should be at 0, and not a billionth beside it. */
function roundPosition({ x, y, z }: Vector3): Vector3 {
	const round = (value: number) => Math.round(value * 1000) / 1000 || 0; // not -0
	return new Vector3(round(x), round(y), round(z));
}

function findDropPoint({ layout: { preview } }: Editor, event: DragEvent): DropPoint {
	const { scene, engine, canvas } = preview;
	if (!scene || !engine || !canvas) {
		return { mesh: null, point: null };
	}
	refreshDeformedBounds(scene);
	const { x, y } = readPointerPosition(event, canvas, engine);
	const info = pickPlace(scene, x, y);
	// Nothing can stand on a sky, but it takes materials.
	const point = info.pickedMesh?.infiniteDistance ? null : info.pickedPoint;
	return { mesh: getPickedObject(info) as AbstractMesh | null, point: point && roundPosition(point) }; // only meshes are hit
}

/** Drops on the viewport are handled at the point under the pointer. To support another kind of drag, add a line here. */
export function handleDrop(editor: Editor, event: DragEvent): void {
	event.preventDefault();
	// After a drop, the user continues in the viewport: keys must not apply to the panel from which the drag came.
	editor.layout.preview.canvas?.focus({ preventScroll: true });
	const { types } = event.dataTransfer;
	if (types.includes(assetsDragType)) {
		const { mesh, point } = findDropPoint(editor, event);
		dropAssets(editor, readDroppedAssets(editor, event), mesh, { point, isRemote: event.shiftKey });
	} else if (types.includes(graphNodeDragType)) {
		dropRows(editor, findDropPoint(editor, event), readDragged(event, graphNodeDragType)[0]);
	} else if (types.includes(spriteDragType)) {
		dropSprite(editor, event.dataTransfer.getData(spriteDragType), findDropPoint(editor, event));
	} else {
		explainForeignDrop(event);
	}
}
