import type { AbstractMesh, Mesh } from "korvale";
import { setNodeSerializable, setNodeVisibleInGraph } from "../node/metadata.ts";
import { leaveOutOfScreenshots } from "./screenshot.ts";

const overlays = new WeakSet<AbstractMesh>();

/** Clicks and drops go through it to what it lies on. */
export const isOverlay = (mesh: AbstractMesh): boolean => overlays.has(mesh);

/** Makes a mesh something that the viewport only shows: no part of the scene, its files, its games or its screenshots. */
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
