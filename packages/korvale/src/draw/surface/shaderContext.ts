import type { NodeBuilder } from "three/webgpu";
import { detailsOf } from "../threeInternals/internals.ts";
import { sampleTransmission } from "../transmission/transmissionShader.ts";
import { asNode, tsl, type Value } from "../tsl.ts";
import type { CustomShader } from "./customShader.ts";
import { sampleEnvironment } from "./environmentLight.ts";
import { applyFog } from "./finishColor.ts";
import { readTransform } from "./instanceTransform.ts";
import { layoutOf, nameOfColumn, type ShaderLayout, sizes } from "./shaderLayout.ts";
import type { ShaderVariant } from "./shaderVariant.ts";
import type { Slot } from "./slots.ts";
import { slotTexture } from "./slotTextures.ts";
import { surfaceRows } from "./surfaceRows.ts";
import { SurfaceTextures } from "./surfaceTextures.ts";
import { smoothNormal, tangentFrame } from "./tangentFrame.ts";

/** TSL's positions and directions are mirrored along z, as in three.js's world. The shader context has those of our world. */
type MirroredName = Exclude<Extract<keyof typeof tsl, `${"position" | "normal" | "tangent" | "camera" | "model"}${string}`>, "normalize">;

/** three.js's world is ours, mirrored along z. Converts a position or direction of the one to the other. */
export const flipZ = (value: Value): Value => tsl.vec3(value).mul(tsl.vec3(1, 1, -1));

/** From view space. */
const toWorld = (direction: Value): Value => flipZ(direction.transformDirection(tsl.cameraWorldMatrix));

/** A matrix that scales along z. */
const stretched = (z: number): Value => {
	const { mat4, vec4 } = tsl;
	return mat4(vec4(1, 0, 0, 0), vec4(0, 1, 0, 0), vec4(0, 0, z, 0), vec4(0, 0, 0, 1));
};

/** The red and green of a flat normal map. */
const noSlope = 128 / 255;

/**
 * What a custom shader works with. Its members can be destructured: `color: ({ value, uv }) => ...`. Positions and
 * directions are those of the scene, as scripts know them.
 */
export class ShaderContext {
	/** The shading language. */
	readonly tsl = tsl as Omit<typeof tsl, MirroredName>;
	private readonly layout: ShaderLayout;
	private readonly builder: NodeBuilder;
	private readonly variant: ShaderVariant;
	/** Within the vertex shader, before there are any pixels. */
	private readonly isVertexStage: boolean;

	constructor(customShader: CustomShader, builder: NodeBuilder, variant: ShaderVariant, isVertexStage = false) {
		this.layout = layoutOf(customShader);
		this.builder = builder;
		this.variant = variant;
		this.isVertexStage = isVertexStage;
	}

	/** Not every GPU takes plain numbers for short vectors. */
	readonly isNumber = (value: Value): boolean => asNode(value).getNodeType(this.builder) === "float";

	private attribute(name: string, type: "vec2" | "vec3" | "vec4", missing: Value): Value {
		return this.builder.geometry.hasAttribute(name) ? tsl.attribute(name, type) : missing;
	}

	/** Texture coordinates of the mesh. */
	get uv(): Value {
		return this.attribute("uv", "vec2", tsl.vec2(0, 0));
	}

	/** The second set. */
	get uv2(): Value {
		return this.attribute("uv1", "vec2", tsl.vec2(0, 0));
	}

	/** The mesh's vertex colours. */
	get vertexColor(): Value {
		return this.attribute("color", "vec4", tsl.vec4(1, 1, 1, 1));
	}

	/** Position in the mesh's own space, before bones and the world matrix move it. */
	get localPosition(): Value {
		return tsl.attribute("position", "vec3");
	}

	get localNormal(): Value {
		return this.attribute("normal", "vec3", tsl.vec3(0, 1, 0));
	}

	/** Position in the world. */
	get position(): Value {
		return flipZ(this.isVertexStage ? tsl.positionLocal : tsl.positionWorld);
	}

	/** The normal in the world, without what `CustomShader.normal` does. */
	get normal(): Value {
		if (this.isVertexStage) {
			return this.builder.geometry.hasAttribute("normal") ? flipZ(tsl.normalLocal) : tsl.vec3(0, 1, 0);
		}
		return toWorld(smoothNormal(this.variant.has("flat")));
	}

	/** The direction in the world in which textures run from left to right. */
	get tangent(): Value {
		if (this.isVertexStage) {
			return this.transformDirection(this.attribute("tangent", "vec4", tsl.vec4(1, 0, 0, 1)).xyz);
		}
		return toWorld(this.tangentFrame().along);
	}

	get cameraPosition(): Value {
		return flipZ(tsl.cameraPosition);
	}

	/** From the surface to the camera, in the world. */
	get viewDirection(): Value {
		return this.cameraPosition.sub(this.position).normalize();
	}

	/** The world matrix; bones and morph targets come before. */
	get world(): Value {
		const { x, y, z } = readTransform();
		const column = (part: "x" | "y" | "z" | "w") => tsl.vec4(x[part], y[part], z[part].negate(), part === "w" ? 1 : 0);
		return tsl.mat4(column("x"), column("y"), column("z"), column("w"));
	}

	/** The view matrix: its space has z point away from the camera. */
	get view(): Value {
		return stretched(-1).mul(tsl.cameraViewMatrix).mul(stretched(-1));
	}

	/** The projection matrix, from that space to clip space. */
	get projection(): Value {
		return tsl.cameraProjectionMatrix.mul(stretched(-1));
	}

	/** Rotates a direction from the mesh's own space into the world; it keeps its length. */
	readonly transformDirection = (direction: Value): Value => {
		const turned = this.world.mul(tsl.vec4(direction, 0)).xyz.toVar();
		return turned.mul(tsl.vec3(direction).length().div(turned.length().max(1e-6)));
	};

	/** A uniform that the custom shader lists. */
	readonly value = (name: string): Value => {
		const slot = this.layout.values.get(name);
		if (!slot && this.layout.values.has(nameOfColumn(name, 0))) {
			const [x, y, z, w] = [0, 1, 2, 3].map((column) => this.value(nameOfColumn(name, column)));
			return tsl.mat4(x!, y!, z!, w!);
		}
		if (!slot) {
			throw new Error(`The custom shader reads "${name}", but doesn't list it.`);
		}
		const row = surfaceRows.row(slot.row);
		const part = ["x", "y", "z", "w"].slice(slot.at, slot.at + sizes[slot.kind]).join("");
		return (row as unknown as Record<string, Value>)[part]!; // each selection of parts is a value
	};

	/** A texture at these coordinates, transformed as the texture says. White where there is none. */
	readonly sampleTexture = (name: string, at = this.uv): Value => {
		const slot = this.slot(name);
		const uv = tsl.vec3(at, 1);
		const along = surfaceRows.row(`${slot}U`);
		const across = surfaceRows.row(`${slot}V`);
		const color = slotTexture(slot).sample(tsl.vec2(tsl.dot(along.xyz, uv), tsl.dot(across.xyz, uv)));
		if (this.layout.normalMaps.has(name)) {
			// Only the slope is stronger or weaker, and `across` knows the sign of green.
			const slope = color.xy.sub(noSlope).mul(tsl.vec2(along.w, along.w.mul(across.w)));
			return tsl.vec4(slope.add(noSlope), color.zw);
		}
		return tsl.vec4(color.rgb.mul(along.w), color.a);
	};

	/**
	 * What the material's mirror shows at this pixel: linear colour, and in alpha whether anything stands there. `shift` moves
	 * it, as a share of the view.
	 */
	readonly sampleMirror = (shift: Value): Value => {
		const clip = tsl.cameraProjectionMatrix.mul(tsl.vec4(tsl.positionView, 1)).toVar();
		const uv = clip.xy.div(clip.w).mul(0.5).add(0.5).add(shift).clamp(0.001, 0.999).toVar();
		const isFlipped = detailsOf(this.builder).isFlipY();
		const seen = this.sampleTexture("mirror", tsl.vec2(uv.x.oneMinus(), isFlipped ? uv.y : uv.y.oneMinus())).toVar();
		return tsl.vec4(seen.rgb.max(0).pow(tsl.vec3(2.2)), seen.a.mul(this.hasTexture("mirror")));
	};

	/** 1 with a texture, 0 without one. */
	readonly hasTexture = (name: string): Value => surfaceRows.row(`${this.slot(name)}V`).w.abs();

	/** A texture as it is. */
	readonly texture = (name: string, index = 0): Value => slotTexture(this.slot(this.layout.slots.has(name) ? name : `${name}[${index}]`));

	/** How many textures an array of them has. */
	readonly count = (list: string): number => [...this.layout.slots.keys()].filter((name) => name.startsWith(`${list}[`)).length;

	/** A uniform of a shader material, with the type that the shader wants. */
	readonly uniform = (name: string, type: string): Value => {
		if (type === "mat4") {
			return this.layout.values.has(nameOfColumn(name, 0)) ? this.value(name) : stretched(1);
		}
		const size = type === "float" ? 1 : Number(type.at(-1));
		if (!this.layout.values.has(name)) {
			return [tsl.float(0), tsl.vec2(0, 0), tsl.vec3(0, 0, 0), tsl.vec4(0, 0, 0, 0)][size - 1]!;
		}
		const value = this.value(name);
		return size === 1 ? value.x : size === 2 ? value.xy : size === 3 ? value.xyz : value;
	};

	/** Smooth value noise from 0 to 1, one value for each point in space. */
	noise(at: Value): Value {
		const { vec3, mix, dot } = tsl;
		const cell = at.floor().toVar();
		const inside = at.fract().toVar();
		const share = inside
			.mul(inside)
			.mul(vec3(3).sub(inside.mul(2)))
			.toVar();
		const corner = (x: number, y: number, z: number) =>
			dot(cell.add(vec3(x, y, z)), vec3(12.9, 78.2, 37.7))
				.sin()
				.mul(43758.55)
				.fract();
		const edge = (y: number, z: number) => mix(corner(0, y, z), corner(1, y, z), share.x);
		const side = (z: number) => mix(edge(0, z), edge(1, z), share.y);
		return mix(side(0), side(1), share.z).toVar();
	}

	/** The normal in the world, with a normal map. */
	applyNormalMap(color: Value, strength: Value): Value {
		const tangentNormal = tsl.vec3(color).mul(2).sub(1).toVar();
		return this.tiltNormal(tangentNormal.xy.mul(strength).toVar(), tsl.max(tangentNormal.z, 0.001));
	}

	/** The normal in the world, tilted to the right and up as textures lie on the surface. */
	tiltNormal(slope: Value, height = tsl.float(1)): Value {
		if (this.isVertexStage) {
			return this.normal;
		}
		const { along, across, up } = this.tangentFrame();
		return toWorld(along.mul(slope.x).add(across.mul(slope.y), up.mul(height)));
	}

	private tangentFrame(): ReturnType<typeof tangentFrame> {
		return tangentFrame(this.uv, smoothNormal(this.variant.has("flat")));
	}

	/** The scene's environment map in a direction; `blur` from 0 to 1, as roughness. Black without any. */
	sampleEnvironment(direction: Value, blur: Value): Value {
		return this.variant.has("environment")
			? sampleEnvironment(new SurfaceTextures(this.variant, this.builder), flipZ(direction), blur)
			: tsl.vec3(0, 0, 0);
	}

	/** What stands behind the surface, in a direction of the world: linear colour, and in alpha whether it hides the environment. */
	sampleTransmission(direction: Value, blur: Value): Value {
		const seen = sampleTransmission(flipZ(direction).transformDirection(tsl.cameraViewMatrix), blur, this.builder);
		return this.variant.has("environment") ? seen : tsl.vec4(seen.rgb, 1);
	}

	/** A linear colour with the scene's fog over it. */
	fog(light: Value): Value {
		return this.variant.has("fog") ? applyFog(light, this.variant) : light;
	}

	private slot(name: string): Slot {
		const slot = this.layout.slots.get(name);
		if (!slot) {
			throw new Error(`The custom shader reads the texture "${name}", but doesn't list it.`);
		}
		return slot;
	}
}
