// A camera with all effects has dozens of full-screen passes. three.js draws each once, and then it is repeated.

import { type Material, type QuadMesh, type RenderTarget, Vector2, Vector4, type WebGPURenderer } from "three/webgpu";
import { framebufferOf, rememberFramebuffer } from "./framebuffers.ts";
import { internalsOf, type RendererInternals, type WebGLBackend } from "./internals.ts";
import { findOwnBindings, type ProgramBindings } from "./programBindings.ts";
import { RepeatedDraw } from "./repeatedDraw.ts";

const size = new Vector2();
const filled = new Vector4();

/** Whether the renderer draws on the canvas, and the viewport fills all of it. */
export function isWholeCanvas(renderer: WebGPURenderer): boolean {
	renderer.getSize(size);
	renderer.getViewport(filled);
	const { x, y, z: width, w: height } = filled;
	return renderer.getRenderTarget() === null && x === 0 && y === 0 && width === size.x && height === size.y;
}

/** The number of the last draw that covered all that was there. */
const lastCovers = new WeakMap<WebGLBackend, number>();

export class RepeatedQuad {
	private drawn: RepeatedDraw | null = null;
	private bindings: ProgramBindings | null = null;
	/** Some nodes are updated before each draw. */
	private hasPreparation = false;
	/** Nothing of what was there before shows through. */
	private isOpaque = false;
	/** Where it was drawn last, and the count of disposals by then. */
	private target: RenderTarget | null = null;
	private framebuffer: WebGLFramebuffer | null | undefined = undefined;
	private lost = -1;

	/** The quad's material must stay as it is. */
	constructor(private readonly quad: QuadMesh) {}

	/** Without a target: on the canvas, all of it. Its shaders are others, so each quad is repeated for one of both. */
	render(renderer: WebGPURenderer, target: RenderTarget | null): void {
		const internals = internalsOf(renderer);
		const previous = renderer.getRenderTarget();
		renderer.setRenderTarget(target);
		try {
			if (!this.repeat(internals, target)) {
				this.renderAnew(renderer, internals.backend, target);
			}
		} finally {
			renderer.setRenderTarget(previous);
		}
	}

	private renderAnew(renderer: WebGPURenderer, backend: WebGLBackend, target: RenderTarget | null): void {
		const { gl, draw } = backend;
		if (gl) {
			backend.draw = (renderObject, info) => {
				draw.call(backend, renderObject, info);
				const { updateBeforeNodes, updateAfterNodes } = renderObject.getNodeBuilderState();
				const canRepeat = updateAfterNodes.length === 0;
				this.hasPreparation = updateBeforeNodes.length > 0;
				this.bindings = canRepeat ? findOwnBindings(backend, renderObject) : null;
				this.drawn = canRepeat ? new RepeatedDraw(renderObject, backend, this.bindings) : null;
				if (target) {
					rememberFramebuffer(backend, target);
				}
			};
		}
		try {
			this.quad.render(renderer);
		} finally {
			backend.draw = draw;
		}
		this.isOpaque = !(this.quad.material as Material).transparent; // a quad has one
	}

	/** False when three.js must draw: something is new. */
	private repeat(internals: RendererInternals, target: RenderTarget | null): boolean {
		const { drawn } = this;
		if (!drawn) {
			return false;
		}
		if (this.target !== target || this.lost !== drawn.disposals.count) {
			this.target = target;
			this.lost = drawn.disposals.count;
			this.framebuffer = target ? framebufferOf(target) : null;
		}
		const { framebuffer, isOpaque } = this;
		if (framebuffer === undefined) {
			this.lost = -1; // three.js will draw there
			return false;
		}
		const { backend, info, _nodes: nodes } = internals;
		const { state } = backend;
		const gl = backend.gl!; // it was drawn with WebGL
		const isLikeLast = isOpaque && lastCovers.get(backend) === info.calls;
		// Some uniforms are updated for each draw, such as the size of the target.
		nodes.nodeFrame.renderId = ++info.calls;
		if (this.hasPreparation) {
			nodes.updateBefore(drawn.renderObject);
		}
		this.bindings?.use(true);
		drawn.bind(internals, false, isLikeLast);
		state.bindFramebuffer(gl.FRAMEBUFFER, framebuffer);
		state.viewport(0, 0, target?.width ?? gl.drawingBufferWidth, target?.height ?? gl.drawingBufferHeight);
		if (!isLikeLast) {
			state.setScissorTest(false);
		}
		if (isOpaque) {
			lastCovers.set(backend, info.calls);
		}
		gl.drawArrays(gl.TRIANGLES, 0, 3);
		info.render.drawCalls++;
		return true;
	}
}
