import type { ShaderContext, ShaderNode } from "korvale";

/** Soft irregular values with finer and finer detail. */
export const cloud = (context: ShaderContext, at: ShaderNode): ShaderNode =>
	context
		.noise(at)
		.mul(0.5)
		.add(context.noise(at.mul(2.1)).mul(0.3), context.noise(at.mul(4.3)).mul(0.2))
		.toVar();
