import { Group } from "three/webgpu";
import type { MeshGroup } from "../scene/meshGroup.ts";
import type { ShaderBudget } from "../shaderBudget.ts";
import { prepareAs, RendererState } from "../threeInternals/compilation.ts";
import type { RenderView, SceneContext } from "./renderView.ts";

/** Those that get ready together are shown together. */
const maxAtOnce = 16;
/** Milliseconds after which objects are drawn in any case: the browser doesn't go on with shaders of pages that nobody sees. */
const waitTimeout = 2000;

/**
 * Building the shaders of new objects would block the page. So while frames run, they are compiled asynchronously, a few at
 * a time, and objects are shown when they are ready to be drawn.
 */
export class ShaderCompilation {
	/** What is being compiled. */
	private groups: readonly MeshGroup[] = [];
	private start = 0;
	private readonly budget: ShaderBudget;

	constructor({ shared }: SceneContext) {
		this.budget = shared.budget;
	}

	/** To be called with the renderer as it is for drawing the scene: shaders depend on the target they draw to. */
	begin(view: RenderView): void {
		const { coming } = view.context.meshes.groups;
		const now = performance.now();
		// Games that end take the page's timers with them.
		const isBusy = this.groups.length > 0 && now - this.start < waitTimeout * 2;
		if (coming.length === 0 || isBusy) {
			return;
		}
		const groups = coming.slice(0, maxAtOnce);
		this.groups = groups;
		this.start = now;
		this.budget.prepare(groups);
		const state = new RendererState(view.context.shared.renderer);
		setTimeout(async () => {
			if (this.groups === groups) {
				// Whatever is wrong with them shows when they are drawn.
				const isReady = compile(groups, view, state).catch(() => {});
				await Promise.race([isReady, new Promise((resolve) => setTimeout(resolve, waitTimeout))]);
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
function compile(groups: MeshGroup[], { context, drawn, drawnCamera }: RenderView, state: RendererState): Promise<void> {
	const { renderer } = context.shared;
	const container = new Group();
	container.matrixWorldAutoUpdate = false;
	return context.meshes.groups.withComing(groups, (objects) => {
		container.children = objects; // without taking them from where they belong
		prepareAs(renderer, state);
		return renderer.compileAsync(container, drawnCamera, drawn);
	});
}
