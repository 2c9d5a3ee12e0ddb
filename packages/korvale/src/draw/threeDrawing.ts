import { LinearSRGBColorSpace, NoToneMapping, Vector2, type WebGPURenderer } from "three/webgpu";
import type { Camera } from "../cameras/index.ts";
import type { Drawing } from "../engine/drawing.ts";
import type { Engine } from "../engine/index.ts";
import type { Material } from "../materials/index.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";
import { rememberClearValues } from "./clearValues.ts";
import { frameCamera } from "./frame/frameCamera.ts";
import type { Patch } from "./frame/patch.ts";
import type { Studio } from "./frame/picture.ts";
import { PictureNumbers } from "./frame/pictureNumbers.ts";
import { SceneDrawing } from "./frame/sceneDrawing.ts";
import { UnseenPictures } from "./frame/unseenPictures.ts";
import { type Painter, ViewPictures } from "./frame/viewPictures.ts";
import { GpuTime } from "./gpuTime.ts";
import { describeCard, type GraphicsCard } from "./graphicsCard.ts";
import { learnPreparation } from "./library/compilation.ts";
import { computeAside } from "./library/computeAside.ts";
import { listenToErrors } from "./library/errors.ts";
import { takeOverFrames } from "./library/frames.ts";
import { learnLists } from "./library/listedMesh.ts";
import { MovedPlace } from "./library/movedPlace.ts";
import { learnOwnPlaces } from "./library/ownPlaces.ts";
import { learnPartialUploads } from "./library/partialUploads.ts";
import { NoLights } from "./lights/noLights.ts";
import { ShaderBudget } from "./shaderBudget.ts";
import { Surroundings } from "./textures/surroundings.ts";
import { TextureCopies } from "./textures/textureCopies.ts";
import { UserActivity } from "./userActivity.ts";

type AnyCanvas = HTMLCanvasElement | OffscreenCanvas;

const canvasSize = new Vector2();

/** Milliseconds after which a scene that no frame has looked at counts as one that isn't being drawn. */
const longestPause = 500;

export class ThreeDrawing implements Drawing, Painter {
	readonly capabilities: GraphicsCard;
	drawCalls = 0;
	pictures = 0;
	isWhole = false;
	/** The one that was drawn last and may still be under way. */
	private isNextWhole = false;
	private readonly engine: Engine;
	readonly renderer: WebGPURenderer;
	private readonly close: () => void;
	private readonly scenes = new Map<Scene, SceneDrawing>();
	private views = new WeakMap<AnyCanvas, ViewPictures>();
	/** The view whose scenes are being rendered. */
	private view: ViewPictures | null = null;
	private viewCanvas: AnyCanvas | null = null;
	/** The one that was drawn last: its picture is on the engine's own canvas. */
	private shown: ViewPictures | null = null;
	/** The one whose whole picture is kept out of sight. */
	private kept: ViewPictures | null = null;
	/** Null where all is drawn on the canvas itself. */
	private readonly unseen: UnseenPictures | null;
	/**
	 * On WebGPU the library draws things and full-screen passes on the canvas past each other: what comes later covers the
	 * passes. So all is drawn beside the canvas and copied.
	 */
	private readonly isWebGPU: boolean;
	private viewedFrame = -1;
	/** The view whose picture came about out of sight last, and the frame in which it leaves the way to the others. */
	private last: ViewPictures | null = null;
	private othersFrame = -1;
	/** A view of this frame has left its picture to the next one. */
	private hasPutOff = false;
	/** The present picture needs things that the graphics card doesn't have yet. */
	private isLarge = false;
	/** The canvas must show the present picture as soon as the page goes on. */
	private isHurried = false;
	/** Of pictures that are drawn in any case. */
	private readonly numbers = new WeakMap<Camera, PictureNumbers>();
	private readonly compilations = new Map<Scene, Promise<void>>();
	private readonly textures: TextureCopies;
	private readonly surroundings: Surroundings;
	private readonly budget = new ShaderBudget();
	private readonly studio: Studio;
	private width = 1;
	private height = 1;
	private sweptFrame = -1;
	private readonly countFrame: () => void;
	/** The last frame in which something was drawn. */
	private drawnFrame = -1;
	private readonly gpuTime: GpuTime;
	/** Since the last scene was rendered: new shaders cost their time only then. */
	private hasDrawn = false;
	private isDisposed = false;
	private readonly user = new UserActivity();

	/** `close` gives up the canvas when all else has ended. */
	constructor(engine: Engine, renderer: WebGPURenderer, context: WebGL2RenderingContext | null, close: () => void) {
		this.engine = engine;
		this.renderer = renderer;
		this.gpuTime = new GpuTime(renderer);
		this.close = close;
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
		this.isWebGPU = context === null;
		this.unseen = this.isWebGPU || this.capabilities.isSoftware ? new UnseenPictures(renderer) : null;
		// Surfaces write what the screen shows, straight into the canvas.
		renderer.outputColorSpace = LinearSRGBColorSpace;
		renderer.toneMapping = NoToneMapping;
		this.countFrame = takeOverFrames(renderer);
		if (context) {
			rememberClearValues(context);
			computeAside(renderer, context);
		}
		learnLists(renderer);
		learnOwnPlaces(renderer);
		learnPartialUploads(renderer);
		learnPreparation(renderer);
		renderer.lighting.createNode = () => new NoLights();
		renderer.autoClearStencil = false; // nobody has one
	}

	setSize(width: number, height: number): void {
		this.width = width;
		this.height = height;
		this.view?.interrupt();
		if (!this.isSeenElsewhere) {
			this.fitCanvas();
		}
	}

	/** The present view shows on another canvas than the engine's own. */
	private get isSeenElsewhere(): boolean {
		return this.viewCanvas !== null && this.viewCanvas !== this.engine.getRenderingCanvas();
	}

	/** A canvas that changes its size is empty. */
	private fitCanvas(): void {
		const { width, height } = this.renderer.getSize(canvasSize);
		if (width === this.width && height === this.height) {
			return;
		}
		this.renderer.setSize(this.width, this.height, false);
		this.shown = null;
		if (!this.isSeenElsewhere) {
			this.isHurried = true;
			this.view?.spoil();
		}
	}

	private drawingOf(scene: Scene): SceneDrawing {
		let drawing = this.scenes.get(scene);
		if (!drawing) {
			drawing = new SceneDrawing(this.studio, scene);
			this.scenes.set(scene, drawing);
		}
		return drawing;
	}

	beginView(canvas: AnyCanvas): void {
		let view = this.views.get(canvas);
		if (!view) {
			view = new ViewPictures(this);
			this.views.set(canvas, view);
		}
		if (this.viewedFrame !== this.engine.frameId) {
			this.viewedFrame = this.engine.frameId;
			if (this.unseen?.beginFrame()) {
				this.pictures++;
				this.isWhole = this.isNextWhole;
				// One in which things never stand still would otherwise have all pictures.
				this.othersFrame = this.engine.views.length > 1 ? this.viewedFrame + 1 : -1;
			}
			this.hasPutOff = false;
		}
		// Other canvases keep their copy.
		this.isHurried = canvas === this.engine.getRenderingCanvas() && this.shown !== view;
		if (this.isHurried) {
			view.spoil();
		}
		const isOthersTurn = view === this.last && this.viewedFrame === this.othersFrame;
		view.begin((isOthersTurn || this.unseen?.areBusy) && !this.isHurried);
		this.isLarge = false;
		this.view = view;
		this.viewCanvas = canvas;
	}

	finishView(): void {
		if (this.view) {
			this.view.drawAll();
			this.fitCanvas();
			this.unseen?.show();
			this.isHurried = true;
		}
	}

	endView(): void {
		const { view, viewCanvas } = this;
		const engineView = this.engine.activeView;
		const copy = viewCanvas === this.engine.getRenderingCanvas() ? null : (viewCanvas as HTMLCanvasElement).getContext("2d"); // only the engine's own may be off screen
		// A canvas that was given a size, even the same one, is empty and has forgotten this.
		if (copy && copy.globalCompositeOperation !== "copy" && !this.unseen?.areBusy) {
			view?.spoil();
		}
		const isNew = view?.end();
		if (isNew) {
			this.isNextWhole = !this.textures.isWaiting && !this.budget.isPreparing;
		}
		const tell = () => engineView?.onPicture?.();
		this.hasPutOff ||= view?.isPutOff === true;
		// With WebGPU the page never waits for a picture.
		if (isNew && this.unseen && !this.isWebGPU && (this.unseen.areSlow || this.isLarge) && !this.isHurried) {
			this.unseen.bringLater(copy, tell);
			this.last = view;
		} else if (isNew) {
			this.fitCanvas();
			this.unseen?.show();
			this.pictures++;
			this.isWhole = this.isNextWhole;
			this.shown = view;
			if (copy) {
				copy.globalCompositeOperation = "copy";
				copy.drawImage(this.renderer.domElement, 0, 0, copy.canvas.width, copy.canvas.height);
			}
			tell();
		}
		this.view = this.viewCanvas = null;
	}

	render(scene: Scene, camera: Camera): void {
		const { engine } = this;
		if (this.sweptFrame !== engine.frameId) {
			this.sweptFrame = engine.frameId;
			this.textures.sweep(engine.isInFrame, this.unseen?.areBusy);
		}
		const drawing = this.drawingOf(scene);
		if (this.view) {
			this.view.add(drawing, camera);
		} else {
			this.look(drawing, camera, this.numbersOf(camera));
			this.draw(drawing);
			this.shown = null;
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

	get isBehind(): boolean {
		return this.hasPutOff || this.textures.isWaiting || this.budget.isPreparing || this.unseen?.areBusy === true;
	}

	get isDozing(): boolean {
		return this.view?.isDozing === true;
	}

	get isAwake(): boolean {
		return this.user.isRecent;
	}

	get isSlow(): boolean {
		return this.capabilities.isSoftware;
	}

	get keepsPicture(): boolean {
		const { kept, unseen } = this;
		return kept !== null && kept === this.view && !this.isSeenElsewhere && unseen!.hasSize(this.width, this.height);
	}

	look(drawing: SceneDrawing, camera: Camera, numbers: PictureNumbers): boolean {
		this.budget.begin(this.engine.isInFrame);
		if (this.isDozing) {
			// Somebody wants a picture after all, and the scene has left this out.
			drawing.scene._settle();
		}
		drawing.update(camera, this.engine.getAspectRatio(camera), this.width, this.height);
		if (this.engine.isInFrame) {
			drawing.lastFrame = performance.now();
		}
		this.isLarge ||= this.budget.hasNew || this.textures.hasLargeNew;
		// What is drawn in any case needs no comparison, unless parts of it find out there what they have to do.
		return (this.view === null && drawing.isPlain) || drawing.isNew(numbers);
	}

	draw(drawing: SceneDrawing, patch?: Patch): void {
		this.hasDrawn = true;
		const { renderer, unseen, engine } = this;
		if (this.drawnFrame !== engine.frameId || !engine.isInFrame) {
			this.drawnFrame = engine.frameId;
			this.countFrame();
		}
		const former = renderer.getRenderTarget();
		const isSingle = !this.view && this.isWebGPU && former === null;
		// WebGPU can't draw parts. What fails in the middle isn't whole.
		const keeps = this.view !== null && unseen !== null && !this.isWebGPU && !this.isSeenElsewhere;
		if (keeps) {
			this.kept = null;
		}
		if (unseen && (this.view || isSingle)) {
			renderer.setRenderTarget(unseen.open(this.isSeenElsewhere, this.width, this.height, patch !== undefined));
		} else {
			this.fitCanvas();
		}
		drawing.draw((camera) => frameCamera(renderer, camera, this.width, this.height, patch), patch);
		renderer.setRenderTarget(former);
		if (keeps) {
			this.kept = this.view;
		}
		if (isSingle) {
			this.fitCanvas();
			unseen?.show();
		}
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
		while (!drawing.takeInSome(camera, this.engine.getAspectRatio(camera), this.width, this.height)) {
			await new Promise((resolve) => setTimeout(resolve));
			if (scene.isDisposed || this.isDisposed) {
				return;
			}
		}
		this.budget.begin(false);
		const picture = drawing.update(camera, this.engine.getAspectRatio(camera), this.width, this.height);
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
		this.views = new WeakMap();
	}

	/** `givesUpCanvas` false: the same canvas is drawn on again. */
	dispose(givesUpCanvas = true): void {
		if (this.isDisposed) {
			return;
		}
		this.isDisposed = true;
		this.user.dispose();
		this.wipeCaches();
		this.surroundings.dispose();
		this.textures.dispose();
		this.unseen?.dispose();
		// The canvas is given up on purpose: no reason to report a loss.
		this.renderer.onDeviceLost = () => {};
		void this.renderer.dispose();
		if (givesUpCanvas) {
			this.close();
		}
	}
}
