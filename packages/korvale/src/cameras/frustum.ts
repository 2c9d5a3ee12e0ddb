import type { Matrix } from "../maths/matrix.ts";
import type { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "../meshes/index.ts";

/** The visible space of a camera: six planes that face inwards, with four numbers each. */
export class Frustum {
	private readonly _planes = new Float64Array(24);

	update(viewProjection: Matrix): void {
		const { m } = viewProjection;
		for (let row = 0; row < 4; row++) {
			const [x, y, z, w] = [m[row * 4]!, m[row * 4 + 1]!, m[row * 4 + 2]!, m[row * 4 + 3]!];
			for (const [plane, value] of [w + x, w - x, w + y, w - y, z, w - z].entries()) {
				this._planes[plane * 4 + row] = value;
			}
		}
	}

	/** Whether a part of a box may be inside. Sometimes true for a box that just misses a corner of the frustum. */
	touchesBox(minimum: Vector3, maximum: Vector3): boolean {
		const planes = this._planes;
		for (let at = 0; at < 24; at += 4) {
			const [a, b, c] = [planes[at]!, planes[at + 1]!, planes[at + 2]!];
			// The corner that is farthest along the plane's normal.
			const x = a > 0 ? maximum.x : minimum.x;
			const y = b > 0 ? maximum.y : minimum.y;
			const z = c > 0 ? maximum.z : minimum.z;
			if (a * x + b * y + c * z + planes[at + 3]! < 0) {
				return false;
			}
		}
		return true;
	}

	/** An empty mesh is treated as a point. */
	touchesMesh(mesh: AbstractMesh): boolean {
		if (mesh.getTotalVertices() === 0) {
			const position = mesh.getAbsolutePosition();
			return this.touchesBox(position, position);
		}
		const { boundingBox } = mesh.getBoundingInfo();
		return this.touchesBox(boundingBox.minimumWorld, boundingBox.maximumWorld);
	}
}
