import type { RenderTarget } from "three/webgpu";
import type { WebGLBackend } from "./internals.ts";

const framebuffers = new WeakMap<RenderTarget, WebGLFramebuffer>();

/** To be called while three.js draws into a target. */
export function rememberFramebuffer({ gl, state }: WebGLBackend, target: RenderTarget): void {
	if (framebuffers.has(target)) {
		return;
	}
	framebuffers.set(target, state.currentBoundFramebuffers[gl!.FRAMEBUFFER]!); // three.js draws there
	const forget = () => {
		framebuffers.delete(target);
		target.removeEventListener("dispose", forget);
	};
	target.addEventListener("dispose", forget);
}

/** Of a target into which three.js has drawn. None when the target has got another size since, and with it new textures. */
export const framebufferOf = (target: RenderTarget): WebGLFramebuffer | undefined => framebuffers.get(target);
