import { LightsNode } from "three/webgpu";

/**
 * The scene's lights for three.js: there are none, since surfaces bring theirs. It would go through them for every frame to
 * find out whether shaders are still the right ones.
 */
export class NoLights extends LightsNode {
	override getCacheKey(): number {
		return 0;
	}
}
