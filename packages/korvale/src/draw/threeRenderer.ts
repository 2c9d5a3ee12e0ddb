import { LinearSRGBColorSpace, NoToneMapping, type WebGPURenderer } from "three/webgpu";
import type { Camera } from "../cameras/index.ts";
import type { Engine } from "../engine/index.ts";
import type { Renderer } from "../engine/renderer.ts";
import { listenToUser } from "../engine/userInput.ts";
import type { Material } from "../materials/index.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";
import { rememberClearValues } from "./clearValues.ts";
import { Canvases } from "./frame/canvases.ts";
import type { LayerRenderer } from "./frame/canvasView.ts";
import type { DirtyRect } from "./frame/dirtyRect.ts";
import { frameCamera } from "./frame/frameCamera.ts";
import type { SharedResources } from "./frame/renderView.ts";
import { SceneRenderer } from "./frame/sceneRenderer.ts";
import { ViewSnapshot } from "./frame/viewSnapshot.ts";
import { type GpuCapabilities, readGpuCapabilities } from "./gpuCapabilities.ts";
import { GpuTime } from "./gpuTime.ts";
import { NoLights } from "./lights/noLights.ts";
import { ShaderBudget } from "./shaderBudget.ts";
import { EnvironmentMaps } from "./textures/environmentMaps.ts";
import { TextureCopies } from "./textures/textureCopies.ts";
import { patchCompilation } from "./threeInternals/compilation.ts";
import { patchCompute } from "./threeInternals/compute.ts";
import { countDisposals } from "./threeInternals/disposals.ts";
import { listenToErrors } from "./threeInternals/errors.ts";
import { takeOverFrames } from "./threeInternals/frames.ts";
import { MovedTransform } from "./threeInternals/movedTransform.ts";
import { patchMultiDraw } from "./threeInternals/multiDrawMesh.ts";
import { patchPartialUploads } from "./threeInternals/partialUploads.ts";
import { patchBindings } from "./threeInternals/programBindings.ts";

/** The user does something, so that changes are likely. */
const activity = ["pointermove", "pointerdown", "pointerup", "click", "wheel", "keydown", "keyup", "input", "drop", "resize"];

/** Milliseconds after which a scene that no frame has updated counts as one that isn't being drawn. */
const pauseTimeout = 500;

/**
 * Draws the scenes of one engine with three.js. How a scene is drawn says `SceneRenderer`; where and when its frames are
 * shown, `Canvases`.
 */
export class ThreeRenderer implements Renderer, LayerRenderer {
	readonly capabilities: GpuCapabilities;
	drawCalls = 0;
	inputCount = 0;
	private readonly engine: Engine;
	readonly renderer: WebGPURenderer;
	private readonly close: () => void;
	private readonly scenes = new Map<Scene, SceneRenderer>();
	private readonly canvases: Canvases;
	/** Of views that are drawn in any case. */
	private readonly snapshots = new WeakMap<Camera, ViewSnapshot>();
	private readonly compilations = new Map<Scene, Promise<void>>();
	private readonly textures: TextureCopies;
	private readonly environmentMaps: EnvironmentMaps;
	private readonly budget = new ShaderBudget();
	private readonly shared: SharedResources;
	private sweptFrame = -1;
	private readonly countFrame: () => void;
	/** The last frame in which something was drawn. */
	private drawnFrame = -1;
	private readonly gpuTime: GpuTime;
	/** Since the last scene was rendered: new shaders cost their time only then. */
	private hasDrawn = false;
	private isDisposed = false;
	private readonly following = new AbortController();

	/** `close` gives up the canvas when all else has ended. */
	constructor(engine: Engine, renderer: WebGPURenderer, context: WebGL2RenderingContext | null, close: () => void) {
		this.engine = engine;
		this.renderer = renderer;
		this.gpuTime = new GpuTime(renderer);
		this.close = close;
		const noteActivity = () => {
			this.inputCount++;
			engine.wake();
		};
		listenToUser(engine, activity, noteActivity, this.following.signal);
		this.capabilities = readGpuCapabilities(renderer, context);
		const { isSoftware, maxTextureSize } = this.capabilities;
		this.textures = new TextureCopies(renderer, { anisotropy: isSoftware ? 1 : 4, maxSize: maxTextureSize });
		this.environmentMaps = new EnvironmentMaps(renderer, this.capabilities.isSoftware);
		this.shared = {
			renderer,
			capabilities: this.capabilities,
			textures: this.textures,
			environmentMaps: this.environmentMaps,
			budget: this.budget,
			movedTransform: new MovedTransform(renderer),
		};
		this.canvases = new Canvases(engine, renderer, this, context === null);
		// Surfaces write sRGB values, straight into the canvas.
		renderer.outputColorSpace = LinearSRGBColorSpace;
		renderer.toneMapping = NoToneMapping;
		this.countFrame = takeOverFrames(renderer);
		if (context) {
			rememberClearValues(context);
			patchCompute(renderer, context);
		}
		countDisposals(renderer);
		patchMultiDraw(renderer);
		patchBindings(renderer);
		patchPartialUploads(renderer);
		patchCompilation(renderer);
		renderer.lighting.createNode = () => new NoLights();
		renderer.autoClearStencil = false; // nobody has one
	}

	setSize(width: number, height: number): void {
		this.canvases.setSize(width, height);
	}

	private rendererOf(scene: Scene): SceneRenderer {
		let sceneRenderer = this.scenes.get(scene);
		if (!sceneRenderer) {
			sceneRenderer = new SceneRenderer(this.shared, scene);
			this.scenes.set(scene, sceneRenderer);
		}
		return sceneRenderer;
	}

	beginView(canvas: HTMLCanvasElement | OffscreenCanvas): void {
		this.canvases.beginView(canvas);
	}

	finishView(): void {
		this.canvases.finishView();
	}

	endView(): void {
		this.canvases.endView();
	}

	get frameCount(): number {
		return this.canvases.frameCount;
	}

	get isWhole(): boolean {
		return this.canvases.isWhole;
	}

	render(scene: Scene, camera: Camera): void {
		const { engine } = this;
		if (this.sweptFrame !== engine.frameId) {
			this.sweptFrame = engine.frameId;
			this.textures.sweep(engine.isInFrame, this.canvases.areBusy);
		}
		const sceneRenderer = this.rendererOf(scene);
		const { view } = this.canvases;
		if (view) {
			view.add(sceneRenderer, camera);
		} else {
			this.update(sceneRenderer, camera, this.snapshotOf(camera));
			this.draw(sceneRenderer);
		}
		this.drawCalls = sceneRenderer.drawCalls;
		if (this.hasDrawn) {
			this.hasDrawn = false;
			this.budget.end();
		}
	}

	private snapshotOf(camera: Camera): ViewSnapshot {
		const snapshot = this.snapshots.get(camera) ?? new ViewSnapshot();
		this.snapshots.set(camera, snapshot);
		return snapshot;
	}

	get hasAll(): boolean {
		return !this.textures.isWaiting && !this.budget.isPreparing;
	}

	get isBehind(): boolean {
		return this.canvases.areBehind || !this.hasAll;
	}

	get isBusy(): boolean {
		return this.canvases.areBusy;
	}

	get isDozing(): boolean {
		return this.canvases.view?.isDozing === true;
	}

	get isAwake(): boolean {
		return this.engine.isAwake;
	}

	get isSlow(): boolean {
		return this.capabilities.isSoftware;
	}

	get keepsLastFrame(): boolean {
		return this.canvases.haveLastFrame;
	}

	update(sceneRenderer: SceneRenderer, camera: Camera, snapshot: ViewSnapshot): boolean {
		this.budget.begin(this.engine.isInFrame);
		if (this.isDozing) {
			// The scene skips this update while the engine dozes, but now a frame is drawn after all.
			sceneRenderer.scene._settle();
		}
		sceneRenderer.update(camera, this.engine.getAspectRatio(camera), this.canvases.width, this.canvases.height);
		if (this.engine.isInFrame) {
			sceneRenderer.lastFrame = performance.now();
		}
		this.canvases.isLarge ||= this.budget.hasNew || this.textures.hasLargeNew;
		// What is drawn in any case needs no comparison, unless parts of it find out there what they have to do.
		return (this.canvases.view === null && sceneRenderer.isPlain) || sceneRenderer.isNew(snapshot);
	}

	draw(sceneRenderer: SceneRenderer, dirtyRect?: DirtyRect): void {
		this.hasDrawn = true;
		const { renderer, engine, canvases } = this;
		if (this.drawnFrame !== engine.frameId || !engine.isInFrame) {
			this.drawnFrame = engine.frameId;
			this.countFrame();
		}
		canvases.draw(dirtyRect !== undefined, () => {
			sceneRenderer.draw((camera) => frameCamera(renderer, camera, canvases.width, canvases.height, dirtyRect), dirtyRect);
		});
		this.gpuTime.read();
	}

	get gpuFrameTime(): number | null {
		return this.gpuTime.last;
	}

	get measureGpuTime(): boolean {
		return this.gpuTime.isMeasured;
	}

	set measureGpuTime(value: boolean) {
		this.gpuTime.isMeasured = value;
	}

	/** Builds the shaders that a mesh needs, without blocking the page. */
	async compile(_material: Material, mesh: AbstractMesh): Promise<void> {
		const scene = mesh.getScene();
		let compilation = this.compilations.get(scene);
		if (!compilation) {
			// Mostly all meshes of a scene are asked for at once. One update of the scene is enough for them.
			compilation = Promise.resolve().then(() => {
				this.compilations.delete(scene);
				return this.compileScene(scene);
			});
			this.compilations.set(scene, compilation);
		}
		await compilation;
	}

	async prepare(scene: Scene): Promise<void> {
		const start = performance.now();
		this.engine.wake();
		// While frames run, new objects are compiled between them. Building all at once would hold the frames up.
		for (let sceneRenderer = this.scenes.get(scene); sceneRenderer && performance.now() - sceneRenderer.lastFrame < pauseTimeout; ) {
			if (sceneRenderer.lastFrame > start && sceneRenderer.meshes.groups.coming.length === 0 && !this.textures.isWaiting) {
				return;
			}
			await new Promise((resolve) => setTimeout(resolve, 20));
			sceneRenderer = this.scenes.get(scene);
		}
		// Whatever is wrong shows when it is drawn.
		await this.compileScene(scene).catch(() => {});
	}

	private async compileScene(scene: Scene): Promise<void> {
		const camera = scene.activeCamera;
		if (!camera || scene.isDisposed || this.isDisposed) {
			return;
		}
		const sceneRenderer = this.rendererOf(scene);
		while (!sceneRenderer.takeInSome(camera, this.engine.getAspectRatio(camera), this.canvases.width, this.canvases.height)) {
			await new Promise((resolve) => setTimeout(resolve));
			if (scene.isDisposed || this.isDisposed) {
				return;
			}
		}
		this.budget.begin(false);
		const view = sceneRenderer.update(camera, this.engine.getAspectRatio(camera), this.canvases.width, this.canvases.height);
		sceneRenderer.drawAhead(view);
		// What is outside the frustum is compiled too. three.js collects the objects before it first yields.
		const errors = await listenToErrors(() =>
			sceneRenderer.meshes.groups.withUnseen(() => this.renderer.compileAsync(view.drawn, view.drawnCamera)),
		);
		if (errors.length > 0) {
			throw new Error(`Not everything in the scene can be drawn: ${errors[0]}`);
		}
	}

	isHoldingLights(scene: Scene): boolean {
		return this.scenes.get(scene)?.lights.areHeld ?? false;
	}

	isAccumulating(scene: Scene): boolean {
		return this.scenes.get(scene)?.isAccumulating ?? false;
	}

	holdVelocity(scene: Scene, isKept: boolean): void {
		this.scenes.get(scene)?.holdVelocity(isKept);
	}

	unpack(bytes: ArrayBuffer): Promise<void> {
		return this.textures.unpack(bytes);
	}

	forgetScene(scene: Scene): void {
		this.scenes.get(scene)?.dispose();
		this.scenes.delete(scene);
	}

	wipeCaches(): void {
		for (const sceneRenderer of this.scenes.values()) {
			sceneRenderer.dispose();
		}
		this.scenes.clear();
		this.canvases.forget();
	}

	/** `givesUpCanvas` false: the same canvas is drawn on again. */
	dispose(givesUpCanvas = true): void {
		if (this.isDisposed) {
			return;
		}
		this.isDisposed = true;
		this.following.abort();
		this.wipeCaches();
		this.environmentMaps.dispose();
		this.textures.dispose();
		this.canvases.dispose();
		// The canvas is given up on purpose: no reason to report a loss.
		this.renderer.onDeviceLost = () => {};
		void this.renderer.dispose();
		if (givesUpCanvas) {
			this.close();
		}
	}
}
