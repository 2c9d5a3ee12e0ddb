import { HalfFloatType, LinearFilter, LinearMipmapLinearFilter, RenderTarget } from "three/webgpu";

/** For a frame of the scene that surfaces show. Rough and rippled ones read its mip levels. */
export function makeMipmappedTarget(): RenderTarget {
	return new RenderTarget(1, 1, {
		type: HalfFloatType,
		generateMipmaps: true,
		magFilter: LinearFilter,
		minFilter: LinearMipmapLinearFilter,
	});
}
