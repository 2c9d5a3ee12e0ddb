import { type Node, TransformNode } from "korvale";
import { findSceneLink } from "../../scene-links.ts";
import type { ExportedScene } from "./exported-scene.ts";

/** Billboards and skies go with the camera, and so does all below them. */
const followsCamera = (node: Node) => node instanceof TransformNode && (node.billboardMode !== 0 || node.infiniteDistance);

function freezeBelow(group: Node): void {
	for (const node of followsCamera(group) ? [] : group.getChildren()) {
		if (node instanceof TransformNode && !followsCamera(node)) {
			node.freezeWorldMatrix();
		}
		freezeBelow(node);
	}
}

/** The scene that contains the link may move it: then nothing in it is static. */
function canMove(node: Node): boolean {
	const link = findSceneLink(node);
	const isStatic = (above: Node | null): boolean =>
		above !== null && (above.metadata?.["isStaticGroup"] === true || isStatic(above.parent));
	return link !== null && (!isStatic(link) || canMove(link));
}

/** Children of a static group never move, so their matrices needn't be computed in every frame. */
export function freezeStaticGroups({ scene, former }: ExportedScene): void {
	for (const node of [...scene.transformNodes, ...scene.meshes]) {
		if (node.metadata?.isStaticGroup && !former?.has(node) && !canMove(node)) {
			freezeBelow(node);
		}
	}
}
