import { LightsNode } from "three/webgpu";

/**
 * The library's own lights in a scene: there are none, since surfaces bring theirs. It would go through them for every
 * picture to find out whether shaders are still the right ones.
 */
export class NoLights extends LightsNode {
	override getCacheKey(): number {
		return 0;
	}
}
