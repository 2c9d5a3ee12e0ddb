// The engine owns the canvas, the frame loop and the views. The renderer lies in draw/, which `initialize` loads:
// without it everything works but drawing, in Node and in workers too.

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
	/** False: nothing of this engine is ever heard. */
	audioEngine?: boolean;
	/** Draw as many pixels as the screen has, not as the page counts. */
	adaptToDeviceRatio?: boolean;
	limitDeviceRatio?: number;
	powerPreference?: "high-performance" | "default";
	failIfMajorPerformanceCaveat?: boolean;
	/** These three are always so; taken for callers that ask for them. */
	useHighPrecisionMatrix?: boolean;
	useHighPrecisionFloats?: boolean;
	useExactSrgbConversions?: boolean;
	/** Draw with WebGPU; otherwise WebGL 2. */
	webgpu?: boolean;
}

export interface EngineView {
	target: HTMLCanvasElement;
	/** None: the scene's active camera. */
	camera?: Camera;
	enabled: boolean;
	/** Called each time this view is drawn, before it; sets the render size. */
	customResize?: (canvas: HTMLCanvasElement) => void;
	/** Called each time a new frame is shown on the canvas, which may be some frames after it was drawn. */
	onFrameShown?: () => void;
}

/** A pause longer than this (a hidden page, a breakpoint) doesn't make animations jump. */
const maxFrameTime = 1000;
/** The first frame after a rest counts like any other, without the pause: else the camera would stand still in it when it is pushed. */
const firstFrame = 1000 / 60;

export class Engine {
	readonly options: EngineOptions;
	readonly scenes: Scene[] = [];
	readonly performanceMonitor = new PerformanceMonitor();
	readonly onResizeObservable = new Observable<Engine>();
	readonly onDisposeObservable = new Observable<Engine>();
	readonly onBeginFrameObservable = new Observable<Engine>(() => this.wake());
	readonly onEndFrameObservable = new Observable<Engine>(() => this.wake());
	/** The pointer and key events now come from another element. */
	readonly onInputElementChangedObservable = new Observable<Engine>();

	views: EngineView[] = [];
	/** Render pixels × this = page pixels. A change shows after the next `resize`. */
	hardwareScalingLevel: number;
	renderEvenInBackground = true;
	/** Lets the page's own context menu open over the canvas while a camera uses the right button. */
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
	/** A loop of the present frame lets the next one wait. */
	private _mayRest = false;
	/** The next frame is the first after a rest. */
	private _isWaking = false;
	private _seenFrames = 0;
	private _frameId = 0;
	private _isInFrame = false;
	private _frameStart = 0;
	private _deltaTime = 0;
	private _activeView: EngineView | null = null;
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
		// The type of `navigator.gpu` comes only with extra declarations.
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

	/** The window may have moved to a finer screen, or the user has zoomed the page. */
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

	/** Loads the renderer. Nothing throws without it, but nothing is drawn. */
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

	/** Games listen to its keys and style it. Who has given one that is off screen knows it better than the type. */
	getRenderingCanvas(): HTMLCanvasElement | null {
		return this._canvas as HTMLCanvasElement | null;
	}

	/** Pointer and key events come from here, also while the scene is rendered on another canvas. */
	get inputElement(): HTMLElement | null {
		return this._inputElement;
	}

	set inputElement(element: HTMLElement | null) {
		if (element !== this._inputElement) {
			this._inputElement = element;
			this.onInputElementChangedObservable.notify(this);
		}
	}

	get isPointerLocked(): boolean {
		return !!globalThis.document?.pointerLockElement;
	}

	enterPointerLock(): void {
		// Refused without a user's gesture; the game goes on without the lock.
		Promise.resolve(this._inputElement?.requestPointerLock?.()).catch(() => {});
	}

	exitPointerLock(): void {
		globalThis.document?.exitPointerLock?.();
	}

	get isFullscreen(): boolean {
		return !!globalThis.document?.fullscreenElement;
	}

	exitFullscreen(): void {
		if (this.isFullscreen) {
			document.exitFullscreen().catch(() => {}); // the user was faster
		}
	}

	displayLoadingUI(): void {
		this._loadingScreen.show(this._inputElement);
	}

	hideLoadingUI(): void {
		this._loadingScreen.hide();
	}

	// ── Size ──

	/** Takes the size of the canvas on the page. A canvas that is on no page keeps the size in pixels that it has. */
	resize(): void {
		const canvas = this._canvas;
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
		// What is seen on another canvas needs this one only when there is something new: then the renderer gives it the size.
		const isSeenElsewhere = this.renderer !== null && this._activeView !== null && this._activeView.target !== canvas;
		if (canvas && !isSeenElsewhere && (canvas.width !== width || canvas.height !== height)) {
			canvas.width = width;
			canvas.height = height;
		}
		if (width === this._width && height === this._height) {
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

	/** Without `fn` all of them end. */
	stopRenderLoop(fn?: () => void): void {
		this._loops = fn ? this._loops.filter((loop) => loop !== fn) : [];
		if (this._loops.length === 0) {
			this._clock.stop();
		}
	}

	get activeRenderLoops(): ReadonlyArray<() => void> {
		return this._loops;
	}

	/** Frames a second at most; undefined: as many as the screen shows. */
	get maxFPS(): number | undefined {
		return this._clock.maxFPS;
	}

	set maxFPS(limit: number | undefined) {
		this._clock.maxFPS = limit;
	}

	/**
	 * For a page that mostly lies still, to be called in each frame: once nothing has happened for a second, the next frame comes
	 * only after a while, or when somebody wakes the engine.
	 */
	restWhenStill(): void {
		this._mayRest = true;
	}

	/** Something happens, or somebody waits for a frame: all of them count for the next second. */
	wake(): void {
		this._isWaking ||= this._clock.isResting && !this._isInFrame;
		this._clock.wake();
	}

	/** Each frame is to be looked at: something has happened a moment ago, or there are few. */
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
		this._seenFrames = frameCount;
	}

	/** Counts frames. Scenes advance once for each, however many views show them. */
	get frameId(): number {
		return this._frameId;
	}

	/** When the present frame began, in milliseconds; 0 before the first one. */
	get frameStart(): number {
		return this._frameStart;
	}

	get isInFrame(): boolean {
		return this._isInFrame;
	}

	/**
	 * Nothing has changed for a while, so that this frame of the view being drawn isn't looked at. Whatever only follows what
	 * is to be seen can wait for the next one that is: the user's doing brings it at once.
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
			this.performanceMonitor.sample(this._deltaTime);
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
			// The engine's own canvas comes last: whatever else is drawn passes through it.
			const views = this.views.filter((view) => view.enabled && view.target !== this._canvas);
			views.push(...this.views.filter((view) => view.enabled && view.target === this._canvas));
			for (const view of views.length > 0 ? views : [null]) {
				this._runView(view);
			}
		} finally {
			this._activeView = null;
			this._choosePace();
			this.endFrame();
		}
	}

	// ── Views ──

	/** The view being drawn; null outside a frame and when the canvas itself is shown. */
	get activeView(): EngineView | null {
		return this._activeView;
	}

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

	/** Sets the size of the view being drawn. Scenes call this when they begin to render. */
	prepareView(): void {
		if (this._canvas && !this._initialization) {
			WarnOnce("Nothing is drawn: call engine.initialize() and wait for it.");
		}
		const view = this._activeView;
		if (!view || this._isViewPrepared || this.isDozing) {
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
			view.target.width = width;
			view.target.height = height;
		}
		this.setSize(width, height);
	}

	/** The last frame as PNG; valid right after a render. */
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

	// ── Textures: every load by URL passes through one of these three, which may be replaced on the prototype. ──

	createTexture(url: string | null, options: TextureLoadOptions): InternalTexture {
		return textureLoading.createTexture!(this, url, options);
	}

	createCubeTexture(rootUrl: string, options: TextureLoadOptions): InternalTexture {
		return textureLoading.createCubeTexture!(this, rootUrl, options);
	}

	createRawCubeTextureFromUrl(url: string, options: TextureLoadOptions): InternalTexture {
		return textureLoading.createRawCubeTextureFromUrl!(this, url, options);
	}

	/** The next texture of this URL loads it again. */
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
			this.onInputElementChangedObservable,
		]) {
			event.clear();
		}
	}
}
