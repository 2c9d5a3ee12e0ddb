import type { Mesh, StandardMaterial } from "korvale";
import { makeOverlay } from "../../../tools/scene/overlay.ts";

/** Shows a mesh over the scene until it is disposed with its material. */
export function showOverlay(mesh: Mesh, material: StandardMaterial): Mesh {
	makeOverlay(mesh);
	mesh.material = material;
	mesh.receiveShadows = false;
	return mesh;
}
