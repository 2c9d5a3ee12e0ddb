// How much of the surroundings' light reaches a surface past the meshes that stand in it.

import { DepthTexture, FloatType, type NodeBuilder, type Texture } from "three/webgpu";
import { Rows } from "../parameters.ts";
import { tsl, type Value } from "../shaderWords.ts";
import { pictureNode } from "../textures/pictureNode.ts";

const { vec2, vec4, float, int, ivec2, dot, max, If, Loop } = tsl;

export const directionRows = new Rows(
	[
		/** Where the light comes from; size of a pixel in the world. */
		"way",
		/** From a place in the world to the picture seen from there, from 0 to 1. */
		"across",
		"down",
		/** How far away the place is from there, from 0 to 1. */
		"depth",
	],
	() => tsl.int(0),
);

const sheet = pictureNode(new DepthTexture(1, 1, FloatType));
const shown = { count: 0, side: 1, size: 1, opacity: 0 };

const number = (read: () => number, type: "int" | "float" = "float") => tsl.uniform(0, type).setGroup(tsl.renderGroup).onRenderUpdate(read);

const count = number(() => shown.count, "int");
/** Pictures that lie side by side on the sheet. */
const side = number(() => shown.side, "int");
const size = number(() => shown.size);
const opacity = number(() => shown.opacity);

export function showSurroundingsShadows(texture: Texture, settings: typeof shown): void {
	sheet.value = texture;
	Object.assign(shown, settings);
}

/** From 1 in the open down to what the shadows leave. */
export function surroundingsShare(builder: NodeBuilder): Value {
	const isFlipped = (builder as unknown as { isFlipY(): boolean }).isFlipY();
	const height = tsl.textureSize(sheet, int(0)).y;
	const normal = tsl.normalView.transformDirection(tsl.cameraWorldMatrix).toVar();
	const noise = tsl.dot(tsl.screenCoordinate.xy, vec2(0.06711056, 0.00583715)).fract().mul(52.9829189).fract().toVar();
	const total = float(0).toVar();
	const lit = float(0).toVar();
	Loop({ start: int(0), end: count, type: "int" }, ({ i }) => {
		const way = directionRows.row("way", i).toVar();
		const facing = dot(normal, way.xyz).toVar();
		If(facing.greaterThan(0), () => {
			total.addAssign(facing);
			// A little off the surface, so that it doesn't shade itself.
			const place = vec4(tsl.positionWorld.add(normal.mul(way.w.mul(2))), 1).toVar();
			const turn = noise.add(float(i).mul(0.618034)).mul(6.2832).toVar();
			// Half a pixel beside: neighbours that differ blur the steps.
			const beside = vec2(turn.cos(), turn.sin()).mul(0.7);
			const at = vec2(dot(directionRows.row("across", i), place), dot(directionRows.row("down", i), place))
				.mul(size)
				.add(beside)
				.toVar();
			const isInside = at.x.greaterThan(0).and(at.y.greaterThan(0), at.x.lessThan(size), at.y.lessThan(size));
			const line = i.div(side).toVar();
			const column = i.sub(line.mul(side));
			const row = int(at.y.clamp(0, size.sub(1)))
				.add(line.mul(int(size)))
				.toVar();
			const seen = sheet.load(
				ivec2(int(at.x.clamp(0, size.sub(1))).add(column.mul(int(size))), isFlipped ? int(height).sub(int(1)).sub(row) : row),
			).x;
			const isHidden = isInside.and(seen.lessThan(dot(directionRows.row("depth", i), place)));
			lit.addAssign(isHidden.select(0, facing));
		});
	});
	const share = total.greaterThan(0).select(lit.div(max(total, 1e-6)), 1);
	return tsl.mix(float(1), share, opacity);
}
