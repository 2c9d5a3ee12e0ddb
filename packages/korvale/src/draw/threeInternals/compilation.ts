import type { MRTNode, RenderTarget, WebGPURenderer } from "three/webgpu";
import { internalsOf } from "./internals.ts";

/** What the renderer draws to, and how. */
export class RendererState {
	private readonly renderer: WebGPURenderer;
	private readonly target: RenderTarget | null;
	private readonly side: number;
	private readonly level: number;
	private readonly outputs: MRTNode | null;
	private readonly contextNode: WebGPURenderer["contextNode"];

	/** As it is at present. */
	constructor(renderer: WebGPURenderer) {
		this.renderer = renderer;
		this.target = renderer.getRenderTarget();
		this.side = renderer.getActiveCubeFace();
		this.level = renderer.getActiveMipmapLevel();
		this.outputs = renderer.getMRT();
		this.contextNode = renderer.contextNode;
	}

	bringBack(): void {
		this.renderer.setRenderTarget(this.target, this.side, this.level);
		this.renderer.setMRT(this.outputs);
		this.renderer.contextNode = this.contextNode;
	}
}

/** The state of renderers between frames, while they are set as they will draw what is compiled. */
const rests = new WeakMap<WebGPURenderer, RendererState>();

/** What is compiled next will be drawn with the renderer in this state. */
export function prepareAs(renderer: WebGPURenderer, state: RendererState): void {
	rests.set(renderer, new RendererState(renderer));
	state.bringBack();
}

/** One job of three.js's compilation. */
interface Work {
	state?: RendererState;
	rest?: RendererState;
}

/** Patches the renderer so that it can compile shaders between frames without disturbing them. */
export function patchCompilation(renderer: WebGPURenderer): void {
	const compiler = internalsOf(renderer);
	const { _beginPreCompile: begin, _finishPreCompile: finish, _pipelines: pipelines, backend } = compiler;
	// After each pause three.js goes on in the state in which it began. But it would leave that behind for the next frame, too.
	compiler._beginPreCompile = (work: Work) => {
		work.state ??= new RendererState(renderer);
		work.rest ??= rests.get(renderer) ?? work.state;
		rests.delete(renderer);
		work.state.bringBack();
		begin.call(renderer, work);
	};
	compiler._finishPreCompile = () => {
		const { rest } = compiler._precompilationState as Work; // see above
		finish.call(renderer);
		rest!.bringBack(); // since the beginning
	};
	if (backend.gl) {
		// What was visible before must not vanish because something else that needs the same shader is being compiled.
		const { isReady } = pipelines;
		pipelines.isReady = (prepared) => {
			if (!isReady.call(pipelines, prepared)) {
				backend._completeCompile(prepared, prepared.pipeline);
			}
			return true;
		};
	}
}
