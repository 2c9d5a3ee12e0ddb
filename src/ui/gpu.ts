let isThere: boolean | undefined;

/**
 * Software rendering blocks the main thread for each frame of a WebGL canvas, and for each blurred
 * backdrop over one. Browsers that were told to draw like that call it no caveat, so the GPU's name decides.
 */
export function hasGpu(): boolean {
	isThere ??= findGraphicsCard();
	return isThere;
}

function findGraphicsCard(): boolean {
	const context = document.createElement("canvas").getContext("webgl2", { failIfMajorPerformanceCaveat: true });
	if (!context) {
		return false;
	}
	const details = context.getExtension("WEBGL_debug_renderer_info");
	const name = String(context.getParameter(details?.UNMASKED_RENDERER_WEBGL ?? context.RENDERER));
	context.getExtension("WEBGL_lose_context")?.loseContext();
	return !/swiftshader|llvmpipe|basic render/i.test(name);
}
