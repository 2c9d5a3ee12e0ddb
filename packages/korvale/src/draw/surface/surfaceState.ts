import { FrontSide, type Side, type Texture } from "three/webgpu";
import { Constants } from "../../misc/constants.ts";
import type { CustomShader } from "./customShader.ts";
import { customShaderKey } from "./shaderLayout.ts";
import { ShaderVariant } from "./shaderVariant.ts";
import { slots } from "./slots.ts";

/** Everything about a surface that isn't a number in the table. Surfaces of equal state are drawn together. */
export class SurfaceState {
	readonly variant = new ShaderVariant();
	/** In the order of `slots`. */
	readonly textures: (Texture | null)[] = slots.map(() => null);
	environment: Texture | null = null;
	/** A shader that the material brings along. */
	customShader: CustomShader | null = null;
	side: Side = FrontSide;
	isWireframe = false;
	writesDepth = true;
	alphaMode: number = Constants.ALPHA_COMBINE;
	depthSlope = 0;
	depthShift = 0;

	clear(): void {
		this.variant.clear();
		this.textures.fill(null);
		this.environment = null;
		this.customShader = null;
	}

	equals(other: SurfaceState): boolean {
		return (
			this.variant.equals(other.variant) &&
			this.environment === other.environment &&
			this.customShader === other.customShader &&
			this.side === other.side &&
			this.isWireframe === other.isWireframe &&
			this.writesDepth === other.writesDepth &&
			this.alphaMode === other.alphaMode &&
			this.depthSlope === other.depthSlope &&
			this.depthShift === other.depthShift &&
			this.hasSameTextures(other)
		);
	}

	private hasSameTextures({ textures }: SurfaceState): boolean {
		for (let index = 0; index < textures.length; index++) {
			if (this.textures[index] !== textures[index]) {
				return false;
			}
		}
		return true;
	}

	copyFrom(other: SurfaceState): void {
		this.variant.copyFrom(other.variant);
		for (const [index, texture] of other.textures.entries()) {
			this.textures[index] = texture;
		}
		const { environment, customShader, side, isWireframe, writesDepth, alphaMode, depthSlope, depthShift } = other;
		Object.assign(this, {
			environment: environment,
			customShader: customShader,
			side,
			isWireframe,
			writesDepth,
			alphaMode,
			depthSlope,
			depthShift,
		});
	}

	/** Equal for states that share a compiled shader. */
	get shader(): string {
		return this.customShader ? `${this.variant.key} ${customShaderKey(this.customShader)}` : this.variant.key;
	}

	/**
	 * Tells whether this one can still be drawn while the shader of `next` is built: textures that `next` doesn't have may be
	 * gone, and another custom shader has its values elsewhere.
	 */
	canStayBefore(next: SurfaceState): boolean {
		return (
			this.customShader === next.customShader &&
			(this.environment === null || this.environment === next.environment) &&
			this.textures.every((texture, index) => texture === null || texture === next.textures[index])
		);
	}

	get key(): string {
		return [
			this.variant.key,
			this.textures.map((texture) => texture?.id ?? ""),
			this.environment?.id,
			this.customShader && customShaderKey(this.customShader),
			this.side,
			this.isWireframe,
			this.writesDepth,
			this.alphaMode,
			this.depthSlope,
			this.depthShift,
		].join("|");
	}
}
