import {
	type AbstractMesh,
	FindSplatSurface,
	type GaussianSplattingMeshBase,
	type Mesh,
	type Node,
	type PickingInfo,
	PreparePicking,
	type Scene,
	type Sprite,
	Vector3,
} from "korvale";
import { isAnyGaussianSplattingMesh, isCollisionInstancedMesh, isCollisionMesh } from "../../../tools/guards/nodes.ts";
import { isSpriteMapNode } from "../../../tools/guards/sprites.ts";
import { getOwnFor, listShown } from "../../../tools/scene/contents.ts";
import { isOverlay } from "../../../tools/scene/overlay.ts";
import { isTriangleSeen } from "./triangle.ts";

/** If a decal and the surface behind it are farther apart than this, in scene units, they don't count as the same spot. */
const decalTolerance = 1;

/** Levels of detail and collision shapes aren't picked themselves, but represent a mesh of the user. */
const isOwnMesh = (mesh: AbstractMesh): boolean =>
	!(mesh as Mesh)._masterMesh && !isCollisionMesh(mesh) && !isCollisionInstancedMesh(mesh) && !isOverlay(mesh);

/** The meshes that can be clicked in the viewport. */
export const isPickable = (mesh: AbstractMesh): boolean => isOwnMesh(mesh) && mesh.isVisible && mesh.isEnabled();

/** The nearest surface that is seen there: hidden roofs don't count, nor faces that are only drawn from their other side. */
export const pickSurface = (scene: Scene, x: number, y: number): PickingInfo => scene.pick(x, y, isPickable, isTriangleSeen);

/**
 * The same for things that are dropped there. Clicks are content with the rough blocks around splats, but a vase would hover above its
 * table.
 */
export function pickPlace(scene: Scene, x: number, y: number): PickingInfo {
	const info = pickSurface(scene, x, y);
	const { pickedMesh: splats } = info;
	if (!splats || !isAnyGaussianSplattingMesh(splats)) {
		return info;
	}
	const ray = scene.createPickingRay(x, y);
	const point = FindSplatSurface(splats as GaussianSplattingMeshBase, ray);
	const other = scene.pick(x, y, (mesh) => isPickable(mesh) && !isAnyGaussianSplattingMesh(mesh), isTriangleSeen);
	if (point && !(other.hit && other.distance < Vector3.Distance(ray.origin, point))) {
		info.pickedPoint = point;
		return info;
	}
	return other.hit ? other : info;
}

/**
 * "next": any decal but the one picked last, so that repeated clicks reach stacked decals and what is below. "same": first of all
 * that one, for its menu.
 */
type DecalChoice = "next" | "same" | "nearest";

/** Finds the nearest object at canvas coordinates. Decals win over the surface below them. */
export class ViewportPicker {
	private _lastPickedDecal: AbstractMesh | null = null;

	pick(scene: Scene, x: number, y: number, choice: DecalChoice = "next"): PickingInfo {
		const other = this._pickMesh(scene, x, y, choice);
		const sprite = listShown(scene, "spriteManagers").length > 0 ? scene.pickSprite(x, y) : null;
		return sprite?.hit && (!other.hit || sprite.distance <= other.distance) ? sprite : other;
	}

	/** The sprite under the pointer, if nothing is in front of it. */
	pickSprite(scene: Scene, x: number, y: number): Sprite | null {
		const { hit, distance, pickedSprite } = scene.pickSprite(x, y);
		const mesh = hit ? pickSurface(scene, x, y) : null;
		return mesh?.hit && mesh.distance < distance ? null : pickedSprite;
	}

	private _pickMesh(scene: Scene, x: number, y: number, choice: DecalChoice): PickingInfo {
		const mesh = pickSurface(scene, x, y);
		const last = this._lastPickedDecal;
		const decals = listShown(scene, "meshes").filter((mesh) => mesh.metadata?.["decal"] && isPickable(mesh));
		const pickAmong = (meant: AbstractMesh[]) => {
			const info = meant.length > 0 ? scene.pick(x, y, (mesh) => meant.includes(mesh)) : null;
			const isOnSurface = info?.pickedPoint && mesh.pickedPoint && Vector3.Distance(info.pickedPoint, mesh.pickedPoint) <= decalTolerance;
			return isOnSurface ? info : null;
		};
		const same = choice === "same" ? pickAmong(decals.filter((decal) => decal === last)) : null;
		const decal = same ?? pickAmong(choice === "next" ? decals.filter((decal) => decal !== last) : decals);
		this._lastPickedDecal = decal?.pickedMesh ?? null;
		return decal ?? mesh;
	}
}

/**
 * The object to select for a hit: for a level of detail its main mesh, for linked objects the link, and for the plane of a sprite
 * map its node.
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

/**
 * Prepares large meshes for picking soon after they were added or changed. Otherwise, the first click on one would block the main
 * thread.
 */
export function keepReadyForPicking(scene: Scene): void {
	let next = 0;
	scene.onAfterRenderObservable.add(() => {
		const now = performance.now();
		if (now >= next) {
			next = now + preparationRhythm;
			// Not before the frame has gone to the GPU, which an edit may be waiting for.
			setTimeout(() => void PreparePicking(listShown(scene, "meshes")));
		}
	});
}

/** Picking skinned and morphed meshes needs their current bounds. */
export function refreshDeformedBounds(scene: Scene): void {
	for (const mesh of listShown(scene, "meshes")) {
		if (mesh.geometry && (mesh.skeleton || mesh.morphTargetManager)) {
			mesh.refreshBoundingInfo({ applyMorph: true, applySkeleton: true, updatePositionsCache: true });
		}
	}
}
