import type { WebGPURenderer } from "three/webgpu";
import { internalsOf } from "./internals.ts";

/**
 * three.js runs compute shaders with the canvas as its target. It draws nothing there, but in a frame without any drawing the
 * browser takes the canvas for new, and shows it empty.
 */
export function patchCompute(renderer: WebGPURenderer, context: WebGL2RenderingContext): void {
	const { backend } = internalsOf(renderer);
	const begin = backend.beginCompute;
	let framebuffer: WebGLFramebuffer | null = null;
	backend.beginCompute = (group) => {
		begin.call(backend, group);
		const isNew = framebuffer === null;
		framebuffer ??= context.createFramebuffer();
		backend.state.bindFramebuffer(context.FRAMEBUFFER, framebuffer);
		if (isNew) {
			const surface = context.createRenderbuffer();
			context.bindRenderbuffer(context.RENDERBUFFER, surface);
			context.renderbufferStorage(context.RENDERBUFFER, context.RGBA8, 1, 1);
			context.framebufferRenderbuffer(context.FRAMEBUFFER, context.COLOR_ATTACHMENT0, context.RENDERBUFFER, surface);
		}
	};
}
