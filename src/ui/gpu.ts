let isThere: boolean | undefined;

/**
 * With software rendering, each frame of a WebGL canvas blocks the main thread, and so does each blurred backdrop over one.
 * Browsers with explicitly enabled software rendering don't report a performance caveat, so this checks the name of the GPU.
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
