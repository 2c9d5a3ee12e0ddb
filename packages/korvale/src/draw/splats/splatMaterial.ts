import { DataTexture, DoubleSide, FloatType, RGBAFormat, Vector2 } from "three/webgpu";
import { Constants } from "../../misc/constants.ts";
import type { DepthOrder } from "../depthOrder.ts";
import { PlainMaterial } from "../gbuffer/gbuffer.ts";
import { setBlending } from "../surface/blending.ts";
import { applyFogToSrgb, toLogarithmicDepth } from "../surface/finishColor.ts";
import { textureInput } from "../threeInternals/textureInput.ts";
import { asNode, tsl, type Value } from "../tsl.ts";
import { readHarmonics } from "./splatHarmonics.ts";

/** Texels of each splat: position and part; covariance; the rest of it; colour. */
export const texelsPerSplat = 4;
export const splatsInLine = 512;
/**
 * Splats drawn as one instance. An instance for each would cost far more than the few pixels that it covers. Within the
 * group quads share their vertices' positions, since a splat's shape is computed anew at each.
 */
export const splatsPerGroup = 1024;
/** The rows of a part's matrix, with its opacity behind them. */
export const texelsPerPart = 4;

export const makeTable = (numbers: Float32Array, width: number): DataTexture => {
	const texture = new DataTexture(numbers, width, numbers.length / width / 4, RGBAFormat, FloatType);
	texture.needsUpdate = true;
	return texture;
};

export interface SplatLook {
	hasFog: boolean;
	hasLogarithmicDepth: boolean;
	/** Colours change with the view direction. */
	hasHarmonics: boolean;
}

/** Draws each splat as an ellipse on the screen: its covariance, projected by the camera. */
export class SplatMaterial {
	readonly material = new PlainMaterial();
	/** Writes how far away splats are where they cover enough, and leaves the colours. */
	readonly depthMaterial = new PlainMaterial();
	readonly splats = textureInput(makeTable(new Float32Array(splatsInLine * texelsPerSplat * 4), splatsInLine * texelsPerSplat));
	readonly parts = textureInput(makeTable(new Float32Array(texelsPerPart * 4), texelsPerPart));
	readonly harmonics = textureInput(makeTable(new Float32Array(4), 1));
	/** Of the frame, in pixels. */
	readonly size = new Vector2(1, 1);

	/** `order` has a line for each group. */
	constructor(
		readonly look: SplatLook,
		order: DepthOrder,
	) {
		const { vec2, vec3, vec4, ivec2, int, max, min, dot, exp } = tsl;
		const verticesPerSplat = 4;
		const ordered = order.read(int(tsl.vertexIndex).div(int(verticesPerSplat)), int(tsl.instanceIndex)).toVar();
		const number = max(ordered, 0).add(0.5).toVar();
		const line = number.div(splatsInLine).floor().toVar();
		const first = number.floor().sub(line.mul(splatsInLine)).mul(texelsPerSplat).toVar();
		const [position, spread, rest, color] = [0, 1, 2, 3].map((row) =>
			this.splats.load(ivec2(int(first.add(row + 0.25)), int(line))).toVar(),
		) as [Value, Value, Value, Value];
		const part = int(position.w.add(0.5));
		const [rowX, rowY, rowZ, own] = [0, 1, 2, 3].map((row) => this.parts.load(ivec2(int(row), part)).toVar()) as [
			Value,
			Value,
			Value,
			Value,
		];
		const at = vec4(position.xyz, 1);
		const center = tsl.cameraViewMatrix.mul(vec4(dot(rowX, at), dot(rowY, at), dot(rowZ, at).negate(), 1)).toVar();

		// The axes of view space in the splat's own space.
		const view = [0, 1, 2].map((column) => tsl.cameraViewMatrix.element(tsl.int(column)));
		const axis = (name: "x" | "y" | "z") =>
			rowX.xyz.mul(view[0]![name]).add(rowY.xyz.mul(view[1]![name]), rowZ.xyz.negate().mul(view[2]![name])).toVar();
		const [stepX, stepY, stepZ] = [axis("x"), axis("y"), axis("z")];
		const projection = tsl.cameraProjectionMatrix;
		const clip = projection.mul(vec4(center.xyz, 1)).toVar();
		const isNearer = projection.element(int(2)).w.negate();
		const pixels = tsl.uniform(this.size, "vec2");
		const scale = vec2(projection.element(int(0)).x, projection.element(int(1)).y)
			.mul(pixels)
			.mul(0.5)
			.div(clip.w)
			.toVar();
		const slant = center.xy.div(clip.w).mul(isNearer).toVar();
		const right = stepX.add(stepZ.mul(slant.x)).mul(scale.x).toVar();
		const up = stepY.add(stepZ.mul(slant.y)).mul(scale.y).toVar();
		const widen = (direction: Value) =>
			vec3(
				dot(vec3(spread.x, spread.y, spread.z), direction),
				dot(vec3(spread.y, spread.w, rest.x), direction),
				dot(vec3(spread.z, rest.x, rest.y), direction),
			);
		const across = widen(up).toVar();
		// No splat is smaller than a pixel, or it would flicker.
		const a = dot(widen(right), right).add(0.3).toVar();
		const b = dot(across, right).toVar();
		const d = dot(across, up).add(0.3).toVar();

		const middle = a.add(d).mul(0.5).toVar();
		const reach = max(a.sub(d).mul(0.5).pow2().add(b.mul(b)), 0)
			.sqrt()
			.toVar();
		const isUpright = b.abs().lessThan(1e-4);
		const straight = a.greaterThanEqual(d).select(vec2(1, 0), vec2(0, 1));
		const long = isUpright.select(straight, vec2(b, middle.add(reach).sub(a)).add(vec2(1e-9, 0)).normalize()).toVar();
		const lengthOf = (variance: Value) => min(max(variance, 0.1).mul(2).sqrt(), 2048);
		const corner = tsl.positionGeometry.xy.mul(4);
		const offset = long
			.mul(corner.x)
			.mul(lengthOf(middle.add(reach)))
			.add(
				vec2(long.y, long.x.negate())
					.mul(corner.y)
					.mul(lengthOf(middle.sub(reach))),
			);
		const corners = vec4(clip.xy.add(offset.mul(2).div(pixels).mul(clip.w)), clip.z, clip.w);
		const outside = vec4(2, 2, 2, 1);

		const from = vec2(corner).toVarying("splatCorner");
		const toSplat = stepX.mul(center.x).add(stepY.mul(center.y), stepZ.mul(center.z));
		const seen = look.hasHarmonics ? color.rgb.add(readHarmonics(this.harmonics, number, toSplat)).max(0) : color.rgb;
		const tint = vec3(seen).toVarying("splatTint");
		const opacity = color.a.mul(own.x).toVarying("splatOpacity");
		const depth = center.z.toVarying("splatDepth");
		const shown = look.hasFog ? applyFogToSrgb(tint, depth.abs(), Constants.ALPHA_COMBINE) : tint;
		const coverPixel = (least: number) => {
			const distance = dot(from, from).toVar();
			const alpha = exp(distance.negate()).mul(opacity).toVar();
			distance.greaterThan(4).or(alpha.lessThan(least)).discard();
			return alpha;
		};
		this.material.fragmentNode = asNode(tsl.Fn(() => vec4(shown, coverPixel(0.004)))());
		const leaveColor = tsl.Fn(() => {
			// Several overlap nearly everywhere: what each covers a little, they hide together.
			coverPixel(0.2);
			return vec4(0, 0, 0, 0);
		});
		this.depthMaterial.fragmentNode = asNode(leaveColor());
		for (const material of [this.material, this.depthMaterial]) {
			material.vertexNode = asNode(ordered.lessThan(0).select(outside, corners));
			if (look.hasLogarithmicDepth) {
				material.depthNode = asNode(toLogarithmicDepth(depth));
			}
			setBlending(material, true, Constants.ALPHA_COMBINE);
			material.side = DoubleSide;
		}
		this.material.depthWrite = false;
	}

	dispose(): void {
		this.material.dispose();
		this.depthMaterial.dispose();
	}
}
