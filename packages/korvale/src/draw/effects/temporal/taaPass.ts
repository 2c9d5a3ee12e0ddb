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
function haltonAt(index: number, base: number): number {
	let [result, share] = [0, 1];
	for (let rest = index; rest > 0; rest = Math.floor(rest / base)) {
		share /= base;
		result += share * (rest % base);
	}
	return result;
}

const countOf = ({ samples }: TAARenderingPipeline) => Math.min(Math.max(Math.round(samples), 1), maxSamples);

/** What lasts from frame to frame of a view. */
interface History {
	frameCount: number;
	/** The camera's world matrix in the last one. */
	camera: Matrix4;
	hasCameraMoved: boolean;
}

const around = [-1, 0, 1].flatMap((x) => [-1, 0, 1].map((y) => [x, y] as const)).filter(([x, y]) => x !== 0 || y !== 0);

/** Temporal antialiasing (TAA): jitters the camera by parts of a pixel, and blends each frame with those before. */
export class TaaPass implements EffectPass<TAARenderingPipeline> {
	readonly readsGBuffer = true;
	private readonly views = new WeakMap<EffectComposer, History>();
	/** Share of the new frame; 1 each when history is reprojected, and when it is clamped. */
	private readonly values = new Vector4();
	private readonly pixel = new Vector4();
	private readonly velocityNormal = inputTexture();
	private readonly color = inputTexture();
	private readonly history = inputTexture();
	private readonly mix: FullScreenPass;

	constructor() {
		const [values, pixel] = [tsl.uniform(this.values, "vec4"), tsl.uniform(this.pixel, "vec4")];
		this.mix = new FullScreenPass("blendHistory", () => this.blendHistory(values, pixel.xy));
	}

	prepare(effect: TAARenderingPipeline, composer: EffectComposer): void {
		const { drawnCamera } = composer.view;
		let history = this.views.get(composer);
		if (!history) {
			history = { frameCount: 0, camera: drawnCamera.matrixWorld.clone(), hasCameraMoved: false };
			this.views.set(composer, history);
		}
		history.hasCameraMoved = !history.camera.equals(drawnCamera.matrixWorld);
		history.camera.copy(drawnCamera.matrixWorld);
		const count = countOf(effect);
		if (count === 1 || this.isPlain(effect, history)) {
			return;
		}
		const index = (history.frameCount % count) + 1;
		const [x, y] = [((haltonAt(index, 2) - 0.5) * 2) / composer.width, ((haltonAt(index, 3) - 0.5) * 2) / composer.height];
		const { elements } = drawnCamera.projectionMatrix;
		for (let column = 0; column < 16; column += 4) {
			elements[column]! += x * elements[column + 3]!;
			elements[column + 1]! += y * elements[column + 3]!;
		}
	}

	private isPlain(effect: TAARenderingPipeline, { hasCameraMoved }: History): boolean {
		return effect.disableOnCameraMove && hasCameraMoved;
	}

	countAccumulated(effect: TAARenderingPipeline): number {
		return countOf(effect);
	}

	draw(effect: TAARenderingPipeline, composer: EffectComposer): void {
		const history = this.views.get(composer)!; // made in `prepare`
		const names = ["history 0", "history 1"] as const;
		const previous = composer.keep(names[history.frameCount % 2]!);
		const next = composer.keep(names[++history.frameCount % 2]!);
		const isFirst = previous.isNew || this.isPlain(effect, history);
		// While nothing changes, all frames count alike, and each object is where it was.
		const isStill = composer.still > 0;
		// Outside of these, what was accumulated would never change again, or be lost for good.
		const factor = Math.min(1, Math.max(0.001, effect.factor));
		const part = isStill ? Math.max(factor, 1 / (composer.still + 1)) : factor;
		this.values.set(isFirst ? 1 : part, !isStill && effect.reprojectHistory ? 1 : 0, !isStill && effect.clampHistory ? 1 : 0, 0);
		this.pixel.set(1 / composer.width, 1 / composer.height, 0, 0);
		this.velocityNormal.value = composer.gbuffer.velocityNormal;
		this.color.value = composer.color;
		this.history.value = previous.target.texture;
		composer.showColor(composer.render(this.mix, next.target));
	}

	private blendHistory({ x: part, y: isReprojected, z: isClamped }: Value, pixel: Value): Value {
		const color = vec4(this.color).toVar();
		const from = vec2(passUv).toVar();
		tsl.If(isReprojected.greaterThan(0.5), () => {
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
		const previous = vec4(this.history.sample(from)).toVar();
		// NaN stays so in every blend, and would stay in all frames to come.
		previous.assign(
			tsl
				.dot(previous, vec4(1, 1, 1, 1))
				.greaterThanEqual(0)
				.select(previous, color),
		);
		tsl.If(isClamped.greaterThan(0.5), () => {
			const [lowest, highest] = [vec4(color).toVar(), vec4(color).toVar()];
			for (const [x, y] of around) {
				const neighbour = this.color.sample(passUv.add(pixel.mul(vec2(x, y)))).toVar();
				lowest.assign(tsl.min(lowest, neighbour));
				highest.assign(tsl.max(highest, neighbour));
			}
			previous.assign(tsl.max(tsl.min(previous, highest), lowest));
		});
		const isOutside = from.x.lessThan(0).or(from.x.greaterThan(1), from.y.lessThan(0), from.y.greaterThan(1));
		return tsl.mix(previous, color, isOutside.select(1, part));
	}

	dispose(): void {
		this.mix.dispose();
	}
}
