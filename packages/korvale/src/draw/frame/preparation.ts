import { Group, type MRTNode, type RenderTarget, type WebGPURenderer } from "three/webgpu";
import type { MeshGroup } from "../scene/meshGroup.ts";
import type { Picture } from "./picture.ts";

/** Those that get ready together are shown together. */
const mostAtOnce = 16;
/** Milliseconds after which things are drawn in any case: the browser doesn't go on with shaders of pages that nobody sees. */
const longestWait = 2000;

/**
 * Building the shaders of new things would hold up the page. So while frames run, this happens beside them, in short
 * moments, and things are shown when they are ready to be drawn.
 */
export class Preparation {
	/** When it was begun; nothing is under way after `longestWait`, even where timers were lost. */
	private start = Number.NEGATIVE_INFINITY;
	private isDisposed = false;

	/** To be called with the renderer as it is for drawing the scene: shaders depend on where they draw to. */
	begin(picture: Picture): void {
		const { meshes, studio } = picture.stage;
		const now = performance.now();
		if (meshes.coming.length === 0 || now - this.start < longestWait) {
			return;
		}
		this.start = now;
		const groups = meshes.coming.slice(0, mostAtOnce);
		const state = new RendererState(studio.renderer);
		studio.budget.prepare(groups);
		setTimeout(async () => {
			if (!this.isDisposed) {
				state.bringBack();
				// Whatever is wrong with them shows when they are drawn.
				const isReady = compile(groups, picture).catch(() => {});
				await Promise.race([isReady, new Promise((resolve) => setTimeout(resolve, longestWait))]);
			}
			studio.budget.finish(groups);
			this.start = Number.NEGATIVE_INFINITY;
		});
	}

	dispose(): void {
		this.isDisposed = true;
	}
}

function compile(groups: MeshGroup[], { stage, drawn, drawnCamera }: Picture): Promise<void> {
	const things = new Group();
	things.matrixWorldAutoUpdate = false;
	return stage.meshes.withComing(groups, (objects) => {
		things.children = objects; // without taking them from where they belong
		return stage.studio.renderer.compileAsync(things, drawnCamera, drawn);
	});
}

/** What the renderer draws to, and how. */
class RendererState {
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

/** The library's renderer, as far as it is needed here. */
interface Compiler {
	/** Copies of `work` are handed on to all parts of the same. */
	_beginPreCompile(work: { state?: RendererState }): void;
	_finishPreCompile(): void;
	_pipelines: { isReady(prepared: { pipeline: object }): boolean };
	backend: { gl?: WebGL2RenderingContext; _completeCompile(prepared: object, pipeline: object): void };
}

/** Teaches the renderer to build shaders beside frames without getting in their way. To be called before it draws. */
export function learnPreparation(renderer: WebGPURenderer): void {
	const compiler = renderer as unknown as Compiler;
	const { _beginPreCompile: begin, _finishPreCompile: finish, _pipelines: pipelines, backend: side } = compiler;
	// After each pause the library goes on as it began. But it would leave that behind for the next frame, too.
	const rest = new RendererState(renderer);
	compiler._beginPreCompile = (work) => {
		work.state ??= new RendererState(renderer);
		work.state.bringBack();
		begin.call(renderer, work);
	};
	compiler._finishPreCompile = () => {
		finish.call(renderer);
		rest.bringBack();
	};
	if (side.gl) {
		// What was to be seen before must not vanish because something else that needs the same shader is being prepared.
		const { isReady } = pipelines;
		pipelines.isReady = (prepared) => {
			if (!isReady.call(pipelines, prepared)) {
				side._completeCompile(prepared, prepared.pipeline);
			}
			return true;
		};
	}
}
