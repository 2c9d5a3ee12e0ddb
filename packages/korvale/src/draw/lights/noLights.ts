import { LightsNode } from "three/webgpu";

/**
 * The scene's lights for three.js: there are none, since surface shaders do their own lighting. three.js would otherwise hash
 * all lights in every frame.
 */
export class NoLights extends LightsNode {
	override getCacheKey(): number {
		return 0;
	}
}
