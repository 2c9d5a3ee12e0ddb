import type { AbstractMesh } from "../meshes/abstractMesh.ts";
import { boundsChanges } from "../meshes/boundsChanges.ts";
import { isDeformed } from "../meshes/deformation.ts";
import { addMovedBox, clearExtent } from "../meshes/extent.ts";
import { measurePosedExtent } from "../meshes/posedExtent.ts";
import type { Scene } from "../scene/index.ts";
import { startPass } from "../scene/worldMatrix.ts";
import { verticesPerPrimitive } from "./pickPrimitives.ts";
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
	/** Minimum and maximum of each mesh. */
	private _boxes = new Float64Array(0);
	private _worldVersions = new Float64Array(0);
	/** 1 for meshes that bones or targets may carry out of their box; 2 for lines and points, which are hit beside it too. */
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
		const pass = startPass();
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
			const mesh = meshes[index]!;
			// In the same walk as the comparison: most of the time goes into fetching ten thousand meshes from memory.
			mesh._refreshWorld(pass);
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
		if (verticesPerPrimitive(mesh) > 0) {
			this._canDeform[index] = 2;
			return;
		}
		this._canDeform[index] = mesh.skeleton !== null || mesh.morphTargetManager !== null ? 1 : 0;
	}

	/** Visits the meshes whose box the ray meets, with the distance at which it enters. */
	visitAlong({ origin, direction, length, pixelSize }: Ray, visit: (mesh: AbstractMesh, enters: number) => void): void {
		const { x: fromX, y: fromY, z: fromZ } = origin;
		// Infinite on an axis along which the ray stands still. A side of a box right there then gives NaN, which is neither
		// more nor less than anything: it must not go through Math.min and Math.max.
		const inverseX = 1 / direction.x;
		const inverseY = 1 / direction.y;
		const inverseZ = 1 / direction.z;
		// On each axis, where the side that the ray meets first stands in a box.
		const firstX = inverseX < 0 ? 3 : 0;
		const firstY = inverseY < 0 ? 4 : 1;
		const firstZ = inverseZ < 0 ? 5 : 2;
		const boxes = this._boxes;
		const canDeform = this._canDeform;
		const count = this._meshes.length;
		for (let index = 0; index < count; index++) {
			if (canDeform[index] === 2) {
				if (pixelSize) {
					visit(this._meshes[index]!, 0);
				}
				continue;
			}
			if (canDeform[index] === 1 && isDeformed(this._meshes[index]!) && !this._storePosed(index, this._meshes[index]!)) {
				visit(this._meshes[index]!, 0);
				continue;
			}
			const at = index * 6;
			let near = 0;
			let far = length;
			const enterX = (boxes[at + firstX]! - fromX) * inverseX;
			const leaveX = (boxes[at + 3 - firstX]! - fromX) * inverseX;
			if (enterX > near) {
				near = enterX;
			}
			if (leaveX < far) {
				far = leaveX;
			}
			const enterY = (boxes[at + firstY]! - fromY) * inverseY;
			const leaveY = (boxes[at + 5 - firstY]! - fromY) * inverseY;
			if (enterY > near) {
				near = enterY;
			}
			if (leaveY < far) {
				far = leaveY;
			}
			const enterZ = (boxes[at + firstZ]! - fromZ) * inverseZ;
			const leaveZ = (boxes[at + 7 - firstZ]! - fromZ) * inverseZ;
			if (enterZ > near) {
				near = enterZ;
			}
			if (leaveZ < far) {
				far = leaveZ;
			}
			// A small tolerance for rounding: grounds and planes have flat boxes.
			if (near < Number.POSITIVE_INFINITY && near <= far + Math.abs(far) * 1e-6) {
				visit(this._meshes[index]!, near);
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
}
