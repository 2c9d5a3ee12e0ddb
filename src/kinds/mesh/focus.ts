import { type AbstractMesh, type Camera, Vector3 } from "korvale";
import { type Focus, getCameraFocusPositionFor } from "../../tools/camera/focus.ts";
import { measureBelow } from "../../tools/node/models.ts";

/** Half the size of the box that is shown where there is no geometry. */
const room = new Vector3(75, 75, 75);

/** The whole mesh, in the shape that it has now. The root of a model stands for the model. */
export function getMeshFocus(mesh: AbstractMesh, camera: Camera): Focus {
	mesh.refreshBoundingInfo({ applyMorph: true, applySkeleton: true, updatePositionsCache: true });
	const { minimumWorld, maximumWorld, centerWorld } = mesh.getBoundingInfo().boundingBox;
	const { min, max } = mesh.geometry
		? { min: minimumWorld, max: maximumWorld }
		: (measureBelow(mesh) ?? { min: centerWorld.subtract(room), max: centerWorld.add(room) });
	const target = Vector3.Lerp(min, max, 0.5);
	return { target, position: getCameraFocusPositionFor(target, camera, { minimum: min, maximum: max }) };
}
