import type { NodeBuilder } from "three/webgpu";
import { tsl, type Value } from "../shaderWords.ts";
import type { Slot } from "./slots.ts";
import { slotTexture } from "./slotTextures.ts";
import { surfaceRows } from "./surfaceRows.ts";
import type { SurfaceShape } from "./surfaceShape.ts";

const { vec2, vec3, vec4, dot } = tsl;

/** Names of the vertex attributes that hold texture coordinates. */
export const uvAttributes = ["uv", "uv1", "uv2", "uv3", "uv4", "uv5"] as const;

/** Reads the pictures of a surface at its texture coordinates. */
export class SurfacePictures {
	private readonly shape: SurfaceShape;
	private readonly builder: NodeBuilder;

	constructor(shape: SurfaceShape, builder: NodeBuilder) {
		this.shape = shape;
		this.builder = builder;
	}

	/** Null when the surface has no such picture. */
	read(slot: Slot): Value | null {
		const use = this.shape.useOf(slot);
		if (use === 0) {
			return null;
		}
		return slotTexture(slot).sample(this.coordinates(slot)).toVar();
	}

	/** The picture's strength. */
	level(slot: Slot): Value {
		return surfaceRows.row(`${slot}U`).w;
	}

	coordinates(slot: Slot): Value {
		const name = uvAttributes[this.shape.useOf(slot) - 1] ?? "uv";
		const uv = this.builder.geometry!.hasAttribute(name) ? tsl.attribute(name, "vec2") : vec2(0, 0);
		const place = vec3(uv, 1);
		return vec2(dot(surfaceRows.row(`${slot}U`).xyz, place), dot(surfaceRows.row(`${slot}V`).xyz, place));
	}
}

export { vec4 };
