import {
	type Camera as DrawnCamera,
	Matrix4,
	OrthographicCamera,
	PerspectiveCamera,
	Vector3,
	Vector4,
	WebGPUCoordinateSystem,
} from "three/webgpu";
import { still } from "../stillCamera.ts";

/** The cameras of three.js are one of these two. */
type PlainCamera = PerspectiveCamera | OrthographicCamera;

const normal = new Vector3();
const plane = new Vector4();
const corner = new Vector4();
const inverseProjection = new Matrix4();

/** The reflection of a camera in a level mirror. Its image is the wrong way round from left to right. */
export class MirrorCamera {
	private readonly perspective = still(new PerspectiveCamera());
	private readonly orthographic = still(new OrthographicCamera());

	reflect(height: number, viewer: DrawnCamera): DrawnCamera {
		const isOrthographic = viewer instanceof OrthographicCamera;
		const camera: PlainCamera = isOrthographic ? this.orthographic : this.perspective;
		const { near, far, coordinateSystem } = viewer as PlainCamera;
		Object.assign(camera, { near, far, coordinateSystem });
		// The camera's transform, reflected at the mirror. Left and right are swapped too, so that front faces stay front faces.
		const { elements } = camera.matrixWorld.copy(viewer.matrixWorld);
		const isAbove = elements[13] >= height;
		elements[13] = 2 * height - elements[13];
		for (const at of [1, 5, 9]) {
			elements[at] = -elements[at]!;
		}
		for (const at of [0, 1, 2]) {
			elements[at] = -elements[at]!;
		}
		camera.matrixWorldInverse.copy(camera.matrixWorld).invert();
		camera.projectionMatrix.copy(viewer.projectionMatrix);
		camera.projectionMatrixInverse.copy(viewer.projectionMatrixInverse);
		clipAt(height, isAbove ? 1 : -1, camera);
		return camera;
	}
}

/** Oblique clipping: puts the near plane into the mirror, since what is behind it isn't reflected. */
function clipAt(height: number, side: number, camera: PlainCamera): void {
	const { matrixWorldInverse, projectionMatrix, coordinateSystem } = camera;
	normal.set(0, side, 0).transformDirection(matrixWorldInverse);
	corner.set(0, height, 0, 1).applyMatrix4(matrixWorldInverse);
	plane.set(normal.x, normal.y, normal.z, -(normal.x * corner.x + normal.y * corner.y + normal.z * corner.z));
	// The corner of the far plane that lies deepest behind the mirror keeps its depth.
	inverseProjection.copy(projectionMatrix).invert();
	corner.set(Math.sign(plane.x), Math.sign(plane.y), 1, 1).applyMatrix4(inverseProjection);
	const isWebGPU = coordinateSystem === WebGPUCoordinateSystem;
	const scale = (isWebGPU ? 1 : 2) / plane.dot(corner);
	const { elements } = projectionMatrix;
	for (const [index, part] of [plane.x, plane.y, plane.z, plane.w].entries()) {
		elements[index * 4 + 2] = part * scale - (isWebGPU ? 0 : elements[index * 4 + 3]!);
	}
	camera.projectionMatrixInverse.copy(projectionMatrix).invert();
}
