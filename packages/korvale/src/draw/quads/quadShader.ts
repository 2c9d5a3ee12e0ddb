import { DoubleSide, type NodeMaterial, type Texture } from "three/webgpu";
import { PlainMaterial } from "../gbuffer/gbuffer.ts";
import { isPremultiplied, setBlending } from "../surface/blending.ts";
import { applyFogToSrgb, toLogarithmicDepth } from "../surface/finishColor.ts";
import { textureInput } from "../threeInternals/textureInput.ts";
import { asNode, tsl, type Value } from "../tsl.ts";

/**
 * What quads face. "camera": the viewer. "upright": the viewer, but standing on the ground. "along": the viewer, stretched
 * along their velocity. "across": their velocity.
 */
export type Facing = "camera" | "upright" | "along" | "across";

/** Stretched quads are longer by the distance that they move in this time, in seconds. */
const stretching = 0.05;

export interface QuadLook {
	/** Null: plain quads. */
	texture: Texture | null;
	alphaMode: number;
	writesDepth: boolean;
	hasFog: boolean;
	facing?: Facing;
	/** The lower its alpha, the whiter a colour is: for colours that are multiplied. */
	fadesToWhite?: boolean;
	/** Depth is logarithmic, as that of the scene's surfaces. */
	hasLogarithmicDepth?: boolean;
	/** The texture is a sheet, of which nothing but the quad's part may show. Its pixels are smoothed, or shown as they are. */
	cells?: "smooth" | "sharp";
}

export const isSameLook = (a: QuadLook, b: QuadLook) =>
	(a.texture === null) === (b.texture === null) &&
	a.alphaMode === b.alphaMode &&
	a.writesDepth === b.writesDepth &&
	a.hasFog === b.hasFog &&
	a.facing === b.facing &&
	a.fadesToWhite === b.fadesToWhite &&
	a.hasLogarithmicDepth === b.hasLogarithmicDepth &&
	a.cells === b.cells;

/** What the shader knows of one quad. */
export interface Quad {
	/** From -0.5 to 0.5 in both directions. */
	corner: Value;
	/** In the scene's world; `w` is the rotation. */
	position: Value;
	/** Width and height. */
	size: Value;
	/** Of its middle from `position`, before it is rotated. */
	offset?: Value;
	/** In the scene's world, for quads that face it. */
	velocity?: Value;
	/** Of the texture: left, top, width, height. */
	part: Value;
	color: Value;
}

/** `texture.value` can be exchanged for another one. */
export function makeQuadMaterial(look: QuadLook, quad: Quad): { material: NodeMaterial; texture: Value | null } {
	const { vec2, vec3, vec4 } = tsl;
	const { corner, position, part, color } = quad;
	const velocity = quad.velocity && tsl.vec3(quad.velocity).toVar();
	const size = look.facing === "along" && velocity ? quad.size.add(vec2(0, velocity.length().mul(stretching))) : quad.size;
	const material = new PlainMaterial();

	const center = tsl.cameraViewMatrix.mul(vec4(position.x, position.y, position.z.negate(), 1)).toVar();
	const [sine, cosine] = [position.w.sin(), position.w.cos()];
	const flat = vec2(corner.x.mul(size.x), corner.y.mul(size.y))
		.add(quad.offset ?? vec2(0))
		.toVar();
	const rotated = vec2(flat.x.mul(cosine).sub(flat.y.mul(sine)), flat.x.mul(sine).add(flat.y.mul(cosine))).toVar();
	const [right, up] = getAxes(look.facing ?? "camera", velocity);
	const at = center.xyz.add(right.mul(rotated.x)).add(up.mul(rotated.y)).toVarying("quadAt");
	material.vertexNode = asNode(tsl.cameraProjectionMatrix.mul(vec4(at, 1)));

	const uv = vec2(part.x.add(part.z.mul(corner.x.add(0.5))), part.y.add(part.w.mul(corner.y.add(0.5).oneMinus()))).toVarying("quadUV");
	const texture = look.texture && textureInput(look.texture);
	const tint = vec4(color).toVarying("quadTint");
	const texel = texture && (look.cells ? sampleCell(texture, uv, part, look) : texture.sample(uv));
	const sampled = (texel ? texel.mul(tint) : tint).toVar();
	const fogged = look.hasFog ? applyFogToSrgb(sampled.rgb, at.z.abs(), look.alphaMode) : sampled.rgb;
	// Unblended, the alpha would reach the canvas, and the page behind would show through.
	const alpha = look.alphaMode === 0 ? tsl.float(1) : sampled.a;
	const shown = vec4(look.fadesToWhite ? tsl.mix(vec3(1), fogged, sampled.a) : fogged, alpha);
	material.fragmentNode = asNode(
		tsl.Fn(() => {
			// Parts that show nothing must not hide what lies behind.
			sampled.a.lessThan(0.004).discard();
			return shown;
		})(),
	);
	if (look.hasLogarithmicDepth) {
		material.depthNode = asNode(toLogarithmicDepth(at.z));
	}
	setBlending(material, look.alphaMode !== 0, look.alphaMode);
	material.depthWrite = look.writesDepth;
	material.side = DoubleSide;
	return { material, texture };
}

/**
 * Reads nothing beyond the edges of the cell. See-through pixels are mostly stored as black, which would darken the edges of what
 * is drawn: each of the four nearest pixels counts as much as it is seen.
 */
function sampleCell(sheet: Value, uv: Value, part: Value, { cells, alphaMode }: QuadLook): Value {
	const { vec2, vec4 } = tsl;
	const end = part.xy.add(part.zw);
	const cell = vec4(part.xy.min(end), part.xy.max(end)).toVarying("quadCell");
	const size = vec2(tsl.textureSize(sheet, tsl.int(0))).toVar();
	const within = (at: Value) => at.clamp(cell.xy.mul(size).add(0.5), cell.zw.mul(size).sub(0.5)).div(size);
	const at = uv.mul(size).toVar();
	if (cells === "sharp" || isPremultiplied(alphaMode)) {
		return sheet.sample(within(at));
	}
	const first = at.sub(0.5).floor().toVar();
	const share = at.sub(0.5).sub(first).toVar();
	let [color, alpha]: [Value, Value] = [tsl.vec3(0), tsl.float(0)];
	for (const [x, y] of [
		[0, 0],
		[1, 0],
		[0, 1],
		[1, 1],
	] as const) {
		const texel = sheet.sample(within(first.add(vec2(x + 0.5, y + 0.5)))).toVar();
		const weight = (x ? share.x : share.x.oneMinus())
			.mul(y ? share.y : share.y.oneMinus())
			.mul(texel.a)
			.toVar();
		color = color.add(texel.rgb.mul(weight));
		alpha = alpha.add(weight);
	}
	return vec4(color.div(alpha.max(1e-4)), alpha);
}

/** The axes of a quad in view space. */
function getAxes(facing: Facing, speed: Value = tsl.vec3(1, 0, 0)): [right: Value, up: Value] {
	const { vec3, vec4, cross, normalize } = tsl;
	if (facing === "camera") {
		return [vec3(1, 0, 0), vec3(0, 1, 0)];
	}
	const intoView = (x: Value | number, y: Value | number, z: Value | number) => tsl.cameraViewMatrix.mul(vec4(x, y, z, 0)).xyz;
	if (facing === "upright") {
		return [vec3(1, 0, 0), intoView(0, 1, 0)];
	}
	// What doesn't move faces sideways.
	const velocity = normalize(intoView(speed.x.add(1e-9), speed.y, speed.z.negate())).toVar();
	if (facing === "along") {
		const up = normalize(vec3(velocity.x, velocity.y, 1e-5)).toVar();
		return [vec3(up.y, up.x.negate(), 0), up];
	}
	const right = normalize(cross(velocity, intoView(0.01, 1, 0.02))).toVar();
	return [right, cross(right, velocity)];
}
