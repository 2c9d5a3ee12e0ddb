import { type Camera as DrawnCamera, OrthographicCamera, PerspectiveCamera, type WebGPURenderer } from "three/webgpu";
import type { Camera } from "../cameras/index.ts";
import { still } from "./stillCamera.ts";

/** The two cameras of three.js, of which one copies the scene camera that is being drawn. */
export class CameraCopy {
	private readonly perspective = still(new PerspectiveCamera());
	private readonly orthographic = still(new OrthographicCamera());

	/** Otherwise three.js would compute the projection again in its first frame, in the middle of ours. */
	constructor({ coordinateSystem }: WebGPURenderer) {
		this.perspective.coordinateSystem = this.orthographic.coordinateSystem = coordinateSystem;
	}

	update(camera: Camera, aspect: number, width: number, height: number): DrawnCamera {
		const isOrthographic = camera.mode !== 0;
		const drawn = isOrthographic ? this.orthographic : this.perspective;
		if (isOrthographic) {
			const orthographic = this.orthographic;
			const [left, right, bottom, top] = camera._getOrthographicBounds(width, height, aspect);
			Object.assign(orthographic, { left, right, bottom, top });
		} else {
			this.perspective.fov = (camera.fov * 180) / Math.PI;
			this.perspective.aspect = aspect;
		}
		drawn.near = camera.minZ;
		drawn.far = camera.maxZ;
		// Mirrored along z on both sides, so that it stays a camera that looks along -z, as those of three.js do.
		const { elements } = drawn.matrixWorld.fromArray(camera.worldMatrix.m as unknown as number[]); // only read
		for (const at of [2, 6, 8, 9, 11, 14]) {
			elements[at] = -elements[at]!;
		}
		drawn.matrixWorldInverse.copy(drawn.matrixWorld).invert();
		drawn.updateProjectionMatrix();
		return drawn;
	}
}
