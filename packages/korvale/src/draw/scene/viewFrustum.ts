import { type Camera as DrawnCamera, Frustum, Matrix4 } from "three/webgpu";

/** A bounding sphere in three.js world space (z mirrored). */
export interface WorldSphere {
	x: number;
	y: number;
	z: number;
	radius: number;
}

/** What decides about frustum culling. */
export type CullingCamera = Pick<DrawnCamera, "matrixWorldInverse" | "coordinateSystem" | "projectionMatrix">;

const frustum = new Frustum();
const viewProjection = new Matrix4();

/** The frustum of a camera, for culling and sorting. */
export class ViewFrustum {
	/** Four numbers for each plane: normal, distance. */
	private readonly sides = new Float64Array(24);
	private readonly depth = new Float64Array(4);

	/** Of the camera for which both were computed. No camera has the first one. */
	private readonly projection = new Matrix4().multiplyScalar(0);
	private readonly transform = new Matrix4();

	update(camera: CullingCamera): void {
		if (this.projection.equals(camera.projectionMatrix) && this.transform.equals(camera.matrixWorldInverse)) {
			return;
		}
		this.projection.copy(camera.projectionMatrix);
		this.transform.copy(camera.matrixWorldInverse);
		viewProjection.multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse);
		frustum.setFromProjectionMatrix(viewProjection, camera.coordinateSystem);
		for (const [index, { normal, constant }] of frustum.planes.entries()) {
			this.sides.set([normal.x, normal.y, normal.z, constant], index * 4);
		}
		const { elements } = viewProjection;
		this.depth.set([elements[2], elements[6], elements[10], elements[14]]);
	}

	sees({ x, y, z, radius }: WorldSphere): boolean {
		const { sides } = this;
		for (let at = 0; at < 24; at += 4) {
			if (sides[at]! * x + sides[at + 1]! * y + sides[at + 2]! * z + sides[at + 3]! < -radius) {
				return false;
			}
		}
		return true;
	}

	/** Larger numbers are farther away. three.js sorts transparent objects by the same measure. */
	depthOf({ x, y, z }: Omit<WorldSphere, "radius">): number {
		const { depth } = this;
		return depth[0]! * x + depth[1]! * y + depth[2]! * z + depth[3]!;
	}
}
