// The engine manages the canvas, the frame loop and the views. `initialize` loads the renderer, which is in draw/. Without it,
// everything but drawing works, also in Node and in workers.

import type { Camera } from "../cameras/index.ts";
import { Observable } from "../misc/observable.ts";
import { WarnOnce } from "../misc/warnOnce.ts";
import type { Scene } from "../scene/index.ts";
import type { TextureLoadOptions } from "../textures/index.ts";
import type { InternalTexture } from "../textures/internalTexture.ts";
import { FrameClock } from "./frameClock.ts";
import { LoadingScreen } from "./loadingScreen.ts";
import { PerformanceMonitor } from "./performanceMonitor.ts";
import type { Renderer } from "./renderer.ts";
import { textureLoading } from "./textureLoading.ts";

export interface EngineOptions {
	antialias?: boolean;
	/** With false, this engine never plays sounds. */
	audioEngine?: boolean;
	/** Renders with the screen's real resolution instead of that of page pixels. */
	adaptToDeviceRatio?: boolean;
	limitDeviceRatio?: number;
	powerPreference?: "high-performance" | "default";
	failIfMajorPerformanceCaveat?: boolean;
	/** Accepted for compatibility: the engine always behaves as if these were set. */
	useHighPrecisionMatrix?: boolean;
	useHighPrecisionFloats?: boolean;
	useExactSrgbConversions?: boolean;
	/** Uses WebGPU instead of WebGL 2. */
	webgpu?: boolean;
}

export interface EngineView {
	target: HTMLCanvasElement;
	/** Undefined: the scene's active camera. */
	camera?: Camera;
	enabled: boolean;
	/** Called before this view is drawn. Sets the render size. */
	customResize?: (canvas: HTMLCanvasElement) => void;
	/** Called when the canvas shows a new frame, which may be some frames after it was drawn. */
	onFrameShown?: () => void;
}

/** Milliseconds. After a longer pause (a hidden page, a breakpoint), animations don't jump. */
const maxFrameTime = 1000;
/**
 * The first frame after a rest counts as a normal frame, without the pause. Otherwise, the camera wouldn't move in it although a
 * key is pressed.
 */
const firstFrame = 1000 / 60;

/** Without a size in CSS, a canvas is as large on the page as its resolution. It keeps its size, which the next frame reads again. */
function setResolution(canvas: HTMLCanvasElement | OffscreenCanvas, width: number, height: number): void {
	const { clientWidth = 0, clientHeight } = canvas as Partial<HTMLCanvasElement>;
	canvas.width = width;
	canvas.height = height;
	if ("style" in canvas && clientWidth > 0 && (canvas.clientWidth !== clientWidth || canvas.clientHeight !== clientHeight)) {
		canvas.style.width = `${clientWidth}px`;
		canvas.style.height = `${clientHeight}px`;
	}
}

export class Engine {
	readonly options: EngineOptions;
	readonly scenes: Scene[] = [];
	readonly performanceMonitor = new PerformanceMonitor();
	readonly onResizeObservable = new Observable<Engine>();
	readonly onDisposeObservable = new Observable<Engine>();
	readonly onBeginFrameObservable = new Observable<Engine>(() => this.wake());
	readonly onEndFrameObservable = new Observable<Engine>(() => this.wake());
	/** Pointer and key events now come from another element. */
	readonly onInputElementChangedObservable = new Observable<Engine>();

	/** A render loop has thrown this error. The next frame comes all the same. */
	readonly onFrameFailedObservable = new Observable<unknown>();

	/** Scenes go on, but aren't drawn on the engine's own canvas. Other views are. */
	isOutOfSight = false;
	views: EngineView[] = [];
	/** Page pixels per render pixel. Changes take effect with the next `resize`. */
	hardwareScalingLevel: number;
	/**
	 * Render pixels per pixel of interfaces that lie over the scene, for pictures that look the same on any screen. Null: as on this
	 * page.
	 */
	interfaceScale: number | null = null;
	renderEvenInBackground = true;
	/** Allows the page's context menu over the canvas while a camera uses the right button. */
	leaveContextMenuAlone = false;

	/** Null until `initialize` has loaded it. */
	renderer: Renderer | null = null;

	private _canvas: HTMLCanvasElement | OffscreenCanvas | null;
	private _inputElement: HTMLElement | null;
	private _width = 1;
	private _height = 1;
	private _loops: (() => void)[] = [];
	private _clock = new FrameClock(
		() => this._runFrame(),
		() => this.renderEvenInBackground,
	);
	private _deviceRatio: number;
	/** A render loop of the current frame allows the next one to be delayed. */
	private _mayRest = false;
	/** The next frame is the first after a rest. */
	private _isWaking = false;
	private _seenFrames = 0;
	private _frameId = 0;
	private _isInFrame = false;
	private _frameStart = 0;
	/** The present frame only waits for the GPU to finish the last one. */
	private _isWaiting = false;
	private _deltaTime = 0;
	private _activeView: EngineView | null = null;
	private _mainView: EngineView | null = null;
	private _isViewPrepared = false;
	private _initialization: Promise<void> | null = null;
	private _isDisposed = false;
	private _loadingScreen = new LoadingScreen();

	constructor(canvas: HTMLCanvasElement | OffscreenCanvas | null, options: EngineOptions = {}) {
		this.options = options;
		this._canvas = canvas;
		this._inputElement = canvas && "addEventListener" in canvas && "style" in canvas ? canvas : null;
		this._deviceRatio = this._readDeviceRatio();
		this.hardwareScalingLevel = 1 / this._deviceRatio;
		this.resize();
	}

	static async IsWebGPUSupported(): Promise<boolean> {
		// The type of `navigator.gpu` requires additional declarations.
		const gpu = (globalThis.navigator as { gpu?: { requestAdapter(): Promise<unknown> } } | undefined)?.gpu;
		try {
			return !!(await gpu?.requestAdapter());
		} catch {
			return false;
		}
	}

	private _readDeviceRatio(): number {
		const { adaptToDeviceRatio, limitDeviceRatio = Number.POSITIVE_INFINITY } = this.options;
		return adaptToDeviceRatio ? Math.min(globalThis.devicePixelRatio ?? 1, limitDeviceRatio) : 1;
	}

	/** The window may have moved to a screen with another resolution, or the user has zoomed the page. */
	private _followScreen(): void {
		const ratio = this._readDeviceRatio();
		if (ratio !== this._deviceRatio) {
			this.hardwareScalingLevel *= this._deviceRatio / ratio;
			this._deviceRatio = ratio;
			if (this.views.length === 0) {
				this.resize();
			}
		}
	}

	/** Loads the renderer. Everything else works without it, but nothing is drawn. */
	initialize(): Promise<void> {
		this._initialization ??= this._loadDrawing();
		return this._initialization;
	}

	private async _loadDrawing(): Promise<void> {
		const { createRenderer } = await import("../draw/index.ts");
		const renderer = await createRenderer(this);
		if (this._isDisposed) {
			renderer.dispose();
			return;
		}
		renderer.setSize(this._width, this._height);
		this.renderer = renderer;
	}

	get isInitialized(): boolean {
		return this.renderer !== null;
	}

	get isDisposed(): boolean {
		return this._isDisposed;
	}

	get isWebGPU(): boolean {
		return this.options.webgpu === true;
	}

	get isWebGL(): boolean {
		return !this.isWebGPU;
	}

	get webGLVersion(): number {
		return this.isWebGL ? 2 : 0;
	}

	getClassName(): string {
		return "Engine";
	}

	getCaps(): { maxTextureSize: number; textureFormats: string[] } {
		return this.renderer?.capabilities ?? { maxTextureSize: 4096, textureFormats: [] };
	}

	// ── Canvas and input ──

	/**
	 * What shows the main view: games listen to its key events and style it. If it isn't an HTML element, the caller has passed an
	 * off-screen canvas and knows that.
	 */
	getRenderingCanvas(): HTMLCanvasElement | null {
		return this._canvas as HTMLCanvasElement | null;
	}

	/** What the engine draws on, also while all views show on other canvases. */
	get ownCanvas(): HTMLCanvasElement | OffscreenCanvas | null {
		return this._canvas;
	}

	/** Pointer and key events come from here, even while the scene is shown on another canvas. */
	get inputElement(): HTMLElement | null {
		return this._inputElement;
	}

	set inputElement(element: HTMLElement | null) {
		if (element !== this._inputElement) {
			this._inputElement = element;
			this.onInputElementChangedObservable.notify(this);
		}
	}

	/** The page of the input element, which may be in a frame. */
	private get _inputDocument(): Document | undefined {
		return this._inputElement?.ownerDocument ?? globalThis.document;
	}

	get isPointerLocked(): boolean {
		return !!this._inputDocument?.pointerLockElement;
	}

	enterPointerLock(): void {
		// Browsers refuse the lock without a user gesture. The game continues without it.
		Promise.resolve(this._inputElement?.requestPointerLock?.()).catch(() => {});
	}

	exitPointerLock(): void {
		this._inputDocument?.exitPointerLock?.();
	}

	get isFullscreen(): boolean {
		return !!this._inputDocument?.fullscreenElement;
	}

	exitFullscreen(): void {
		if (this.isFullscreen) {
			this._inputDocument!.exitFullscreen().catch(() => {}); // the user has already left it
		}
	}

	displayLoadingUI(): void {
		this._loadingScreen.show(this._inputElement);
	}

	hideLoadingUI(): void {
		this._loadingScreen.hide();
	}

	// ── Size ──

	/** Adopts the canvas's size on the page. A canvas that isn't on a page keeps its size in pixels. */
	resize(): void {
		const canvas = this.getRenderingCanvas();
		if (!canvas) {
			return;
		}
		const size = "clientWidth" in canvas && canvas.clientWidth > 0 ? this._sizeOnPage(canvas.clientWidth, canvas.clientHeight) : canvas;
		this.setSize(size.width, size.height);
	}

	/** In pixels of the view. */
	private _sizeOnPage(width: number, height: number): { width: number; height: number } {
		return {
			width: Math.max(1, Math.round(width / this.hardwareScalingLevel)),
			height: Math.max(1, Math.round(height / this.hardwareScalingLevel)),
		};
	}

	/** Sets the size of the view, in pixels. */
	setSize(width: number, height: number): void {
		const canvas = this._canvas;
		// A view on another canvas only needs this one when there is something new to draw. The renderer then resizes it.
		const isSeenElsewhere = this.renderer !== null && this._activeView !== null && this._activeView.target !== canvas;
		const isOutdated = canvas !== null && !isSeenElsewhere && (canvas.width !== width || canvas.height !== height);
		if (isOutdated) {
			setResolution(canvas, width, height);
		}
		if (width === this._width && height === this._height && !isOutdated) {
			return;
		}
		this._width = width;
		this._height = height;
		this.renderer?.setSize(width, height);
		this.wake();
		this.onResizeObservable.notify(this);
	}

	getRenderWidth(): number {
		return this._width;
	}

	getRenderHeight(): number {
		return this._height;
	}

	getAspectRatio(camera: Camera): number {
		return (this._width * camera.viewport.width) / (this._height * camera.viewport.height);
	}

	// ── Frames ──

	runRenderLoop(fn: () => void): void {
		if (!this._loops.includes(fn) && !this._isDisposed) {
			this._loops = [...this._loops, fn];
			this._clock.start();
			this.wake();
		}
	}

	/** Without `fn`, stops all loops. */
	stopRenderLoop(fn?: () => void): void {
		this._loops = fn ? this._loops.filter((loop) => loop !== fn) : [];
		if (this._loops.length === 0) {
			this._clock.stop();
		}
	}

	get activeRenderLoops(): ReadonlyArray<() => void> {
		return this._loops;
	}

	/** The maximum number of frames per second; undefined: that of the screen. */
	get maxFPS(): number | undefined {
		return this._clock.maxFPS;
	}

	set maxFPS(limit: number | undefined) {
		this._clock.maxFPS = limit;
	}

	/**
	 * To be called in each frame by a page that rarely changes. If nothing has happened for a second, the next frame is delayed
	 * until some time has passed, or `wake` is called.
	 */
	restWhenStill(): void {
		this._mayRest = true;
	}

	/** Ends the rest: for the next second, every frame is drawn. */
	wake(): void {
		this._isWaking ||= this._clock.isResting && !this._isInFrame;
		this._clock.wake();
	}

	/** Whether every frame has to be checked for changes: something has happened recently, or frames are rare anyway. */
	get isAwake(): boolean {
		return this._clock.isAwake || this._clock.isResting;
	}

	private _choosePace(): void {
		const { renderer } = this;
		const frameCount = renderer?.frameCount ?? 0;
		const isPlaying = this.scenes.some((scene) => scene.isPlaying);
		if (frameCount !== this._seenFrames || renderer?.isBehind || isPlaying || (this._clock.isResting && !this._mayRest)) {
			this.wake();
		} else if (this._mayRest) {
			this._clock.rest();
		}
		this._isWaiting = renderer?.isBusy === true && frameCount === this._seenFrames;
		this._seenFrames = frameCount;
	}

	/** Counts frames. Scenes advance once per frame, however many views show them. */
	get frameId(): number {
		return this._frameId;
	}

	/** The start time of the current frame in milliseconds; 0 before the first one. */
	get frameStart(): number {
		return this._frameStart;
	}

	get isInFrame(): boolean {
		return this._isInFrame;
	}

	/**
	 * This frame of the view isn't checked for changes: there were none for a while, the user's input comes first, or the last
	 * frame isn't finished. Work that only follows visible changes can wait for the next frame that is checked.
	 */
	get isDozing(): boolean {
		return this.renderer?.isDozing === true;
	}

	beginFrame(): void {
		const now = performance.now();
		this._deltaTime = this._frameStart === 0 ? 0 : Math.min(now - this._frameStart, this._isWaking ? firstFrame : maxFrameTime);
		this._isWaking = false;
		this._frameStart = now;
		this._frameId++;
		this._isInFrame = true;
		if (!this._clock.isResting) {
			this.performanceMonitor.sample(this._deltaTime, this._isWaiting);
		}
		this.onBeginFrameObservable.notify(this);
	}

	endFrame(): void {
		this._isInFrame = false;
		this.onEndFrameObservable.notify(this);
	}

	getDeltaTime(): number {
		return this._deltaTime;
	}

	getFps(): number {
		return this.performanceMonitor.averageFPS;
	}

	private _runFrame(): void {
		this._mayRest = false;
		this._followScreen();
		this.beginFrame();
		try {
			const views = this._listShownViews();
			this._mainView = views.at(-1) ?? null;
			for (const view of views) {
				this._runView(view);
			}
		} catch (error) {
			this.onFrameFailedObservable.notify(error);
			throw error;
		} finally {
			this._activeView = this._mainView = null;
			this._choosePace();
			this.endFrame();
		}
	}

	// ── Views ──

	/** The view that is being drawn; null outside of frames, and if there are no views but the engine's own canvas. */
	get activeView(): EngineView | null {
		return this._activeView;
	}

	/** False while one of the other views is drawn. What exists once for all of them, such as an interface, has the size of the main one. */
	get isInMainView(): boolean {
		return this._activeView === this._mainView;
	}

	/**
	 * The main view comes last: others may be drawn on its canvas first, and between frames, the pointer's position refers to its
	 * size. It is that of the engine's own canvas, to which games add views without registering it; if that is on no page, the first one.
	 */
	private _listShownViews(): readonly (EngineView | null)[] {
		const { views } = this;
		if (views.length === 0) {
			return [null];
		}
		const canvas = this.getRenderingCanvas();
		const own = canvas && canvas.clientWidth > 0 ? { target: canvas, enabled: true } : views[0]!;
		const main = views.find(({ target }) => target === canvas) ?? own;
		return [...views.filter((view) => view !== main), main].filter(({ enabled }) => enabled);
	}

	/** Shows the scene on one more canvas. In each frame, render loops run once for each view, but scenes advance only once. */
	registerView(canvas: HTMLCanvasElement, camera?: Camera): EngineView {
		this.unregisterView(canvas);
		const view: EngineView = { target: canvas, camera, enabled: true };
		this.views.push(view);
		this.wake();
		return view;
	}

	unregisterView(canvas: HTMLCanvasElement): void {
		this.views = this.views.filter((view) => view.target !== canvas);
	}

	private _runView(view: EngineView | null): void {
		this._activeView = view;
		this._isViewPrepared = false;
		const canvas = view?.target ?? this._canvas;
		if (canvas) {
			this.renderer?.beginView(canvas);
		}
		try {
			for (const loop of this._loops) {
				if (this._isDisposed) {
					return;
				}
				loop();
			}
		} finally {
			this.renderer?.endView();
		}
	}

	/** Sets the size of the view that is being drawn. Scenes call this when they start to render. */
	prepareView(): void {
		if (this._canvas && !this._initialization) {
			WarnOnce("Nothing is drawn: call engine.initialize() and wait for it.");
		}
		const view = this._activeView;
		// While something happens, a canvas may have got another size.
		if (!view || this._isViewPrepared || (this.isDozing && !this.isAwake)) {
			return;
		}
		this._isViewPrepared = true;
		if (view.customResize) {
			view.customResize(view.target);
			return;
		}
		const { clientWidth, clientHeight } = view.target;
		if (clientWidth === 0) {
			return;
		}
		const { width, height } = this._sizeOnPage(clientWidth, clientHeight);
		if (view.target.width !== width || view.target.height !== height) {
			setResolution(view.target, width, height);
		}
		this.setSize(width, height);
	}

	/** The last frame as PNG. Only valid directly after rendering. */
	async readCanvas(): Promise<Blob> {
		this.renderer?.finishView();
		const canvas = this._canvas;
		if (!canvas) {
			throw new Error("This engine can't take screenshots: it has no canvas.");
		}
		if ("convertToBlob" in canvas) {
			return canvas.convertToBlob({ type: "image/png" });
		}
		return new Promise((resolve, reject) => {
			canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error("The image could not be encoded."))), "image/png");
		});
	}

	// ── Textures: everything that is loaded by URL uses one of these three functions, which can be replaced on the prototype ──

	createTexture(url: string | null, options: TextureLoadOptions): InternalTexture {
		return textureLoading.createTexture!(this, url, options);
	}

	createCubeTexture(rootUrl: string, options: TextureLoadOptions): InternalTexture {
		return textureLoading.createCubeTexture!(this, rootUrl, options);
	}

	createRawCubeTextureFromUrl(url: string, options: TextureLoadOptions): InternalTexture {
		return textureLoading.createRawCubeTextureFromUrl!(this, url, options);
	}

	/** The next texture with this URL loads the file again. */
	removeTextureFromCache(url: string): void {
		textureLoading.removeFromCache?.(this, url);
	}

	wipeCaches(): void {
		this.renderer?.wipeCaches();
	}

	dispose(): void {
		if (this._isDisposed) {
			return;
		}
		this._isDisposed = true;
		this.stopRenderLoop();
		for (const scene of this.scenes.slice()) {
			scene.dispose();
		}
		textureLoading.forgetEngine?.(this);
		this._loadingScreen.hide();
		this.onDisposeObservable.notify(this);
		this.renderer?.dispose();
		this.renderer = null;
		this.views = [];
		this._inputElement = null;
		for (const event of [
			this.onResizeObservable,
			this.onDisposeObservable,
			this.onBeginFrameObservable,
			this.onEndFrameObservable,
			this.onFrameFailedObservable,
			this.onInputElementChangedObservable,
		]) {
			event.clear();
		}
	}
}
