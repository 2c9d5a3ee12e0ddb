import type { NodeBuilder } from "three/webgpu";
import { tsl, type Value } from "../tsl.ts";
import type { ShaderVariant } from "./shaderVariant.ts";
import type { Slot } from "./slots.ts";
import { slotTexture } from "./slotTextures.ts";
import type { SurfaceRow } from "./surfaceRowNames.ts";
import { surfaceRows } from "./surfaceRows.ts";
import { smoothNormal, tangentFrame } from "./tangentFrame.ts";

const { vec2, vec3, dot, float, Loop, If, Break } = tsl;

/** Names of the vertex attributes that hold texture coordinates. */
const uvAttributes = ["uv", "uv1", "uv2", "uv3", "uv4", "uv5"] as const;

/** Added to the use of a slot whose texture has a UV transform or strength of its own. */
export const transformedUse = 8;

/** Steps of parallax occlusion; few, since each reads the height once. */
const depthSteps = 16;

const commonRows: readonly [SurfaceRow, (variant: ShaderVariant) => boolean][] = [
	["color", (variant) => !variant.has("lines")],
	["emissive", (variant) => variant.has("glowing") || variant.has("alphaTest")],
	["surface", (variant) => variant.has("lit")],
	["specular", (variant) => variant.has("lit")],
	["lighting", (variant) => variant.has("lit")],
];

/** Samples the textures of a surface at its texture coordinates; each texture once. */
export class SurfaceTextures {
	private readonly variant: ShaderVariant;
	private readonly builder: NodeBuilder;
	private readonly known = new Map<Slot, Value>();
	private readonly rows = new Map<SurfaceRow, Value>();
	/** By how much parallax shifts all texture coordinates. */
	private shift: Value | null = null;

	/** With `readAhead`, common values are read in the vertex shader, not for each pixel. */
	constructor(variant: ShaderVariant, builder: NodeBuilder, readAhead = false) {
		this.variant = variant;
		this.builder = builder;
		if (readAhead) {
			for (const [name, isNeeded] of commonRows) {
				if (isNeeded(variant)) {
					this.rows.set(name, surfaceRows.row(name).toVarying().setInterpolation("flat"));
				}
			}
		}
		if (variant.has("parallax") && variant.useOf("bump") !== 0) {
			this.shift = this.findShift();
		}
	}

	/** Numbers of the surface. */
	row(name: SurfaceRow): Value {
		return this.rows.get(name) ?? surfaceRows.row(name);
	}

	has(slot: Slot): boolean {
		return this.variant.useOf(slot) !== 0;
	}

	/** Null when the surface has no such texture. */
	read(slot: Slot): Value | null {
		if (!this.has(slot)) {
			return null;
		}
		let value = this.known.get(slot);
		if (!value) {
			value = slotTexture(slot).sample(this.coordinates(slot)).toVar();
			this.known.set(slot, value);
		}
		return value;
	}

	/** The texture's strength. */
	level(slot: Slot): Value {
		if (this.variant.useOf(slot) < transformedUse) {
			return float(1);
		}
		return this.row(`${slot}U`).w;
	}

	coordinates(slot: Slot): Value {
		const own = this.unshifted(slot);
		return this.shift ? own.add(this.shift) : own;
	}

	private unshifted(slot: Slot): Value {
		const use = this.variant.useOf(slot);
		const name = uvAttributes[(use % transformedUse) - 1] ?? "uv";
		const uv = this.builder.geometry.hasAttribute(name) ? tsl.attribute(name, "vec2") : vec2(0, 0);
		if (use < transformedUse) {
			return uv;
		}
		const position = vec3(uv, 1);
		return vec2(dot(this.row(`${slot}U`).xyz, position), dot(this.row(`${slot}V`).xyz, position));
	}

	/** Parallax mapping. The normal map's alpha is a height: look along the view for the point where the surface really is hit. */
	private findShift(): Value {
		const depth = this.row("bump").w;
		const start = this.unshifted("bump").toVar();
		const { along, across, up } = tangentFrame(start, smoothNormal(this.variant.has("flat")));
		const view = tsl.positionViewDirection;
		const slope = vec2(dot(view, along), dot(view, across))
			.div(tsl.max(dot(view, up), 0.15))
			.mul(depth)
			.toVar();
		const texture = slotTexture("bump");
		if (!this.variant.has("parallaxOcclusion")) {
			return slope.mul(texture.sample(start).a).toVar();
		}
		// Read once outside of the loop for the size of a step on the screen: inside, it isn't known.
		const [stepX, stepY] = [start.dFdx().toVar(), start.dFdy().toVar()];
		const height = float(1).toVar();
		Loop({ start: tsl.int(0), end: tsl.int(depthSteps), type: "int" }, () => {
			If(
				texture
					.sample(start.add(slope.mul(height)))
					.grad(stepX, stepY)
					.a.greaterThanEqual(height),
				() => Break(),
			);
			height.subAssign(1 / depthSteps);
		});
		return slope.mul(height).toVar();
	}
}
