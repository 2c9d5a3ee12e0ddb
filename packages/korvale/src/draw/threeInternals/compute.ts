import type { DataTexture, WebGPURenderer } from "three/webgpu";
import { internalsOf, type StorageBufferInternals } from "./internals.ts";

/** Of what compute shaders write, other shaders read no more than so many elements: three.js would copy all that have room. */
export function limitCopies(attributes: readonly StorageBufferInternals[], count: number): void {
	for (const { pbo } of attributes) {
		if (pbo) {
			pbo.userData["usedLines"] = Math.ceil(count / (pbo as DataTexture).image.width);
		}
	}
}

/**
 * three.js runs compute shaders with the canvas as its target. It draws nothing there, but in a frame without any drawing the
 * browser takes the canvas for new, and shows it empty.
 */
export function patchCompute(renderer: WebGPURenderer, context: WebGL2RenderingContext): void {
	const { backend } = internalsOf(renderer);
	const begin = backend.beginCompute;
	const { textureUtils } = backend;
	const copy = textureUtils.copyBufferToTexture;
	textureUtils.copyBufferToTexture = (buffer, texture) => {
		const { image } = texture as DataTexture; // as `limitCopies` has it
		const { height } = image;
		image.height = Math.min(height, texture.userData["usedLines"] ?? height);
		copy.call(textureUtils, buffer, texture);
		image.height = height;
	};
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
