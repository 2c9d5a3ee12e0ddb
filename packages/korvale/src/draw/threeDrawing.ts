import { LinearSRGBColorSpace, NoToneMapping, type WebGPURenderer } from "three/webgpu";
import type { Camera } from "../cameras/index.ts";
import type { Drawing } from "../engine/drawing.ts";
import type { Engine } from "../engine/index.ts";
import type { Material } from "../materials/index.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";
import { rememberClearValues } from "./clearValues.ts";
import { Canvases } from "./frame/canvases.ts";
import { frameCamera } from "./frame/frameCamera.ts";
import type { Patch } from "./frame/patch.ts";
import type { Studio } from "./frame/picture.ts";
import { PictureNumbers } from "./frame/pictureNumbers.ts";
import { SceneDrawing } from "./frame/sceneDrawing.ts";
import type { Painter } from "./frame/viewPictures.ts";
import { GpuTime } from "./gpuTime.ts";
import { describeCard, type GraphicsCard } from "./graphicsCard.ts";
import { learnPreparation } from "./library/compilation.ts";
import { computeAside } from "./library/computeAside.ts";
import { listenToErrors } from "./library/errors.ts";
import { takeOverFrames } from "./library/frames.ts";
import { learnLists } from "./library/listedMesh.ts";
import { countLosses } from "./library/losses.ts";
import { MovedPlace } from "./library/movedPlace.ts";
import { learnOwnPlaces } from "./library/ownPlaces.ts";
import { learnPartialUploads } from "./library/partialUploads.ts";
import { NoLights } from "./lights/noLights.ts";
import { ShaderBudget } from "./shaderBudget.ts";
import { Surroundings } from "./textures/surroundings.ts";
import { TextureCopies } from "./textures/textureCopies.ts";
import { followUser } from "./userActivity.ts";

/** Milliseconds after which a scene that no frame has looked at counts as one that isn't being drawn. */
const longestPause = 500;

/**
 * Draws the scenes of one engine with the library's renderer. How a scene is drawn says `SceneDrawing`; where and when its
 * pictures are seen, `Canvases`.
 */
export class ThreeDrawing implements Drawing, Painter {
	readonly capabilities: GraphicsCard;
	drawCalls = 0;
	private readonly engine: Engine;
	readonly renderer: WebGPURenderer;
	private readonly close: () => void;
	private readonly scenes = new Map<Scene, SceneDrawing>();
	private readonly canvases: Canvases;
	/** Of pictures that are drawn in any case. */
	private readonly numbers = new WeakMap<Camera, PictureNumbers>();
	private readonly compilations = new Map<Scene, Promise<void>>();
	private readonly textures: TextureCopies;
	private readonly surroundings: Surroundings;
	private readonly budget = new ShaderBudget();
	private readonly studio: Studio;
	private sweptFrame = -1;
	private readonly countFrame: () => void;
	/** The last frame in which something was drawn. */
	private drawnFrame = -1;
	private readonly gpuTime: GpuTime;
	/** Since the last scene was rendered: new shaders cost their time only then. */
	private hasDrawn = false;
	private isDisposed = false;
	private readonly stopFollowingUser: () => void;

	/** `close` gives up the canvas when all else has ended. */
	constructor(engine: Engine, renderer: WebGPURenderer, context: WebGL2RenderingContext | null, close: () => void) {
		this.engine = engine;
		this.renderer = renderer;
		this.gpuTime = new GpuTime(renderer);
		this.close = close;
		this.stopFollowingUser = followUser(() => engine.wake());
		this.capabilities = describeCard(renderer, context);
		const { isSoftware, maxTextureSize } = this.capabilities;
		this.textures = new TextureCopies(renderer, { anisotropy: isSoftware ? 1 : 4, largest: maxTextureSize });
		this.surroundings = new Surroundings(renderer, this.capabilities.isSoftware);
		this.studio = {
			renderer,
			card: this.capabilities,
			textures: this.textures,
			surroundings: this.surroundings,
			budget: this.budget,
			movedPlace: new MovedPlace(renderer),
		};
		this.canvases = new Canvases(engine, renderer, this, context === null);
		// Surfaces write what the screen shows, straight into the canvas.
		renderer.outputColorSpace = LinearSRGBColorSpace;
		renderer.toneMapping = NoToneMapping;
		this.countFrame = takeOverFrames(renderer);
		if (context) {
			rememberClearValues(context);
			computeAside(renderer, context);
		}
		countLosses(renderer);
		learnLists(renderer);
		learnOwnPlaces(renderer);
		learnPartialUploads(renderer);
		learnPreparation(renderer);
		renderer.lighting.createNode = () => new NoLights();
		renderer.autoClearStencil = false; // nobody has one
	}

	setSize(width: number, height: number): void {
		this.canvases.setSize(width, height);
	}

	private drawingOf(scene: Scene): SceneDrawing {
		let drawing = this.scenes.get(scene);
		if (!drawing) {
			drawing = new SceneDrawing(this.studio, scene);
			this.scenes.set(scene, drawing);
		}
		return drawing;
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

	get pictures(): number {
		return this.canvases.pictures;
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
		const drawing = this.drawingOf(scene);
		const { view } = this.canvases;
		if (view) {
			view.add(drawing, camera);
		} else {
			this.look(drawing, camera, this.numbersOf(camera));
			this.draw(drawing);
		}
		this.drawCalls = drawing.drawCalls;
		if (this.hasDrawn) {
			this.hasDrawn = false;
			this.budget.end();
		}
	}

	private numbersOf(camera: Camera): PictureNumbers {
		const numbers = this.numbers.get(camera) ?? new PictureNumbers();
		this.numbers.set(camera, numbers);
		return numbers;
	}

	get hasAll(): boolean {
		return !this.textures.isWaiting && !this.budget.isPreparing;
	}

	get isBehind(): boolean {
		return this.canvases.areBehind || !this.hasAll;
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

	get keepsPicture(): boolean {
		return this.canvases.haveLastPicture;
	}

	look(drawing: SceneDrawing, camera: Camera, numbers: PictureNumbers): boolean {
		this.budget.begin(this.engine.isInFrame);
		if (this.isDozing) {
			// Somebody wants a picture after all, and the scene has left this out.
			drawing.scene._settle();
		}
		drawing.update(camera, this.engine.getAspectRatio(camera), this.canvases.width, this.canvases.height);
		if (this.engine.isInFrame) {
			drawing.lastFrame = performance.now();
		}
		this.canvases.isLarge ||= this.budget.hasNew || this.textures.hasLargeNew;
		// What is drawn in any case needs no comparison, unless parts of it find out there what they have to do.
		return (this.canvases.view === null && drawing.isPlain) || drawing.isNew(numbers);
	}

	draw(drawing: SceneDrawing, patch?: Patch): void {
		this.hasDrawn = true;
		const { renderer, engine, canvases } = this;
		if (this.drawnFrame !== engine.frameId || !engine.isInFrame) {
			this.drawnFrame = engine.frameId;
			this.countFrame();
		}
		canvases.draw(patch !== undefined, () => {
			drawing.draw((camera) => frameCamera(renderer, camera, canvases.width, canvases.height, patch), patch);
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

	/** Builds the shaders that a mesh needs, beside the page's other work. */
	async compile(_material: Material, mesh: AbstractMesh): Promise<void> {
		const scene = mesh.getScene();
		let compilation = this.compilations.get(scene);
		if (!compilation) {
			// Mostly all meshes of a scene are asked for at once. One look at the scene is enough for them.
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
		// While frames run, things get ready beside them. Building all at once would hold them up.
		for (let drawing = this.scenes.get(scene); drawing && performance.now() - drawing.lastFrame < longestPause; ) {
			if (drawing.lastFrame > start && drawing.meshes.coming.length === 0 && !this.textures.isWaiting) {
				return;
			}
			await new Promise((resolve) => setTimeout(resolve, 20));
			drawing = this.scenes.get(scene);
		}
		// Whatever is wrong shows when it is drawn.
		await this.compileScene(scene).catch(() => {});
	}

	private async compileScene(scene: Scene): Promise<void> {
		const camera = scene.activeCamera;
		if (!camera || scene.isDisposed || this.isDisposed) {
			return;
		}
		const drawing = this.drawingOf(scene);
		while (!drawing.takeInSome(camera, this.engine.getAspectRatio(camera), this.canvases.width, this.canvases.height)) {
			await new Promise((resolve) => setTimeout(resolve));
			if (scene.isDisposed || this.isDisposed) {
				return;
			}
		}
		this.budget.begin(false);
		const picture = drawing.update(camera, this.engine.getAspectRatio(camera), this.canvases.width, this.canvases.height);
		drawing.drawAhead(picture);
		// What the camera doesn't see yet is prepared too. The library looks at this before its first pause.
		const errors = await listenToErrors(() =>
			drawing.meshes.withUnseen(() => this.renderer.compileAsync(picture.drawn, picture.drawnCamera)),
		);
		if (errors.length > 0) {
			throw new Error(`Not everything in the scene can be drawn: ${errors[0]}`);
		}
	}

	isGathering(scene: Scene): boolean {
		return this.scenes.get(scene)?.isGathering ?? false;
	}

	keepMovement(scene: Scene, isKept: boolean): void {
		this.scenes.get(scene)?.keepMovement(isKept);
	}

	unpack(bytes: ArrayBuffer): Promise<void> {
		return this.textures.unpack(bytes);
	}

	forgetScene(scene: Scene): void {
		this.scenes.get(scene)?.dispose();
		this.scenes.delete(scene);
	}

	wipeCaches(): void {
		for (const drawing of this.scenes.values()) {
			drawing.dispose();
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
		this.stopFollowingUser();
		this.wipeCaches();
		this.surroundings.dispose();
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
