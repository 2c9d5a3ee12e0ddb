import type { AbstractMesh, Mesh } from "korvale";
import { setNodeSerializable, setNodeVisibleInGraph } from "../node/metadata.ts";
import { leaveOutOfScreenshots } from "./screenshot.ts";

const overlays = new WeakSet<AbstractMesh>();

/** Clicks and drops pass through it to what is behind. */
export const isOverlay = (mesh: AbstractMesh): boolean => overlays.has(mesh);

/** Makes a mesh part of the viewport only: it isn't saved, exported or included in screenshots. */
export function makeOverlay(mesh: Mesh): void {
	setNodeSerializable(mesh, false);
	setNodeVisibleInGraph(mesh, false);
	mesh.isPickable = false;
	overlays.add(mesh);
	const end = leaveOutOfScreenshots(mesh.getScene(), () => {
		const { isVisible } = mesh;
		mesh.isVisible = false;
		return () => {
			mesh.isVisible = isVisible;
		};
	});
	mesh.onDisposeObservable.addOnce(end);
}
