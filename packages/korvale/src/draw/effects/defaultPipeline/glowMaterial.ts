/*
 * Draws a surface so that only its own glow is written, weakened by its alpha and, where the
 * variant has fog, by the fog. One-to-one blending adds this to what the target holds, so
 * overlapping surfaces sum up.
 */
import type { NodeBuilder } from "three/webgpu";
import { Constants } from "../../../misc/constants.ts";
import { OverrideMaterial } from "../../scene/overrideMaterial.ts";
import { setBlending } from "../../surface/blending.ts";
import { fogTransmittance } from "../../surface/finishColor.ts";
import type { SurfaceMaterial } from "../../surface/surfaceMaterial.ts";
import { SurfaceTextures } from "../../surface/surfaceTextures.ts";
import { tsl } from "../../tsl.ts";
import { discardHidden } from "../depth.ts";

/** Adds the light that a see-through surface gives off by itself. */
export class GlowMaterial extends OverrideMaterial {
	constructor(surface: SurfaceMaterial) {
		super(surface);
		this.side = surface.side;
		setBlending(this, true, Constants.ALPHA_ONEONE);
	}

	/**
	 * The shader depends on the surface's variant, so its key is part of this one; the suffix
	 * keeps both programs apart.
	 */
	override customProgramCacheKey(): string {
		return `${this._surface.customProgramCacheKey()},glow`;
	}

	override setupDiffuseColor(builder: NodeBuilder): void {
		discardHidden();
		const { variant } = this._surface;
		const textures = new SurfaceTextures(variant, builder);
		const color = this._surface.readColor(textures, builder).toVar();
		// A surface with an alpha of 0.25 adds a quarter of its glow.
		const light = this._surface.readGlow(textures, color).mul(color.a);
		tsl.diffuseColor.assign(tsl.vec4(variant.has("fog") ? light.mul(fogTransmittance()) : light, 1));
	}
}
