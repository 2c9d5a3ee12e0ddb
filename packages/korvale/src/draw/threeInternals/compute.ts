import type { WebGPURenderer } from "three/webgpu";
import { internalsOf } from "./internals.ts";

/**
 * three.js runs compute shaders with the canvas as its target. It draws nothing there, but in a frame without any drawing the
 * browser takes the canvas for new, and shows it empty.
 */
export function patchCompute(renderer: WebGPURenderer, context: WebGL2RenderingContext): void {
	const { backend: side } = internalsOf(renderer);
	const begin = side.beginCompute;
	let aside: WebGLFramebuffer | null = null;
	side.beginCompute = (group) => {
		begin.call(side, group);
		const isNew = aside === null;
		aside ??= context.createFramebuffer();
		side.state.bindFramebuffer(context.FRAMEBUFFER, aside);
		if (isNew) {
			const surface = context.createRenderbuffer();
			context.bindRenderbuffer(context.RENDERBUFFER, surface);
			context.renderbufferStorage(context.RENDERBUFFER, context.RGBA8, 1, 1);
			context.framebufferRenderbuffer(context.FRAMEBUFFER, context.COLOR_ATTACHMENT0, context.RENDERBUFFER, surface);
		}
	};
}
