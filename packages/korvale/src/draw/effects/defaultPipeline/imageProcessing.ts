/*
 * Develops the composer's colour into the final picture in one full-screen pass, and owns the
 * glow, the lens and the converted lookup tables for it. `draw` sets up glow and lens, copies the
 * settings into vectors that the shader reads as uniforms, runs the pass and then returns the
 * glow's targets. The shader from `develop` works on linear light up to the tone mapping and on
 * sRGB values after it. Curves and tables are kept between draws and read again only when they
 * change.
 */
import { Color, type Data3DTexture, Matrix4, Vector4 } from "three/webgpu";
import { type ColorCurves, type DefaultRenderingPipeline, ImageProcessing } from "../../../postProcesses/index.ts";
import type { BaseTexture } from "../../../textures/index.ts";
import type { InternalTexture } from "../../../textures/internalTexture.ts";
import { SeenValues } from "../../seenValues.ts";
import { linearToSrgb } from "../../surface/finishColor.ts";
import { ditherNoise, mapTones, withContrast } from "../../surface/imageProcessing.ts";
import { brightness } from "../../surface/surfaceColor.ts";
import { colorToLinear } from "../../surface/surfaceReader.ts";
import { tsl, type Value } from "../../tsl.ts";
import type { EffectComposer } from "../effectComposer.ts";
import { FullScreenPass, inputTexture, passUv } from "../fullScreenPass.ts";
import { linearIfDrawn } from "../srgbToLinear.ts";
import { ChromaticAberration } from "./chromaticAberration.ts";
import { Glow } from "./glow.ts";
import { makeGradingTable, noTable } from "./gradingTable.ts";
import { applyResult, type Result } from "./result.ts";

const { vec3, vec4, mix, max, dot } = tsl;

const unprocessed = new ImageProcessing();

/**
 * The order must match the weights in `applyCurves`: `readCurves` fills one matrix column and one
 * exposure for each band in turn.
 */
const bands = ["global", "shadows", "midtones", "highlights"] as const;

/** Chromatic aberration, bloom, exposure, tone mapping, contrast, lookup table, curves, vignette and dithering, in one pass. */
export class ImageProcessingStage {
	private readonly input = inputTexture();
	private readonly isDrawn = tsl.uniform(0, "float");
	private readonly glow = new Glow();
	private readonly lens = new ChromaticAberration();
	/** Exposure, contrast, tone mapping, strength of dithering. */
	private readonly tones = new Vector4();
	/** Weight of the vignette; strength of the lookup table; 1 when the result is to be sRGB. */
	private readonly weights = new Vector4();
	private readonly vignetteColor = new Vector4();
	/** 1 with curves, 1 with a lookup table, 1 when its slices go by green, its size. */
	private readonly switches = new Vector4();
	/** A column for each band: its tint and its change of saturation. */
	private readonly tints = new Matrix4();
	/** How much brighter each band gets. */
	private readonly exposures = new Vector4();
	/** The curves that were read last, and their values. */
	private readFrom: ColorCurves | null = null;
	private readonly seen = new SeenValues();
	private readonly table = tsl.texture3D(noTable, vec3(0));
	/** One for each texture that some camera uses. */
	private readonly tables = new Map<InternalTexture, { version: number; table: Data3DTexture | null }>();
	private readonly pass = new FullScreenPass("imageProcessing", () => this.develop());

	private develop(): Value {
		const tones = tsl.uniform(this.tones, "vec4");
		const switches = tsl.uniform(this.switches, "vec4");
		// Glows are added at each place the lens asks for, so it works on the light together with
		// its glow.
		const source = this.lens.sample((at) => this.glow.addGlows(linearIfDrawn(this.input.sample(at), this.isDrawn), at));
		const color = source.rgb.mul(tones.x).toVar();

		const weights = tsl.uniform(this.weights, "vec4");
		const fromCenter = passUv.mul(2).sub(1).toVar();
		const distance = dot(fromCenter, fromCenter).toVar();
		// `distance` is already squared, so this falls with the fourth power. With a weight of 1
		// the centre gives 1, the middle of a side exp(-0.35) = 0.70 and a corner exp(-1.4) =
		// 0.25. A weight of 0 gives 1 everywhere, which turns the vignette off.
		const shown = tsl.exp(distance.mul(distance).mul(weights.x).mul(-0.35));
		const edge = tsl.uniform(this.vignetteColor, "vec4");
		color.assign(mix(color, edge.rgb, shown.oneMinus().mul(edge.a).clamp(0, 1)));

		mapTones(color, tones.z);
		const srgb = linearToSrgb(color).toVar();
		tsl.If(tones.y.notEqual(1), () => {
			srgb.assign(withContrast(srgb.clamp(0, 1), tones.y));
		});
		tsl.If(switches.x.greaterThan(0.5), () => {
			srgb.assign(this.applyCurves(srgb));
		});
		tsl.If(switches.y.greaterThan(0.5), () => {
			const size = switches.w;
			// Only the lookup is bounded. The mix below starts from the unbounded `srgb`, so at a
			// strength below 1 part of what exceeds 1 remains.
			const bounded = srgb.clamp(0, 1).toVar();
			const order = switches.z.greaterThan(0.5).select(vec3(bounded.r, bounded.b, bounded.g), bounded);
			// From the middle of the first texel to that of the last one.
			const graded = this.table.sample(order.mul(size.sub(1)).add(0.5).div(size)).rgb;
			srgb.assign(mix(srgb, graded, weights.y));
		});
		srgb.addAssign(ditherNoise().mul(tones.w));
		// Dithering may push dark values below 0, which the conversion to linear must not get.
		const bounded = srgb.max(0).toVar();
		return vec4(weights.z.greaterThan(0.5).select(bounded, tsl.sRGBTransferEOTF(bounded)), source.a);
	}

	private applyCurves(srgb: Value): Value {
		const tints = tsl.uniform(this.tints, "mat4");
		const exposures = tsl.uniform(this.exposures, "vec4");
		const light = dot(srgb, brightness).toVar();
		const dark = tsl.smoothstep(0.3, 0.45, light).oneMinus().toVar();
		const bright = tsl.smoothstep(0.55, 0.7, light).toVar();
		// Shadows end at 0.45 and highlights begin at 0.55, so the two never overlap and the
		// midtones never get a negative weight. Light of 0.5 gives 1, 0, 1, 0: the global band
		// counts in full everywhere, and the other three share a sum of 1.
		const weights = vec4(1, dark, dark.add(bright).oneMinus(), bright).toVar();
		const { x: red, y: green, z: blue, w: saturation } = tints.mul(weights).toVar();
		const exposed = srgb.mul(dot(weights, exposures).exp2()).toVar();
		const grey = dot(exposed, brightness);
		// A saturation of -1 leaves only grey. The limit at 0 keeps lower sums from turning
		// colours into their opposites.
		const colored = max(mix(vec3(grey), exposed, max(saturation.add(1), 0)), 0);
		return colored.mul(max(vec3(red, green, blue).add(1), 0));
	}

	draw(pipeline: DefaultRenderingPipeline, composer: EffectComposer, result: Result): void {
		const processing = pipeline.imageProcessing ?? unprocessed;
		this.glow.draw(pipeline, composer);
		this.lens.show(pipeline, composer);
		const { exposure, contrast, toneMappingEnabled, toneMappingType, ditheringEnabled, ditheringIntensity } = processing;
		this.tones.set(exposure, contrast, toneMappingEnabled ? toneMappingType : -1, ditheringEnabled ? ditheringIntensity : 0);
		const { colorGradingTexture } = processing;
		const vignette = processing.vignetteEnabled ? processing.vignetteWeight : 0;
		this.weights.set(vignette, colorGradingTexture?.level ?? 0, result === "linear" ? 0 : 1, 0);
		const { r, g, b, a } = processing.vignetteColor;
		this.vignetteColor.set(colorToLinear(r), colorToLinear(g), colorToLinear(b), a);
		const table = processing.colorGradingEnabled ? this.readTable(colorGradingTexture) : null;
		this.table.value = table ?? noTable;
		const curves = processing.colorCurvesEnabled ? processing.colorCurves : null;
		// While the curves are off, their last values stay, so switching the same unchanged curves
		// on again costs no reading.
		if (curves && !(curves === this.readFrom && this.seen.areSame())) {
			this.readFrom = curves;
			this.readCurves(curves);
			this.seen.forget();
			this.seen.seeWhole(curves);
		}
		this.switches.set(curves ? 1 : 0, table ? 1 : 0, processing.colorGradingWithGreenDepth ? 1 : 0, table?.image.width ?? 2);
		this.input.value = composer.color;
		this.isDrawn.value = composer.isDrawn ? 1 : 0;
		applyResult(composer, this.pass, result);
		// The pass samples the glow's targets, so they can go back only after it has run.
		this.glow.giveBack(composer);
	}

	private readCurves(curves: ColorCurves): void {
		const columns: number[] = [];
		const exposures: number[] = [];
		const tint = new Color();
		for (const band of bands) {
			// The remainder keeps the sign in JavaScript, hence the second one: a hue of -30
			// becomes 330.
			tint.setHSL((((curves[`${band}Hue`] % 360) + 360) % 360) / 360, 1, 0.5);
			const density = curves[`${band}Density`] / 100;
			const grey = tint.r * 0.2126 + tint.g * 0.7152 + tint.b * 0.0722;
			// Without its grey part a tint shifts the hue but keeps the brightness of a grey. Red
			// at a density of 100 gives 0.7874, -0.2126, -0.2126, whose sum weighted by brightness
			// is 0.
			columns.push((tint.r - grey) * density, (tint.g - grey) * density, (tint.b - grey) * density, curves[`${band}Saturation`] / 100);
			// A setting of 50 becomes 1, a power of two in `applyCurves`: the band gets twice as
			// bright.
			exposures.push(curves[`${band}Exposure`] / 50);
		}
		this.tints.fromArray(columns);
		this.exposures.fromArray(exposures);
	}

	private readTable(texture: BaseTexture | null): Data3DTexture | null {
		const internalTexture = texture?.internalTexture;
		if (!internalTexture?.data) {
			return null;
		}
		// Drops the tables of textures that nobody references or that have changed. This must come
		// before the lookup below, which would otherwise find an outdated table.
		for (const [other, { version, table }] of this.tables) {
			if (other.references <= 0 || other.version !== version) {
				table?.dispose();
				this.tables.delete(other);
			}
		}
		// A null table is stored too, so a texture without readable pixels isn't tried again until
		// its version changes.
		const entry = this.tables.get(internalTexture) ?? { version: internalTexture.version, table: makeGradingTable(internalTexture) };
		this.tables.set(internalTexture, entry);
		return entry.table;
	}

	/**
	 * `noTable` is shared by the whole module, so it isn't disposed here.
	 */
	dispose(): void {
		this.pass.dispose();
		this.glow.dispose();
		for (const { table } of this.tables.values()) {
			table?.dispose();
		}
		this.tables.clear();
	}
}
