import type { AbstractMesh } from "../meshes/abstractMesh.ts";
import { boundsChanges } from "../meshes/boundsChanges.ts";
import { isDeformed } from "../meshes/deformation.ts";
import { addMovedBox, clearExtent } from "../meshes/extent.ts";
import { measurePosedExtent } from "../meshes/posedExtent.ts";
import type { Scene } from "../scene/index.ts";
import { refreshWorldMatrices } from "../scene/worldMatrix.ts";
import type { Ray } from "./ray.ts";

const boxesOf = new WeakMap<Scene, SceneBoxes>();
const posedExtent = new Float64Array(6);
const worldExtent = new Float64Array(6);

/**
 * The world boxes of a scene's meshes, side by side in one block of memory: going through ten thousand meshes and
 * their vectors one by one takes several times as long.
 */
export class SceneBoxes {
	private _meshes: AbstractMesh[] = [];
	/** Lowest and highest corner of each mesh. */
	private _boxes = new Float64Array(0);
	private _worldVersions = new Float64Array(0);
	/** 1 for meshes that bones or targets may carry out of their box. */
	private _canDeform = new Uint8Array(0);
	private _seenChanges = -1;

	/** Up to date with the present values of all meshes. */
	static of(scene: Scene): SceneBoxes {
		let boxes = boxesOf.get(scene);
		if (!boxes) {
			boxes = new SceneBoxes();
			boxesOf.set(scene, boxes);
		}
		boxes._update(scene.meshes);
		return boxes;
	}

	private _update(meshes: AbstractMesh[]): void {
		refreshWorldMatrices([meshes]);
		const count = meshes.length;
		if (this._worldVersions.length < count) {
			this._boxes = new Float64Array(count * 12);
			this._worldVersions = new Float64Array(count * 2);
			this._canDeform = new Uint8Array(count * 2);
			this._meshes = [];
		}
		this._meshes.length = count;
		const isAnyChanged = this._seenChanges !== boundsChanges.count;
		for (let index = 0; index < count; index++) {
			const mesh = meshes[index];
			if (isAnyChanged || this._meshes[index] !== mesh || this._worldVersions[index] !== mesh.worldVersion) {
				this._meshes[index] = mesh;
				this._store(index, mesh);
			}
		}
		// Counted last: reading bounds for the first time after a change counts up too.
		this._seenChanges = boundsChanges.count;
	}

	private _store(index: number, mesh: AbstractMesh): void {
		const { minimumWorld: low, maximumWorld: high } = mesh.boundingInfo.boundingBox;
		const boxes = this._boxes;
		const at = index * 6;
		boxes[at] = low.x;
		boxes[at + 1] = low.y;
		boxes[at + 2] = low.z;
		boxes[at + 3] = high.x;
		boxes[at + 4] = high.y;
		boxes[at + 5] = high.z;
		this._worldVersions[index] = mesh.worldVersion;
		this._canDeform[index] = mesh.skeleton !== null || mesh.morphTargetManager !== null ? 1 : 0;
	}

	/** Visits the meshes whose box the ray meets, with the place on the ray where it enters. */
	visitAlong(ray: Ray, visit: (mesh: AbstractMesh, enters: number) => void): void {
		for (let index = 0; index < this._meshes.length; index++) {
			const mesh = this._meshes[index];
			if (this._canDeform[index] === 1 && isDeformed(mesh) && !this._storePosed(index, mesh)) {
				visit(mesh, 0);
				continue;
			}
			const enters = this._enter(index * 6, ray);
			if (enters < Number.POSITIVE_INFINITY) {
				visit(mesh, enters);
			}
		}
	}

	/** Bones carry vertices out of the box. False when nothing short of all vertices tells where they are. */
	private _storePosed(index: number, mesh: AbstractMesh): boolean {
		const extent = measurePosedExtent(mesh, posedExtent);
		if (!extent) {
			return false;
		}
		clearExtent(worldExtent);
		addMovedBox(worldExtent, extent, 0, mesh.worldMatrix.m, 0);
		this._boxes.set(worldExtent, index * 6);
		return true;
	}

	private _enter(at: number, { origin, direction, length }: Ray): number {
		const boxes = this._boxes;
		let near = 0;
		let far = length;
		for (let axis = 0; axis < 3; axis++) {
			const from = axis === 0 ? origin.x : axis === 1 ? origin.y : origin.z;
			const along = axis === 0 ? direction.x : axis === 1 ? direction.y : direction.z;
			const low = boxes[at + axis];
			const high = boxes[at + 3 + axis];
			if (along === 0) {
				far = from < low || from > high ? -1 : far;
				continue;
			}
			const one = (low - from) / along;
			const other = (high - from) / along;
			near = Math.max(near, Math.min(one, other));
			far = Math.min(far, Math.max(one, other));
		}
		// A little room for rounding: grounds and planes have flat boxes.
		return near <= far + Math.abs(far) * 1e-6 ? near : Number.POSITIVE_INFINITY;
	}
}
