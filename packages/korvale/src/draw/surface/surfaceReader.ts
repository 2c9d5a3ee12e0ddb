import type { Texture } from "three/webgpu";
import type { Color3 } from "../../maths/color.ts";
import type { BaseTexture, Texture as FlatTexture } from "../../textures/index.ts";
import { readUvMatrix } from "../../textures/uvMatrix.ts";
import type { EnvironmentMaps } from "../textures/environmentMaps.ts";
import type { TextureCopies } from "../textures/textureCopies.ts";
import { ValueTable } from "../valueTable.ts";
import type { ShaderTextureType } from "./customShader.ts";
import { greenSign } from "./readCommon.ts";
import { ShaderVariant } from "./shaderVariant.ts";
import { type Slot, slots } from "./slots.ts";
import { makePixel } from "./slotTextures.ts";
import type { SurfaceRow } from "./surfaceRowNames.ts";
import { surfaceRows } from "./surfaceRows.ts";
import { SurfaceState } from "./surfaceState.ts";
import { transformedUse } from "./surfaceTextures.ts";

/** What the scene adds to all of its surfaces. */
export interface SceneLook {
	texturesEnabled: boolean;
	environment: BaseTexture | null;
	environmentStrength: number;
	hasFog: boolean;
	isClipped: boolean;
	isWireframe: boolean;
	/** Depth is as exact far away as it is near. One material that asks for it is enough: all are compared with each other. */
	hasLogarithmicDepth: boolean;
	/** What the lights of the scene and their shadows ask of its surfaces. */
	lightFlags: ShaderVariant;
	shadowFlags: ShaderVariant;
}

const uv: number[] = [];
const flatNormals = makePixel(128, 128, 255);
const identity = [1, 0, 0, 0, 1, 0, 0, 0, 1];

/** From sRGB to linear. */
export function colorToLinear(value: number): number {
	return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
}

/** Reads the present values of a material: numbers into the table, all else into a `SurfaceState`. */
export class SurfaceReader {
	readonly look: SceneLook;
	readonly state = new SurfaceState();
	readonly table = new ValueTable(surfaceRows);
	/** Counts up when the scene adds something else to its surfaces than before. */
	lookVersion = 0;
	private readonly flags = new ShaderVariant();
	private readonly seen = { environment: null as BaseTexture | null, isWireframe: false, flags: new ShaderVariant() };
	private entry = 0;
	private readonly textures: TextureCopies;
	private readonly environmentMaps: EnvironmentMaps;

	constructor(look: SceneLook, textures: TextureCopies, environmentMaps: EnvironmentMaps) {
		this.look = look;
		this.textures = textures;
		this.environmentMaps = environmentMaps;
	}

	get variant(): ShaderVariant {
		return this.state.variant;
	}

	/** To be called before materials are read for a frame. */
	updateLook(): void {
		const { look, flags } = this;
		flags.clear();
		flags.addFlags(look.lightFlags);
		flags.addFlags(look.shadowFlags);
		flags.set("fog", look.hasFog);
		flags.set("clipped", look.isClipped);
		flags.set("logarithmicDepth", look.hasLogarithmicDepth);
		const { seen } = this;
		const { environment, isWireframe } = look;
		const isSame = environment === seen.environment && isWireframe === seen.isWireframe && flags.equals(seen.flags);
		// Environment maps change in themselves, as all textures do.
		if (!isSame || environment) {
			Object.assign(seen, { environment, isWireframe });
			seen.flags.copyFrom(flags);
			this.lookVersion++;
		}
	}

	begin(entry: number): void {
		this.entry = entry;
		this.state.clear();
	}

	write(name: SurfaceRow, x: number, y: number, z: number, w: number): void {
		this.table.write(this.entry, name, x, y, z, w);
	}

	/** `isSrgb`: the colour is sRGB, not linear. */
	writeColor(name: SurfaceRow, { r, g, b }: Color3, strength: number, last: number, isSrgb: boolean): void {
		if (isSrgb) {
			this.write(name, colorToLinear(r) * strength, colorToLinear(g) * strength, colorToLinear(b) * strength, last);
		} else {
			this.write(name, r * strength, g * strength, b * strength, last);
		}
	}

	/** Emissive colour, and the alpha below which nothing is drawn. */
	writeGlow(color: Color3, strength: number, cutOff: number, isSrgb: boolean): void {
		this.writeColor("emissive", color, strength, cutOff, isSrgb);
		this.variant.set("glowing", strength > 0 && color.r + color.g + color.b > 0);
	}

	/** Sets a texture, or none. Tells whether there is one. */
	texture(slot: Slot, source: BaseTexture | null, isColor = false): boolean {
		if (!source || !this.look.texturesEnabled || source.loadingError) {
			return false;
		}
		this.state.textures[slots.indexOf(slot)] = this.textures.get(source, isColor);
		const isTransformed = this.writeUvTransform(slot, source);
		this.variant.setUse(slot, 1 + Math.min(5, Math.max(0, source.coordinatesIndex)) + (isTransformed ? transformedUse : 0));
		return true;
	}

	/** A texture for a custom shader. */
	customTexture(slot: Slot, source: BaseTexture | null, kind: ShaderTextureType): void {
		const texture = source && this.look.texturesEnabled && !source.loadingError ? this.textures.get(source, kind === "color") : null;
		this.state.textures[slots.indexOf(slot)] = texture ?? (kind === "normalMap" ? flatNormals : null);
		if (source && texture) {
			this.writeUvTransform(slot, source, kind === "normalMap" ? greenSign(source) : 1);
		} else {
			this.write(`${slot}U`, 1, 0, 0, 1);
			this.write(`${slot}V`, 0, 1, 0, 0);
		}
	}

	/** Tells whether the texture has a transform or strength of its own. `presence` is for textures of a custom shader. */
	private writeUvTransform(slot: Slot, source: BaseTexture, presence = 0): boolean {
		if ("uScale" in source) {
			readUvMatrix(source as FlatTexture, uv); // only flat textures have a scale
		} else {
			uv.splice(0, 9, ...identity);
		}
		this.write(`${slot}U`, uv[0]!, uv[1]!, uv[2]!, source.level);
		this.write(`${slot}V`, uv[3]!, uv[4]!, uv[5]!, presence);
		return source.level !== 1 || uv.some((value, index) => Math.abs(value - identity[index]!) > 1e-6);
	}

	/** What the surface reflects: an environment map, or a flat texture. Only one of its own can make it a piece of the sky. */
	reflection(source: BaseTexture | null, color: Color3, strength: number, isSrgb: boolean, isOwn = true): void {
		const { look, variant, state } = this;
		const index = slots.indexOf("reflection");
		const texture = source && look.texturesEnabled && !source.loadingError ? this.textures.get(source, true) : null;
		if (!source || !texture) {
			this.writeColor("reflection", color, strength, 0, isSrgb);
			return;
		}
		this.writeColor("reflection", color, strength, source.level, isSrgb);
		if (!source.isCube) {
			state.textures[index] = texture;
			variant.setUse("reflection", 16 + source.coordinatesMode);
			this.writeUvTransform("reflection", source);
			this.write("environmentRotation", 1, 0, 1, 0);
			return;
		}
		if (source.internalTexture?.data?.kind !== "panorama") {
			return;
		}
		const { rotationY = 0, invertZ = false } = source as { rotationY?: number; invertZ?: boolean };
		const isSky = isOwn && source.coordinatesMode === 5; // BaseTexture.SKYBOX_MODE
		variant.set(isSky ? "skybox" : "environment", true);
		state.textures[index] = isSky ? texture : null;
		const blurred = this.environmentMaps.get(texture as Texture);
		state.environment = blurred.texture;
		this.write("environmentRotation", Math.cos(rotationY), Math.sin(rotationY), invertZ ? -1 : 1, blurred.lastLevel);
	}
}
