// Many small lights at little cost (clustered lighting): the frustum is cut into blocks, and each block lists the lights that
// reach into it, so that a pixel only asks a few of them.

import { DataTexture, FloatType, type OrthographicCamera, type PerspectiveCamera, RGBAFormat, Vector3 } from "three/webgpu";
import type { ClusteredLightContainer, Light } from "../../lights/index.ts";
import { textureInput } from "../threeInternals/textureInput.ts";
import { tsl, type Value } from "../tsl.ts";

const { float, int, vec4, max, Loop, If, Break } = tsl;

/** Lights that one block can list. */
const maxInBlock = 64;
/** More blocks than these would cost more to fill than they save. */
const maxBlocks = { across: 24, down: 16, deep: 12 };

const texelsInBlock = maxInBlock / 4;

const makeTexture = (blocks: number) => {
	const texture = new DataTexture(new Float32Array(blocks * maxInBlock), texelsInBlock, blocks, RGBAFormat, FloatType);
	texture.needsUpdate = true;
	return texture;
};

const placeholder = makeTexture(1);
const node = textureInput(placeholder);
const shown = { across: 1, down: 1, deep: 1, near: 1, far: 1000 };

function sceneNumber(read: () => number): Value {
	return tsl.uniform(0, "float").setGroup(tsl.renderGroup).onRenderUpdate(read);
}

const grid = {
	across: sceneNumber(() => shown.across),
	down: sceneNumber(() => shown.down),
	deep: sceneNumber(() => shown.deep),
	near: sceneNumber(() => shown.near),
	/** Natural logarithm of far / near. */
	span: sceneNumber(() => Math.log(shown.far / shown.near)),
};

/** One iteration for each light that may reach this pixel; `light` is its index in the light table. */
export function forEachClusteredLight(run: (light: Value) => void): void {
	const clip = tsl.cameraProjectionMatrix.mul(vec4(tsl.positionView, 1)).toVar();
	forEachLightNear(clip, tsl.positionView.z.negate(), run);
}

/** The same for any point in view. `clip`: its position in clip space; `distance`: from the camera, along its axis. */
export function forEachLightNear(clip: Value, distance: Value, run: (light: Value) => void): void {
	const depth = max(distance, grid.near);
	const across = clip.x.div(clip.w).mul(0.5).add(0.5).clamp(0, 0.9999).mul(grid.across).floor();
	const down = clip.y.div(clip.w).mul(0.5).add(0.5).clamp(0, 0.9999).mul(grid.down).floor();
	const slice = depth.div(grid.near).log().div(grid.span).clamp(0, 0.9999).mul(grid.deep).floor();
	const block = int(slice.mul(grid.down).add(down).mul(grid.across).add(across).add(0.5)).toVar();
	Loop({ start: int(0), end: int(maxInBlock), type: "int" }, ({ i }) => {
		const texel = i.div(int(4));
		const numbers = node.load(tsl.ivec2(texel, block)).toVar();
		const part = i.sub(texel.mul(int(4)));
		const light = part
			.equal(int(0))
			.select(numbers.x, part.equal(int(1)).select(numbers.y, part.equal(int(2)).select(numbers.z, numbers.w)))
			.toVar();
		If(light.lessThan(0.5), () => {
			Break();
		});
		run(int(float(light).sub(0.5)));
	});
}

const center = new Vector3();

export class LightClusters {
	private texture: DataTexture | null = null;
	private counts = new Uint8Array(0);

	/** Lists for each block the lights that reach it. `first` is the index of the first of them in the light table. */
	fill(container: ClusteredLightContainer, lights: readonly Light[], first: number, camera: PerspectiveCamera | OrthographicCamera): void {
		const across = limit(container.horizontalTiles, maxBlocks.across);
		const down = limit(container.verticalTiles, maxBlocks.down);
		const deep = limit(container.depthSlices, maxBlocks.deep);
		const near = Math.max(camera.near, camera.far / 10000);
		Object.assign(shown, { across, down, deep, near, far: Math.max(camera.far, near * 2) });
		const blocks = across * down * deep;
		if (this.counts.length !== blocks) {
			this.texture?.dispose();
			this.texture = makeTexture(blocks);
			this.counts = new Uint8Array(blocks);
		}
		this.counts.fill(0);
		const numbers = this.texture!.image.data as Float32Array; // made above
		numbers.fill(0);
		const span = Math.log(shown.far / near);
		const sliceAt = (depth: number) => Math.min(deep - 1, Math.floor((Math.log(Math.max(depth, near) / near) / span) * deep));
		for (const [index, light] of lights.entries()) {
			const range = Math.min(light.worldRange, container.maxRange);
			const { m } = light.worldMatrix;
			center.set(m[12]!, m[13]!, -m[14]!).applyMatrix4(camera.matrixWorldInverse);
			const depth = -center.z;
			if (depth + range < near) {
				continue;
			}
			const [left, right] = spanOf(center.x, depth, range, near, camera, 0, across);
			const [bottom, top] = spanOf(center.y, depth, range, near, camera, 5, down);
			for (let slice = sliceAt(depth - range); slice <= sliceAt(depth + range); slice++) {
				for (let row = bottom; row <= top; row++) {
					for (let column = left; column <= right; column++) {
						const block = (slice * down + row) * across + column;
						const count = this.counts[block]!;
						if (count < maxInBlock) {
							// 0 ends the list, so indices count from 1.
							numbers[block * maxInBlock + count] = first + index + 1;
							this.counts[block] = count + 1;
						}
					}
				}
			}
		}
		this.texture!.needsUpdate = true;
	}

	bind(): void {
		node.value = this.texture ?? placeholder;
	}

	dispose(): void {
		this.texture?.dispose();
		this.texture = null;
		this.counts = new Uint8Array(0);
	}
}

function limit(wanted: number, maxCount: number): number {
	return Math.min(maxCount, Math.max(1, Math.round(wanted)));
}

/** First and last column (or row) of blocks that a sphere covers. `factor`: index of the axis in the projection matrix. */
function spanOf(
	index: number,
	depth: number,
	range: number,
	near: number,
	camera: PerspectiveCamera | OrthographicCamera,
	factor: 0 | 5,
	count: number,
): [number, number] {
	const { elements } = camera.projectionMatrix;
	const isWide = "fov" in camera;
	const nearest = depth - range;
	if (isWide && nearest < near) {
		return [0, count - 1]; // the camera stands in its light
	}
	const project = (value: number) =>
		isWide ? (value * elements[factor]) / nearest : value * elements[factor] + elements[factor === 0 ? 12 : 13];
	const atCenter = isWide ? (value: number) => (value * elements[factor]) / (depth + range) : project;
	const low = Math.min(project(index - range), atCenter(index - range));
	const high = Math.max(project(index + range), atCenter(index + range));
	const toBlock = (value: number) => Math.min(count - 1, Math.max(0, Math.floor((value * 0.5 + 0.5) * count)));
	return [toBlock(low), toBlock(high)];
}
