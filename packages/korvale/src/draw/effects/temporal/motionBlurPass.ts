import { Vector4 } from "three/webgpu";
import type { MotionBlurPostProcess } from "../../../postProcesses/index.ts";
import { tsl, type Value } from "../../tsl.ts";
import { distanceAt } from "../depth.ts";
import { ditherNoise } from "../ditherNoise.ts";
import type { EffectComposer } from "../effectComposer.ts";
import type { EffectPass } from "../effectPass.ts";
import { FullScreenPass, inputTexture, passUv } from "../fullScreenPass.ts";
import { cameraVelocity } from "./cameraVelocity.ts";

const { vec2, vec4, float, int } = tsl;

/** Width and height of a tile in pixels; see `EffectComposer.pixelSize`. Nothing smears farther than over the next one. */
const tile = 32;
const maxSamples = 128;

/**
 * Smears objects along their velocity, also beyond their outlines: whatever moves in or beside a tile may come over a pixel
 * of it, as far as it isn't hidden there.
 */
export class MotionBlurPass implements EffectPass<MotionBlurPostProcess> {
	readonly readsGBuffer = true;
	readonly usesVelocity = true;
	/** Width and height in these pixels, strength, 1 when the velocity of objects counts. */
	private readonly values = new Vector4();
	private readonly samples = tsl.uniform(0, "int");
	private readonly velocityNormal = inputTexture();
	private readonly color = inputTexture();
	private readonly moved = inputTexture();
	private readonly tiles = inputTexture();
	private readonly find: FullScreenPass;
	private readonly blur: FullScreenPass;
	private readonly spread: FullScreenPass;
	private readonly smear: FullScreenPass;

	constructor() {
		const values = tsl.uniform(this.values, "vec4");
		const size = values.xy;
		this.find = new FullScreenPass("velocity", () => this.findVelocity(values));
		this.blur = new FullScreenPass("velocityOfTiles", () =>
			longestVelocity(this.moved, tile / 2, passUv.sub(vec2(tile / 2, tile / 2).div(size)), vec2(2, 2).div(size)),
		);
		this.spread = new FullScreenPass("velocityAround", () => {
			const step = vec2(tile, tile).div(size);
			return longestVelocity(this.tiles, 3, passUv.sub(step), step);
		});
		this.smear = new FullScreenPass("smear", () => this.smearColor(size));
	}

	draw(effect: MotionBlurPostProcess, composer: EffectComposer): void {
		const samples = Math.min(Math.round(effect.motionBlurSamples), maxSamples);
		if (samples < 1 || effect.motionStrength === 0) {
			return;
		}
		const { width, height, pixelSize, view } = composer;
		const tileScale = 1 / (tile * pixelSize);
		const strength = effect.motionStrength * view.scene.shutter;
		this.values.set(width / pixelSize, height / pixelSize, strength, effect.isObjectBased ? 1 : 0);
		this.samples.value = samples;
		this.velocityNormal.value = composer.gbuffer.velocityNormal;
		this.color.value = composer.color;
		const moved = composer.render(this.find, composer.lend());
		this.moved.value = moved.texture;
		const tiles = composer.render(this.blur, composer.lend(tileScale));
		this.tiles.value = tiles.texture;
		const around = composer.render(this.spread, composer.lend(tileScale));
		this.tiles.value = around.texture;
		composer.apply(this.smear);
		for (const target of [moved, tiles, around]) {
			composer.giveBack(target);
		}
	}

	/** Velocity in pixels, and depth. */
	private findVelocity({ xy: size, z: strength, w: isObjectBased }: Value): Value {
		const velocity = cameraVelocity(passUv).add(this.velocityNormal.xy.mul(isObjectBased)).mul(size).mul(strength).toVar();
		const length = velocity.length().toVar();
		const bounded = velocity.mul(tsl.min(length, tile).div(tsl.max(length, 1e-4)));
		return vec4(bounded, distanceAt(passUv), 0);
	}

	private smearColor(size: Value): Value {
		const color = vec4(this.color).toVar();
		const velocity = this.tiles.sample(passUv).xy.toVar();
		tsl.If(velocity.length().greaterThan(0.5), () => {
			const here = this.moved.sample(passUv).xyz.toVar();
			const ownLength = here.xy.length().toVar();
			const weights = tsl.max(ownLength, 1).reciprocal().toVar();
			const sum = color.mul(weights).toVar();
			const shift = ditherNoise().sub(0.5).toVar();
			tsl.Loop({ start: int(0), end: this.samples, type: "int" }, ({ i }) => {
				const share = float(i).add(0.5, shift).div(float(this.samples)).sub(0.5).toVar();
				const at = passUv.add(velocity.mul(share).div(size)).toVar();
				const there = this.moved.sample(at).xyz.toVar();
				const apart = velocity.length().mul(share.abs()).toVar();
				const length = there.xy.length().toVar();
				const isFront = nearer(there.z, here.z);
				const isBehind = nearer(here.z, there.z);
				// It comes over this pixel, or this pixel has moved off it, or both move together.
				const weight = isFront
					.mul(reaches(length, apart))
					.add(isBehind.mul(reaches(ownLength, apart)), reaches(length, apart).mul(reaches(ownLength, apart)))
					.div(tsl.max(tsl.max(length, ownLength), 1))
					.toVar();
				sum.addAssign(this.color.sample(at).mul(weight));
				weights.addAssign(weight);
			});
			color.assign(sum.div(weights));
		});
		return color;
	}

	dispose(): void {
		for (const pass of [this.find, this.blur, this.spread, this.smear]) {
			pass.dispose();
		}
	}
}

/** 1 when the first is clearly nearer, 0 when it is clearly farther. */
const nearer = (first: Value, second: Value): Value => second.sub(first).div(tsl.min(first, second).mul(0.02)).add(0.5).clamp(0, 1);

/** Whether a smear of this length, half of it on each side, comes so far. */
const reaches = (length: Value, apart: Value): Value => length.mul(0.5).add(0.5).sub(apart).clamp(0, 1);

/** The longest velocity in a tile. */
function longestVelocity(moved: Value, count: number, from: Value, step: Value): Value {
	const result = vec4(0, 0, 0, 0).toVar();
	const range = { start: int(0), end: int(count), type: "int" } as const;
	tsl.Loop(range, range, ({ i, j }) => {
		const found = moved.sample(from.add(step.mul(vec2(float(i), float(j))))).toVar();
		tsl.If(tsl.dot(found.xy, found.xy).greaterThan(tsl.dot(result.xy, result.xy)), () => {
			result.assign(found);
		});
	});
	return result;
}
