// How much of the environment's light reaches a surface past the meshes that stand in it.

import { DepthTexture, FloatType, type NodeBuilder, type Texture } from "three/webgpu";
import { detailsOf } from "../threeInternals/internals.ts";
import { textureInput } from "../threeInternals/textureInput.ts";
import { tsl, type Value } from "../tsl.ts";
import { Rows } from "../valueTable.ts";

const { vec2, vec4, float, int, ivec2, dot, max, If, Loop } = tsl;

export const directionRows = new Rows(
	[
		/** Direction of the light; by which share of the distance shadows get wider. */
		"direction",
		/** From a position in the world to the shadow map, from 0 to 1. */
		"mapX",
		"mapY",
		/** Depth of a position in the shadow map, from 0 to 1. */
		"depth",
	],
	() => tsl.int(0),
);

const emptyAtlas = new DepthTexture(1, 1, FloatType);
const atlas = textureInput(emptyAtlas);
const shown = { count: 0, side: 1, size: 1, opacity: 0 };

const number = (read: () => number, type: "int" | "float" = "float") => tsl.uniform(0, type).setGroup(tsl.renderGroup).onRenderUpdate(read);

const count = number(() => shown.count, "int");
/** Shadow maps side by side in the atlas. */
const side = number(() => shown.side, "int");
const size = number(() => shown.size);
const opacity = number(() => shown.opacity);

export function setIblShadows(texture: Texture | null, settings: typeof shown): void {
	atlas.value = texture ?? emptyAtlas;
	Object.assign(shown, settings);
}

/** From 1 in the open down to what the shadows leave. */
export function iblShadowFactor(builder: NodeBuilder): Value {
	const isFlipped = detailsOf(builder).isFlipY();
	const height = tsl.textureSize(atlas, int(0)).y;
	const normal = tsl.normalView.transformDirection(tsl.cameraWorldMatrix).toVar();
	const noise = tsl.dot(tsl.screenCoordinate.xy, vec2(0.06711056, 0.00583715)).fract().mul(52.9829189).fract().toVar();
	const total = float(0).toVar();
	const lit = float(0).toVar();
	Loop({ start: int(0), end: count, type: "int" }, ({ i }) => {
		const direction = directionRows.row("direction", i).toVar();
		const facing = dot(normal, direction.xyz).toVar();
		If(facing.greaterThan(0), () => {
			total.addAssign(facing);
			const mapX = directionRows.row("mapX", i).toVar();
			const depth = directionRows.row("depth", i).toVar();
			const pixel = float(1).div(size.mul(mapX.xyz.length())).toVar();
			// A little off the surface, so that it doesn't shadow itself.
			const position = vec4(tsl.positionWorld.add(normal.mul(pixel.mul(2))), 1).toVar();
			const at = vec2(dot(mapX, position), dot(directionRows.row("mapY", i), position))
				.mul(size)
				.toVar();
			const away = dot(depth, position).toVar();
			const corner = vec2(float(i.sub(i.div(side).mul(side))), float(i.div(side)))
				.mul(size)
				.toVar();
			/** By how many texels something is nearer to the light; 0 where nothing is. */
			const gapAt = (offset: Value) => {
				const point = at.add(offset).toVar();
				const isInside = point.x.greaterThan(0).and(point.y.greaterThan(0), point.x.lessThan(size), point.y.lessThan(size));
				const pixelAt = point.clamp(0, size.sub(1)).add(corner).toVar();
				const row = int(pixelAt.y).toVar();
				const seen = atlas.load(ivec2(int(pixelAt.x), isFlipped ? int(height).sub(int(1)).sub(row) : row)).x;
				return isInside.select(max(away.sub(seen), 0).div(depth.xyz.length().mul(pixel)), 0);
			};
			// Each direction stands for all those around it, so its shadow widens with the distance from what casts it. Pixels
			// take different ones of them; there are so many directions that the eye sees no grain.
			const angle = noise.add(float(i).mul(0.618034)).mul(6.2832).toVar();
			const beside = vec2(angle.cos(), angle.sin())
				.mul(noise.mul(7).add(float(i).mul(0.754878)).fract().sqrt())
				.mul(direction.w)
				.toVar();
			const blockerGap = max(gapAt(vec2(0, 0)), gapAt(beside.mul(away.div(depth.xyz.length().mul(pixel))))).toVar();
			lit.addAssign(gapAt(beside.mul(blockerGap)).greaterThan(0).select(0, facing));
		});
	});
	const share = total.greaterThan(0).select(lit.div(max(total, 1e-6)), 1);
	return tsl.mix(float(1), share, opacity);
}
