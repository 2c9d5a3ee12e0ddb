import type { NodeBuilder, Texture } from "three/webgpu";
import { OverrideMaterial } from "../../scene/overrideMaterial.ts";
import { tsl } from "../../tsl.ts";
import { distanceAt } from "../depth.ts";
import { inputTexture } from "../fullScreenPass.ts";

const frame = inputTexture();

/** Lets emitters read the frame in which they are seen. */
export function showEmittersIn(texture: Texture): void {
	frame.value = texture;
}

/** Draws the visible part of a mesh, as it looks in the frame; nothing where something stands before it. */
export class EmitterMaterial extends OverrideMaterial {
	override customProgramCacheKey(): string {
		return `${super.customProgramCacheKey()},emitter`;
	}

	override setupDiffuseColor(builder: NodeBuilder): void {
		super.setupDiffuseColor(builder);
		const own = tsl.positionView.z.negate();
		// Depth has steps.
		own.mul(0.99).greaterThan(distanceAt(tsl.screenUV)).discard();
		tsl.diffuseColor.assign(tsl.vec4(frame.sample(tsl.screenUV).rgb, 1));
	}
}
