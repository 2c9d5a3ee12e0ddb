import { HalfFloatType, LinearFilter, LinearMipmapLinearFilter, RenderTarget } from "three/webgpu";

/** For a picture of the scene that surfaces show. Frosted and rippled ones read its smaller copies. */
export function makeMipmappedTarget(): RenderTarget {
	return new RenderTarget(1, 1, {
		type: HalfFloatType,
		generateMipmaps: true,
		magFilter: LinearFilter,
		minFilter: LinearMipmapLinearFilter,
	});
}
