import { type Camera as DrawnCamera, Matrix4, type PerspectiveCamera, Vector4 } from "three/webgpu";
import type { Viewport } from "../../maths/viewport.ts";
import type { CullingCamera, WorldSphere } from "../scene/viewFrustum.ts";

/** Edges are smoothed over this many pixels. */
const smoothedPixels = 2;

const middle = new Vector4();
const corner = new Vector4();

/** The part of a frame that must be redrawn, as shares of its width and height. 0, 0 is the top left corner. */
export class DirtyRect {
	private left = 1;
	private top = 1;
	private right = 0;
	private bottom = 0;

	clear(): void {
		this.left = this.top = 1;
		this.right = this.bottom = 0;
	}

	/** All of the frame. */
	fill(): void {
		this.left = this.top = 0;
		this.right = this.bottom = 1;
	}

	/** So large that redrawing the whole frame costs little more. */
	get isWhole(): boolean {
		return Math.max(0, this.right - this.left) * Math.max(0, this.bottom - this.top) > 0.5;
	}

	include({ left, top, right, bottom }: DirtyRect): void {
		this.left = Math.min(this.left, left);
		this.top = Math.min(this.top, top);
		this.right = Math.max(this.right, right);
		this.bottom = Math.max(this.bottom, bottom);
	}

	/** Wherever this camera shows something of a bounding sphere. */
	includeSphere({ x, y, z, radius }: WorldSphere, camera: DrawnCamera, { x: left, y: bottom, width, height }: Viewport): void {
		const { near } = camera as PerspectiveCamera; // all cameras have one
		middle.set(x, y, z, 1).applyMatrix4(camera.matrixWorldInverse);
		if (middle.z - radius > 0) {
			return; // behind the camera
		}
		if (!(middle.z + radius < -near)) {
			this.fill();
			return;
		}
		for (let index = 0; index < 8; index++) {
			corner.set(
				middle.x + (index & 1 ? radius : -radius),
				middle.y + (index & 2 ? radius : -radius),
				middle.z + (index & 4 ? radius : -radius),
				1,
			);
			corner.applyMatrix4(camera.projectionMatrix);
			const across = left + (limit(corner.x / corner.w) / 2 + 0.5) * width;
			const down = 1 - bottom - (limit(corner.y / corner.w) / 2 + 0.5) * height;
			this.left = Math.min(this.left, across);
			this.right = Math.max(this.right, across);
			this.top = Math.min(this.top, down);
			this.bottom = Math.max(this.bottom, down);
		}
	}

	/** By so many pixels, and all that its edge cuts. */
	widen(pixels: number, width: number, height: number): void {
		const margin = Math.ceil(pixels) + smoothedPixels;
		this.left = Math.max(0, Math.floor(this.left * width) - margin) / width;
		this.top = Math.max(0, Math.floor(this.top * height) - margin) / height;
		this.right = Math.min(width, Math.ceil(this.right * width) + margin) / width;
		this.bottom = Math.min(height, Math.ceil(this.bottom * height) + margin) / height;
	}

	/** Clips a rectangle of pixels to this part. */
	cut(rectangle: Vector4, width: number, height: number): void {
		const right = Math.min(rectangle.x + rectangle.z, Math.round(this.right * width));
		const bottom = Math.min(rectangle.y + rectangle.w, Math.round(this.bottom * height));
		const [x, y] = [Math.max(rectangle.x, Math.round(this.left * width)), Math.max(rectangle.y, Math.round(this.top * height))];
		rectangle.set(x, y, right - x, bottom - y);
	}

	/** The camera's frustum, narrowed to this part. Null: nothing of it is in view. */
	narrow(camera: DrawnCamera, { x, y, width, height }: Viewport): CullingCamera | null {
		const [left, right] = [this.left, this.right].map((edge) => limit(((edge - x) / width) * 2 - 1)) as [number, number];
		const [bottom, top] = [this.bottom, this.top].map((edge) => limit(((1 - edge - y) / height) * 2 - 1)) as [number, number];
		if (right <= left || top <= bottom) {
			return null;
		}
		const across = right - left;
		const up = top - bottom;
		const narrowed = new Matrix4().set(
			...([2 / across, 0, 0, -(left + right) / across] as const),
			...([0, 2 / up, 0, -(bottom + top) / up] as const),
			...([0, 0, 1, 0] as const),
			...([0, 0, 0, 1] as const),
		);
		const { matrixWorldInverse, coordinateSystem, projectionMatrix } = camera;
		return { matrixWorldInverse, coordinateSystem, projectionMatrix: narrowed.multiply(projectionMatrix) };
	}
}

const limit = (edge: number) => Math.min(1, Math.max(-1, edge));
