import { type Matrix4, Vector4 } from "three/webgpu";
import type { TAARenderingPipeline } from "../../../postProcesses/index.ts";
import { tsl, type Value } from "../../tsl.ts";
import { distanceAt } from "../depth.ts";
import type { EffectComposer } from "../effectComposer.ts";
import type { EffectPass } from "../effectPass.ts";
import { FullScreenPass, inputTexture, passUv } from "../fullScreenPass.ts";
import { cameraVelocity } from "./cameraVelocity.ts";

const { vec2, vec4 } = tsl;

const maxSamples = 64;

/** A low-discrepancy sequence from 0 to 1: any number of them in a row are spread evenly. */
function spread(index: number, base: number): number {
	let [result, share] = [0, 1];
	for (let rest = index; rest > 0; rest = Math.floor(rest / base)) {
		share /= base;
		result += share * (rest % base);
	}
	return result;
}

const countOf = ({ samples }: TAARenderingPipeline) => Math.min(Math.max(Math.round(samples), 1), maxSamples);

/** What lasts from frame to frame of a view. */
interface Gathered {
	pictures: number;
	/** The camera's world matrix in the last one. */
	camera: Matrix4;
	hasCameraMoved: boolean;
}

const around = [-1, 0, 1].flatMap((x) => [-1, 0, 1].map((y) => [x, y] as const)).filter(([x, y]) => x !== 0 || y !== 0);

/** Temporal antialiasing (TAA): jitters the camera by parts of a pixel, and blends each frame with those before. */
export class TaaPass implements EffectPass<TAARenderingPipeline> {
	readonly readsGBuffer = true;
	private readonly views = new WeakMap<EffectComposer, Gathered>();
	/** Share of the new frame; 1 each when history is reprojected, and when it is clamped. */
	private readonly values = new Vector4();
	private readonly pixel = new Vector4();
	private readonly velocityNormal = inputTexture();
	private readonly color = inputTexture();
	private readonly history = inputTexture();
	private readonly mix: FullScreenPass;

	constructor() {
		const [values, pixel] = [tsl.uniform(this.values, "vec4"), tsl.uniform(this.pixel, "vec4")];
		this.mix = new FullScreenPass("gatherPictures", () => this.blendHistory(values, pixel.xy));
	}

	prepare(effect: TAARenderingPipeline, composer: EffectComposer): void {
		const { drawnCamera } = composer.view;
		let gathered = this.views.get(composer);
		if (!gathered) {
			gathered = { pictures: 0, camera: drawnCamera.matrixWorld.clone(), hasCameraMoved: false };
			this.views.set(composer, gathered);
		}
		gathered.hasCameraMoved = !gathered.camera.equals(drawnCamera.matrixWorld);
		gathered.camera.copy(drawnCamera.matrixWorld);
		const count = countOf(effect);
		if (count === 1 || this.isPlain(effect, gathered)) {
			return;
		}
		const index = (gathered.pictures % count) + 1;
		const [x, y] = [((spread(index, 2) - 0.5) * 2) / composer.width, ((spread(index, 3) - 0.5) * 2) / composer.height];
		const { elements } = drawnCamera.projectionMatrix;
		for (let column = 0; column < 16; column += 4) {
			elements[column]! += x * elements[column + 3]!;
			elements[column + 1]! += y * elements[column + 3]!;
		}
	}

	private isPlain(effect: TAARenderingPipeline, { hasCameraMoved }: Gathered): boolean {
		return effect.disableOnCameraMove && hasCameraMoved;
	}

	countAccumulated(effect: TAARenderingPipeline): number {
		return countOf(effect);
	}

	draw(effect: TAARenderingPipeline, composer: EffectComposer): void {
		const gathered = this.views.get(composer)!; // made in `prepare`
		const names = ["gathered 0", "gathered 1"] as const;
		const former = composer.keep(names[gathered.pictures % 2]!);
		const next = composer.keep(names[++gathered.pictures % 2]!);
		const isFirst = former.isNew || this.isPlain(effect, gathered);
		// While nothing changes, all frames count alike, and each object is where it was.
		const isStill = composer.still > 0;
		// Outside of these, what was accumulated would never change again, or be lost for good.
		const factor = Math.min(1, Math.max(0.001, effect.factor));
		const part = isStill ? Math.max(factor, 1 / (composer.still + 1)) : factor;
		this.values.set(isFirst ? 1 : part, !isStill && effect.reprojectHistory ? 1 : 0, !isStill && effect.clampHistory ? 1 : 0, 0);
		this.pixel.set(1 / composer.width, 1 / composer.height, 0, 0);
		this.velocityNormal.value = composer.gbuffer.velocityNormal;
		this.color.value = composer.color;
		this.history.value = former.target.texture;
		composer.showColor(composer.render(this.mix, next.target));
	}

	private blendHistory({ x: part, y: isSearched, z: isClamped }: Value, pixel: Value): Value {
		const color = vec4(this.color).toVar();
		const from = vec2(passUv).toVar();
		tsl.If(isSearched.greaterThan(0.5), () => {
			// The outline of an object moves with the object, not with what is behind it.
			const nearest = vec2(passUv).toVar();
			const distance = distanceAt(passUv).toVar();
			for (const [x, y] of around) {
				const at = passUv.add(pixel.mul(vec2(x, y))).toVar();
				const there = distanceAt(at).toVar();
				nearest.assign(there.lessThan(distance).select(at, nearest));
				distance.assign(tsl.min(there, distance));
			}
			from.subAssign(cameraVelocity(nearest).add(this.velocityNormal.sample(nearest).xy));
		});
		const former = vec4(this.history.sample(from)).toVar();
		// NaN stays so in every blend, and would stay in all frames to come.
		former.assign(
			tsl
				.dot(former, vec4(1, 1, 1, 1))
				.greaterThanEqual(0)
				.select(former, color),
		);
		tsl.If(isClamped.greaterThan(0.5), () => {
			const [least, most] = [vec4(color).toVar(), vec4(color).toVar()];
			for (const [x, y] of around) {
				const neighbour = this.color.sample(passUv.add(pixel.mul(vec2(x, y)))).toVar();
				least.assign(tsl.min(least, neighbour));
				most.assign(tsl.max(most, neighbour));
			}
			former.assign(tsl.max(tsl.min(former, most), least));
		});
		const isOutside = from.x.lessThan(0).or(from.x.greaterThan(1), from.y.lessThan(0), from.y.greaterThan(1));
		return tsl.mix(former, color, isOutside.select(1, part));
	}

	dispose(): void {
		this.mix.dispose();
	}
}
