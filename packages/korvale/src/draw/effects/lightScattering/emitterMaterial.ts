import type { NodeBuilder, Texture } from "three/webgpu";
import { OverrideMaterial } from "../../scene/overrideMaterial.ts";
import { tsl } from "../../tsl.ts";
import { discardHidden } from "../depth.ts";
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
		discardHidden();
		tsl.diffuseColor.assign(tsl.vec4(frame.sample(tsl.screenUV).rgb, 1));
	}
}
