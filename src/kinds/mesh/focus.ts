import { type AbstractMesh, type Camera, Vector3 } from "korvale";
import { type Focus, getCameraFocusPositionFor } from "../../tools/camera/focus.ts";

const boxWithoutGeometry = { minimum: new Vector3(-75, -75, -75), maximum: new Vector3(75, 75, 75) };

/** The whole mesh, in the shape that it has now. */
export function getMeshFocus(mesh: AbstractMesh, camera: Camera): Focus {
	mesh.refreshBoundingInfo({ applyMorph: true, applySkeleton: true, updatePositionsCache: true });
	const { boundingBox, boundingSphere } = mesh.getBoundingInfo();
	const box = mesh.geometry ? { minimum: boundingBox.minimumWorld, maximum: boundingBox.maximumWorld } : boxWithoutGeometry;
	return {
		target: boundingBox.centerWorld.clone(),
		position: getCameraFocusPositionFor(boundingSphere.centerWorld, camera, { ...box, distance: 2 }),
	};
}
