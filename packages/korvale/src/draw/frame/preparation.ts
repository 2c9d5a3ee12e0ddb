import { Group, type MRTNode, type RenderTarget, type WebGPURenderer } from "three/webgpu";
import type { MeshGroup } from "../scene/meshGroup.ts";
import type { ShaderBudget } from "../shaderBudget.ts";
import type { Picture, Stage } from "./picture.ts";

/** Those that get ready together are shown together. */
const mostAtOnce = 16;
/** Milliseconds after which things are drawn in any case: the browser doesn't go on with shaders of pages that nobody sees. */
const longestWait = 2000;

/**
 * Building the shaders of new things would hold up the page. So while frames run, this happens beside them, in short
 * moments, and things are shown when they are ready to be drawn.
 */
export class Preparation {
	/** What is being prepared. */
	private groups: readonly MeshGroup[] = [];
	private start = 0;
	private readonly budget: ShaderBudget;

	constructor({ studio }: Stage) {
		this.budget = studio.budget;
	}

	/** To be called with the renderer as it is for drawing the scene: shaders depend on where they draw to. */
	begin(picture: Picture): void {
		const { coming } = picture.stage.meshes;
		const now = performance.now();
		// Games that end take the page's timers with them.
		const isBusy = this.groups.length > 0 && now - this.start < longestWait * 2;
		if (coming.length === 0 || isBusy) {
			return;
		}
		const groups = coming.slice(0, mostAtOnce);
		this.groups = groups;
		this.start = now;
		this.budget.prepare(groups);
		const state = new RendererState(picture.stage.studio.renderer);
		setTimeout(async () => {
			if (this.groups === groups) {
				// Whatever is wrong with them shows when they are drawn.
				const isReady = compile(groups, picture, state).catch(() => {});
				await Promise.race([isReady, new Promise((resolve) => setTimeout(resolve, longestWait))]);
			}
			if (this.groups === groups) {
				this.finish();
			}
		});
	}

	private finish(): void {
		this.budget.finish(this.groups);
		this.groups = [];
	}

	dispose(): void {
		this.finish();
	}
}

/** `state`: as the renderer will be when it draws them. */
function compile(groups: MeshGroup[], { stage, drawn, drawnCamera }: Picture, state: RendererState): Promise<void> {
	const { renderer } = stage.studio;
	const things = new Group();
	things.matrixWorldAutoUpdate = false;
	return stage.meshes.withComing(groups, (objects) => {
		things.children = objects; // without taking them from where they belong
		rests.set(renderer, new RendererState(renderer));
		state.bringBack();
		return renderer.compileAsync(things, drawnCamera, drawn);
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

/** As renderers are between frames, while they are as they will draw what is prepared. */
const rests = new WeakMap<WebGPURenderer, RendererState>();

/** A part of what the library prepares. */
interface Work {
	state?: RendererState;
	rest?: RendererState;
}

/** The library's renderer, as far as it is needed here. */
interface Compiler {
	/** What one part has is copied into those that follow from it. */
	_precompilationState: Work;
	_beginPreCompile(work: Work): void;
	_finishPreCompile(): void;
	_pipelines: { isReady(prepared: { pipeline: object }): boolean };
	backend: { gl?: WebGL2RenderingContext; _completeCompile(prepared: object, pipeline: object): void };
}

/** Teaches the renderer to build shaders beside frames without getting in their way. */
export function learnPreparation(renderer: WebGPURenderer): void {
	const compiler = renderer as unknown as Compiler;
	const { _beginPreCompile: begin, _finishPreCompile: finish, _pipelines: pipelines, backend: side } = compiler;
	// After each pause the library goes on as it began. But it would leave that behind for the next frame, too.
	compiler._beginPreCompile = (work) => {
		work.state ??= new RendererState(renderer);
		work.rest ??= rests.get(renderer) ?? work.state;
		rests.delete(renderer);
		work.state.bringBack();
		begin.call(renderer, work);
	};
	compiler._finishPreCompile = () => {
		const { rest } = compiler._precompilationState;
		finish.call(renderer);
		rest!.bringBack(); // since the beginning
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
