import { type AbstractMesh, type Mesh, type Node, type PickingInfo, PreparePicking, type Scene, type Sprite, Vector3 } from "korvale";
import { isCollisionInstancedMesh, isCollisionMesh } from "../../../tools/guards/nodes.ts";
import { isSpriteMapNode } from "../../../tools/guards/sprites.ts";
import { getOwnFor, listShown } from "../../../tools/scene/contents.ts";
import { isOverlay } from "../../../tools/scene/overlay.ts";
import { isTriangleFacingCamera } from "./triangle.ts";

/** Farther apart than this, in units, a decal and the surface behind it are not the same spot. */
const decalTolerance = 1;

/** Others, levels of detail and shapes for collisions, stand for a mesh of the user's. */
export const isOwnMesh = (mesh: AbstractMesh): boolean =>
	!(mesh as Mesh)._masterMesh && !isCollisionMesh(mesh) && !isCollisionInstancedMesh(mesh) && !isOverlay(mesh);

/** What the viewport and its overlays count as something to click on. */
export const isPickable = (mesh: AbstractMesh): boolean => isOwnMesh(mesh) && mesh.isVisible && mesh.isEnabled();

/**
 * The nearest object at canvas coordinates. A decal wins over the surface that it lies on, except the one chosen last
 * time: so repeated clicks reach stacked decals.
 */
export class ViewportPicker {
	private _lastPickedDecal: AbstractMesh | null = null;

	pick(scene: Scene, x: number, y: number): PickingInfo {
		const other = this._pickMesh(scene, x, y);
		const sprite = listShown(scene, "spriteManagers").length > 0 ? scene.pickSprite(x, y) : null;
		return sprite?.hit && (!other.hit || sprite.distance <= other.distance) ? sprite : other;
	}

	/** The sprite under the pointer, where nothing stands in front of it. */
	pickSprite(scene: Scene, x: number, y: number): Sprite | null {
		const { hit, distance, pickedSprite } = scene.pickSprite(x, y);
		const mesh = hit ? scene.pick(x, y, isPickable, isTriangleFacingCamera) : null;
		return mesh?.hit && mesh.distance < distance ? null : pickedSprite;
	}

	private _pickMesh(scene: Scene, x: number, y: number): PickingInfo {
		const isDecal = (mesh: AbstractMesh) => Boolean(mesh.metadata?.["decal"]) && mesh !== this._lastPickedDecal && isPickable(mesh);
		const hasDecals = listShown(scene, "meshes").some((mesh) => mesh.metadata?.["decal"]);
		const decal = hasDecals ? scene.pick(x, y, isDecal) : null;
		const mesh = scene.pick(x, y, isPickable, isTriangleFacingCamera);

		this._lastPickedDecal = null;
		if (decal?.pickedPoint && mesh.pickedPoint && Vector3.Distance(decal.pickedPoint, mesh.pickedPoint) <= decalTolerance) {
			this._lastPickedDecal = decal.pickedMesh;
			return decal;
		}
		return mesh;
	}
}

/**
 * The object that a hit stands for: a level of detail stands for its main mesh, what a link shows for the link, and the plane of
 * a sprite map for its node.
 */
export function getPickedObject(info: PickingInfo): Node | Sprite | null {
	if (info.pickedSprite) {
		return getOwnFor(info.pickedSprite);
	}
	const mesh = (info.pickedMesh as Mesh | null)?._masterMesh ?? info.pickedMesh;
	const { parent } = mesh ?? {};
	return mesh && getOwnFor(isSpriteMapNode(parent) && parent.outputPlane === mesh ? parent : mesh);
}

/** In milliseconds. */
const preparationRhythm = 500;

/** Gets large meshes ready soon after they have come or changed: the first click on one would block the main thread. */
export function keepReadyForPicking(scene: Scene): void {
	let next = 0;
	scene.onAfterRenderObservable.add(() => {
		const now = performance.now();
		if (now >= next) {
			next = now + preparationRhythm;
			void PreparePicking(listShown(scene, "meshes"));
		}
	});
}

/** Skinned and morphed meshes are hit where they are drawn only after their bounds were brought up to date. */
export function refreshDeformedBounds(scene: Scene): void {
	for (const mesh of listShown(scene, "meshes")) {
		if (mesh.geometry && (mesh.skeleton || mesh.morphTargetManager)) {
			mesh.refreshBoundingInfo({ applyMorph: true, applySkeleton: true, updatePositionsCache: true });
		}
	}
}
