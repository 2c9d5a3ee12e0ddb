// The camera of a light for a shadow map.

import { Matrix4, OrthographicCamera, PerspectiveCamera, Vector3 } from "three/webgpu";
import { still } from "../stillCamera.ts";

/** A box in three.js world space, which is mirrored along z. */
export class Extent {
	readonly low = new Vector3();
	readonly high = new Vector3();

	clear(): void {
		this.low.setScalar(Number.POSITIVE_INFINITY);
		this.high.setScalar(Number.NEGATIVE_INFINITY);
	}

	get isEmpty(): boolean {
		return this.low.x > this.high.x;
	}

	corner(index: number, result: Vector3): Vector3 {
		return result.set(index & 1 ? this.high.x : this.low.x, index & 2 ? this.high.y : this.low.y, index & 4 ? this.high.z : this.low.z);
	}
}

const right = new Vector3();
const up = new Vector3();
const back = new Vector3();
const point = new Vector3();

/** Puts a camera at `position` that looks along `direction`. */
function pointCamera(camera: PerspectiveCamera | OrthographicCamera, position: Vector3, direction: Vector3, fixedUp?: Vector3): void {
	back.copy(direction).negate();
	up.copy(fixedUp ?? (Math.abs(direction.y) > 0.99 ? unitX : unitY));
	right.crossVectors(up, back).normalize();
	up.crossVectors(back, right);
	camera.matrixWorld.makeBasis(right, up, back).setPosition(position);
	camera.matrixWorldInverse.copy(camera.matrixWorld).invert();
}

const unitX = new Vector3(1, 0, 0);
const unitY = new Vector3(0, 1, 0);

/** The camera of one shadow map. */
export class ShadowCamera {
	readonly perspective = still(new PerspectiveCamera());
	readonly orthographic = still(new OrthographicCamera());
	camera: PerspectiveCamera | OrthographicCamera = this.perspective;
	/** Size of one texel in the world; for a cone at distance 1. */
	pixelSize = 0;
	/** It has moved since its shadow map was drawn. */
	hasMoved = false;
	/** Something in its view has changed since then. */
	isOutdated = false;
	private readonly seen = new Matrix4();

	/** For a point or spot light; everything within `angle` radians. */
	fitCone(position: Vector3, direction: Vector3, angle: number, near: number, far: number, size: number, fixedUp?: Vector3): void {
		this.camera = this.perspective;
		this.perspective.fov = (angle * 180) / Math.PI;
		this.perspective.near = near;
		this.perspective.far = far;
		pointCamera(this.perspective, position, direction, fixedUp);
		this.perspective.updateProjectionMatrix();
		this.pixelSize = (2 * Math.tan(angle / 2)) / size;
	}

	/** For a directional light, over a whole extent. */
	fitExtent(extent: Extent, direction: Vector3, size: number, fixedSide: number): void {
		const { orthographic } = this;
		pointCamera(orthographic, point.set(0, 0, 0), direction);
		const [low, high] = this.spanOf(extent);
		const margin = Math.max(high.x - low.x, high.y - low.y, 1e-3) * 0.01;
		if (fixedSide > 0) {
			low.x = low.y = -fixedSide / 2;
			high.x = high.y = fixedSide / 2;
		}
		this.frame(low.x - margin, high.x + margin, low.y - margin, high.y + margin, low.z, high.z, size);
	}

	/** For a directional light, over a slice of the view frustum; casters in front of it count too. */
	fitSlice(corners: readonly Vector3[], casters: Extent, direction: Vector3, size: number, isStable: boolean): void {
		const { orthographic } = this;
		pointCamera(orthographic, point.set(0, 0, 0), direction);
		const slice = sliceExtent;
		slice.clear();
		for (const corner of corners) {
			point.copy(corner).applyMatrix4(orthographic.matrixWorldInverse);
			slice.low.min(point);
			slice.high.max(point);
		}
		const [low, high] = this.spanOf(casters);
		let [left, right, bottom, top] = [slice.low.x, slice.high.x, slice.low.y, slice.high.y];
		if (isStable) {
			// The cascade always has the same size and moves by whole texels. Otherwise, shadow edges would flicker when the
			// camera moves.
			const side = Math.ceil(findLongestDistance(corners));
			const pixel = side / size;
			left = Math.floor(((left + right) / 2 - side / 2) / pixel) * pixel;
			bottom = Math.floor(((bottom + top) / 2 - side / 2) / pixel) * pixel;
			[right, top] = [left + side, bottom + side];
		}
		this.frame(left, right, bottom, top, Math.min(low.z, slice.low.z), Math.max(high.z, slice.low.z), size);
	}

	private spanOf(extent: Extent): [Vector3, Vector3] {
		spanExtent.clear();
		for (let index = 0; index < 8; index++) {
			extent.corner(index, point).applyMatrix4(this.orthographic.matrixWorldInverse);
			spanExtent.low.min(point);
			spanExtent.high.max(point);
		}
		return [spanExtent.low, spanExtent.high];
	}

	/** The light looks along -z of its own space. */
	private frame(left: number, right: number, bottom: number, top: number, far: number, near: number, size: number): void {
		const { orthographic } = this;
		this.camera = orthographic;
		const margin = (near - far) * 0.01 + 0.1;
		point.set((left + right) / 2, (bottom + top) / 2, near + margin).applyMatrix4(orthographic.matrixWorld);
		orthographic.matrixWorld.setPosition(point);
		orthographic.matrixWorldInverse.copy(orthographic.matrixWorld).invert();
		orthographic.right = (right - left) / 2;
		orthographic.left = -orthographic.right;
		orthographic.top = (top - bottom) / 2;
		orthographic.bottom = -orthographic.top;
		orthographic.near = 0;
		orthographic.far = near - far + margin * 2;
		orthographic.updateProjectionMatrix();
		this.pixelSize = Math.max(right - left, top - bottom) / size;
	}

	/** Call it after each `fit…`: detects movements. */
	notice(): void {
		const { camera, seen } = this;
		viewProjection.multiplyMatrices(camera.projectionMatrix, camera.matrixWorldInverse);
		this.hasMoved ||= !viewProjection.equals(seen);
		seen.copy(viewProjection);
	}
}

const sliceExtent = new Extent();
const spanExtent = new Extent();
const viewProjection = new Matrix4();

/** The longest distance between two corners of a slice, which is independent of the camera's rotation. */
function findLongestDistance(corners: readonly Vector3[]): number {
	let result = 0;
	for (const a of corners) {
		for (const b of corners) {
			result = Math.max(result, a.distanceTo(b));
		}
	}
	return result;
}
