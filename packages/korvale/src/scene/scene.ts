import { AnimationPlayer } from "../animations/animationPlayer.ts";
import type { Animatable, Animation } from "../animations/index.ts";
import type { Frustum } from "../cameras/frustum.ts";
import type { Camera, TargetCamera } from "../cameras/index.ts";
import type { Engine } from "../engine/index.ts";
import type { StandardMaterial } from "../materials/index.ts";
import { Color3, Color4 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import type { Plane } from "../maths/plane.ts";
import type { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh, Mesh } from "../meshes/index.ts";
import { findShownMesh } from "../meshes/levelsOfDetail.ts";
import { Observable } from "../misc/observable.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { PhysicsEngine, PhysicsPlugin } from "../physics/index.ts";
import type { PickingInfo, Ray } from "../picking/index.ts";
import type { Sprite } from "../sprites/index.ts";
import type { BaseTexture } from "../textures/index.ts";
import type { FrameStage, StageListener } from "./frameStages.ts";
import { helperScenes, lastScene } from "./lastScene.ts";
import type { Node } from "./node.ts";
import { listNames } from "./objectLists.ts";
import { SceneLists } from "./sceneLists.ts";
import { ScenePointer } from "./scenePointer.ts";
import { type MeshPredicate, service, type TrianglePredicate } from "./services.ts";
import type { TransformNode } from "./transformNode.ts";
import { startFramePass } from "./worldMatrix.ts";

/** References and internal state, not enumerable: code that iterates over a scene's values must not follow them. */
const inner = Symbol("inner");

interface SceneInner {
	engine: Engine;
	isDisposed: boolean;
	activeCamera: Camera | null;
	pointer: ScenePointer;
	player: AnimationPlayer;
	defaultMaterial: StandardMaterial | null;
	/** The engine frame in which animations were last updated. */
	advancedFrame: number;
	/** When this scene was last updated outside of the engine's frames. */
	lastAdvance: number;
	deltaTime: number;
	time: number;
	stageListeners: StageListener[];
	physics: PhysicsEngine | null;
}

export class Scene extends SceneLists {
	static readonly FOGMODE_NONE = 0;
	static readonly FOGMODE_EXP = 1;
	static readonly FOGMODE_EXP2 = 2;
	static readonly FOGMODE_LINEAR = 3;

	/** The settings of a scene as a whole: scene folders and games keep them, and agents read them. */
	static serializedFields = {
		clearColor: "color4",
		ambientColor: "color3",
		environmentTexture: "texture",
		environmentIntensity: "value",
		iblIntensity: "value",
		fogEnabled: "value",
		fogMode: "value",
		fogColor: "color3",
		fogStart: "value",
		fogEnd: "value",
		fogDensity: "value",
	} as const;

	uniqueId = NextUniqueId();
	metadata: PlainRecord | null = null;
	reservedDataStore: PlainRecord | null = null;

	/** Animations of the scene's own values. */
	animations: Animation[] = [];

	clearColor = new Color4(0.2, 0.2, 0.3, 1);
	ambientColor = new Color3(0, 0, 0);
	environmentTexture: BaseTexture | null = null;
	environmentIntensity = 1;
	iblIntensity = 1;
	fogEnabled = true;
	fogMode: number = Scene.FOGMODE_NONE;
	fogStart = 0;
	fogEnd = 1000;
	fogDensity = 0.1;
	fogColor = new Color3(0.2, 0.2, 0.3);
	clipPlane: Plane | null = null;
	readonly useRightHandedSystem = false;

	/** Clears the view before this scene is drawn. Disable it for a scene that is drawn over another one. */
	autoClear = true;
	forceWireframe = false;
	postProcessesEnabled = true;
	texturesEnabled = true;
	lightsEnabled = true;
	shadowsEnabled = true;
	/** Also updates shadow maps that are normally drawn only once, for editors, where any object may be moved. */
	keepsShadowsCurrent = false;
	renderTargetsEnabled = true;
	particlesEnabled = true;
	/** Clones of meshes burn and smoke as their sources do. Off where an editor copies the particle systems itself. */
	clonesParticles = false;
	animationsEnabled = true;

	/** Events of taps include the object under the pointer. */
	pickOnPointerUp = true;
	/** Has no effect, because the scene doesn't pick objects for these events. Exists for code that disables all three. */
	pickOnPointerDown = true;
	pickOnPointerMove = true;
	/** The pointer's position, in page pixels from the top left corner of the view. */
	pointerX = 0;
	pointerY = 0;

	/** Each frame advances by the same time, however long it took. */
	useConstantAnimationDeltaTime = false;
	/** That time, in milliseconds. */
	constantAnimationDeltaTime = 1000 / 60;
	/** Motion blur shows this part of the way since the last frame: less than 1 where films have few frames a second. */
	shutter = 1;
	/** All further frames show the same moment. */
	isStill = false;
	/** The player doesn't see it yet: until then, it stays at its first moment. */
	isUnseen = false;

	readonly onBeforeAnimationsObservable = new Observable<Scene>(() => this.getEngine().wake());
	readonly onBeforeRenderObservable = new Observable<Scene>(() => this.getEngine().wake());
	readonly onAfterRenderObservable = new Observable<Scene>(() => this.getEngine().wake());
	readonly onDisposeObservable = new Observable<Scene>();
	readonly onPointerTapObservable = new Observable<{ event: PointerEvent; pickInfo: PickingInfo | null }>();

	[inner]: SceneInner;

	constructor(engine: Engine) {
		super();
		this[inner] = {
			engine,
			isDisposed: false,
			activeCamera: null,
			pointer: new ScenePointer(this, engine),
			player: new AnimationPlayer(),
			defaultMaterial: null,
			advancedFrame: -1,
			lastAdvance: 0,
			deltaTime: 0,
			time: 0,
			stageListeners: [],
			physics: null,
		};
		engine.scenes.push(this);
		lastScene.current = this;
	}

	getClassName(): string {
		return "Scene";
	}

	getEngine(): Engine {
		return this[inner].engine;
	}

	get isDisposed(): boolean {
		return this[inner].isDisposed;
	}

	/** The material of all meshes without one. */
	get defaultMaterial(): StandardMaterial {
		this[inner].defaultMaterial ??= service("createDefaultMaterial")(this);
		return this[inner].defaultMaterial;
	}

	/** Null until physics is enabled. */
	getPhysicsEngine(): PhysicsEngine | null {
		return this[inner].physics;
	}

	/** Enables physics. Bodies start to move when Jolt is loaded: await `startPhysics` before to have them move at once. */
	enablePhysics(gravity?: Vector3 | null, plugin?: PhysicsPlugin): void {
		const own = this[inner];
		own.physics?.dispose();
		own.physics = service("createPhysicsEngine")(this, plugin);
		if (gravity) {
			own.physics.setGravity(gravity);
		}
	}

	// ── Cameras ──

	get activeCamera(): Camera | null {
		return this[inner].activeCamera;
	}

	set activeCamera(camera: Camera | null) {
		this[inner].activeCamera = camera ?? null;
	}

	/** When the active camera is removed, the first remaining one becomes active. Without a camera, nothing is drawn. */
	protected override _nodeLeft(node: Node): void {
		if (this.activeCamera === node) {
			this.activeCamera = this.cameras[0] ?? null;
		}
	}

	getViewMatrix(): Matrix {
		return this.activeCamera?.getViewMatrix() ?? new Matrix();
	}

	getProjectionMatrix(): Matrix {
		return this.activeCamera?.getProjectionMatrix() ?? new Matrix();
	}

	/** View × projection of the active camera. */
	getTransformMatrix(): Matrix {
		return this.getViewMatrix().multiply(this.getProjectionMatrix());
	}

	// ── A frame ──

	/** Updates the scene (once per frame of the engine, however many views show it) and draws one frame. */
	render(): void {
		const own = this[inner];
		if (own.isDisposed) {
			return;
		}
		const start = this._startStage();
		own.engine.prepareView();
		this.advance();
		this.onBeforeRenderObservable.notify(this);
		if (!own.isDisposed) {
			try {
				this._draw();
			} catch (error) {
				throw this._findMissingTransform(error) ?? error;
			}
			this._report("frame", start);
			this.onAfterRenderObservable.notify(this);
		}
	}

	/** The engine's last frame has shown another scene, but not this one, such as a menu that is kept for the way back. */
	get _isCovered(): boolean {
		const own = this[inner];
		return own.engine.scenes.some((scene) => scene[inner].advancedFrame > own.advancedFrame);
	}

	/** Lets time pass as in a frame, without drawing one. */
	advance(): void {
		const own = this[inner];
		const { engine } = own;
		if (engine.isInFrame && own.advancedFrame === engine.frameId) {
			return;
		}
		if (engine.isInFrame && own.advancedFrame < engine.frameId - 1 && this._isCovered) {
			// Back in a scene that was kept meanwhile: what was dragged since belonged to others.
			for (const { cameraDirection, cameraRotation } of this.cameras as Partial<TargetCamera>[]) {
				cameraDirection?.set(0, 0, 0);
				cameraRotation?.set(0, 0);
			}
		}
		own.advancedFrame = engine.frameId;
		if (this.isStill || this.isUnseen) {
			return;
		}
		const now = engine.isInFrame ? engine.frameStart : performance.now();
		const sinceLast = own.lastAdvance === 0 ? 0 : Math.min(1000, now - own.lastAdvance);
		own.lastAdvance = now;
		// A scene that wasn't rendered for a while continues where it was: only the time of the engine's last frame counts.
		const passed = engine.isInFrame ? engine.getDeltaTime() : sinceLast;
		// Where bodies move, everything keeps pace with them: a lift would otherwise throw off what stands on it.
		const deltaTime = this.useConstantAnimationDeltaTime
			? this.constantAnimationDeltaTime
			: Math.min(passed, own.physics?._maxFrameTime ?? passed);
		own.deltaTime = deltaTime;
		own.time += deltaTime;

		this.onBeforeAnimationsObservable.notify(this);
		if (this.animationsEnabled) {
			const start = this._startStage();
			own.player.advance(deltaTime);
			this._report("animations", start);
		}
		if (own.physics) {
			const start = this._startStage();
			own.physics._step(deltaTime);
			this._report("physics", start);
		}
		if (this.particlesEnabled && this.particleSystems.length > 0) {
			const start = this._startStage();
			for (const system of this.particleSystems.slice()) {
				system._advance(deltaTime / 1000);
			}
			this._report("particles", start);
		}
		for (const { sprites } of this.spriteManagers) {
			for (const sprite of sprites) {
				sprite._advance(deltaTime);
			}
		}
		for (const camera of this.cameras) {
			camera.checkInputs();
		}
	}

	private _draw(): void {
		const { engine } = this[inner];
		const activeCamera = this.activeCamera;
		const camera = engine.activeView?.camera ?? activeCamera;
		const isHidden = engine.isOutOfSight && engine.isInFrame && !engine.activeView && !this.isUnseen;
		if (!camera || isHidden) {
			return;
		}
		// Billboards, skies and scripts that use the active camera need the one of this view.
		this.activeCamera = camera;
		try {
			const start = this._startStage();
			if (engine.isDozing) {
				camera.getWorldMatrix();
			} else {
				this._settle();
			}
			camera.notifyViewChange();
			this._report("activeMeshes", start);
			const drawStart = this._startStage();
			engine.renderer?.render(this, camera);
			this._report("render", drawStart);
		} finally {
			if (this.activeCamera === camera) {
				this.activeCamera = activeCamera;
			}
		}
	}

	/** Scripts often write `mesh.position = points[i]` with one point too few, which fails only here. */
	private _findMissingTransform(cause: unknown): Error | null {
		const nodes = [...this.transformNodes, ...this.meshes, ...this.cameras, ...this.lights] as Partial<TransformNode>[];
		for (const node of nodes) {
			const missing = (["position", "rotation", "scaling"] as const).find((name) => name in node && !node[name]);
			if (missing) {
				return new Error(`The ${missing} of "${node.name}" is ${node[missing]}`, { cause });
			}
		}
		return null;
	}

	/**
	 * Updates what this frame needs of transforms: lights, skeletons, and cameras, also an active one that isn't in the scene's
	 * lists. Those of other nodes are updated when they are first read.
	 */
	_settle(): void {
		const pass = startFramePass();
		for (const light of this.lights) {
			light._refreshWorld(pass);
		}
		for (const camera of this.cameras) {
			camera._refreshWorld(pass);
		}
		this.activeCamera?._refreshWorld(pass);
		for (const skeleton of this.skeletons) {
			skeleton.prepare();
		}
	}

	/** Only measures the time if somebody listens, because in a small scene that would take longer than some stages. */
	private _startStage(): number {
		return this[inner].stageListeners.length > 0 ? performance.now() : 0;
	}

	private _report(stage: FrameStage, start: number): void {
		// Observers that were added during this stage are first notified of the next one.
		if (start > 0) {
			const passed = performance.now() - start;
			for (const listener of this[inner].stageListeners) {
				listener(stage, passed);
			}
		}
	}

	/** For measurements. Returns a function that removes the listener. */
	listenToStages(listener: StageListener): () => void {
		const own = this[inner];
		own.stageListeners = [...own.stageListeners, listener];
		return () => {
			own.stageListeners = own.stageListeners.filter((other) => other !== listener);
		};
	}

	// ── Animations ──

	/** The running animations. */
	get animatables(): Animatable[] {
		return this[inner].player.running;
	}

	/** Something changes over time, even if not in every frame: a sprite may show each of its frames for seconds. */
	get isPlaying(): boolean {
		return this.animatables.length > 0 || this.spriteManagers.some(({ sprites }) => sprites.some((sprite) => sprite.animationStarted));
	}

	/** Milliseconds by which the last frame has advanced the scene. */
	get deltaTime(): number {
		return this[inner].deltaTime;
	}

	/** Milliseconds by which all frames have advanced the scene. */
	get time(): number {
		return this[inner].time;
	}

	/** The duration of the last frame, relative to 1/60 s. */
	getAnimationRatio(): number {
		return (this.deltaTime * 60) / 1000;
	}

	/** Plays the target's own animations. Its previous ones are stopped, so that no two animations change the same property. */
	beginAnimation(target: object, from: number, to: number, loop = false, speedRatio = 1, onEnd?: () => void): Animatable {
		this.stopAnimation(target);
		const { animations } = target as { animations?: Animation[] | null };
		return this.beginDirectAnimation(target, animations ?? [], from, to, loop, speedRatio, onEnd);
	}

	/** Plays any animations on any object, even if they aren't in its list. */
	beginDirectAnimation(
		target: object,
		animations: Animation[],
		from: number,
		to: number,
		loop = false,
		speedRatio = 1,
		onEnd?: () => void,
	): Animatable {
		this[inner].engine.wake();
		return this[inner].player.begin(target, animations, { from, to, loop, speedRatio, onEnd });
	}

	/** Stops all animations of the target. Its values stay as they are. */
	stopAnimation(target: object): void {
		this[inner].player.stop(target);
	}

	stopAllAnimations(): void {
		this[inner].player.stopAll();
	}

	// ── What was drawn ──

	/**
	 * The meshes that the active camera sees, with levels of detail instead of the meshes that they replace. Only computed when
	 * this is called, because rendering doesn't need it.
	 */
	getActiveMeshes(): AbstractMesh[] {
		const camera = this.activeCamera;
		const frustum = camera?._getFrustum();
		if (!camera || !frustum) {
			return [];
		}
		const eye = camera.globalPosition;
		const seen: AbstractMesh[] = [];
		for (const mesh of this.meshes) {
			const shown = isDrawn(mesh, camera, frustum) ? findShownMesh(mesh, eye) : null;
			if (shown) {
				seen.push(shown.isBlocked ? shown : mesh); // an instance is visible even if its source isn't
			}
		}
		return seen;
	}

	getActiveIndices(meshes = this.getActiveMeshes()): number {
		return meshes.reduce((sum, mesh) => sum + mesh.getTotalIndices(), 0);
	}

	getActiveBones(meshes = this.getActiveMeshes()): number {
		const skeletons = new Set(meshes.map((mesh) => mesh.skeleton));
		return [...skeletons].reduce((sum, skeleton) => sum + (skeleton?.bones.length ?? 0), 0);
	}

	getActiveParticles(): number {
		return this.particleSystems.reduce((sum, system) => sum + (system.getActiveCount?.() ?? 0), 0);
	}

	getTotalVertices(): number {
		return this.meshes.reduce((sum, mesh) => sum + mesh.getTotalVertices(), 0);
	}

	/** All textures and geometry are loaded, or have failed. */
	isReady(): boolean {
		return (
			this.textures.every((texture) => texture.isReady() || texture.loadingError) &&
			this.meshes.every((mesh) => (mesh as { delayLoadState?: number }).delayLoadState !== 2) // Mesh.DELAYLOADSTATE_LOADING
		);
	}

	/** Resolves when everything is ready, including shaders, so that the next frame is complete. */
	async whenReadyAsync(): Promise<void> {
		while (!this.isReady() && !this.isDisposed) {
			await new Promise((resolve) => setTimeout(resolve, 20));
		}
		await this.getEngine().renderer?.prepare?.(this);
	}

	// ── Picking, in page pixels from the top left corner of the view ──

	/**
	 * The nearest hit. With a predicate, only that decides which meshes are tested; otherwise these are all pickable, visible and
	 * enabled ones.
	 */
	pick(x: number, y: number, predicate?: MeshPredicate, trianglePredicate?: TrianglePredicate, camera?: Camera | null): PickingInfo {
		return this.pickWithRay(this.createPickingRay(x, y, camera), predicate, trianglePredicate);
	}

	pickSprite(x: number, y: number, predicate?: (sprite: Sprite) => boolean, camera?: Camera | null): PickingInfo {
		return service("pickSprite")(this, x, y, predicate, camera);
	}

	pickWithRay(ray: Ray, predicate?: MeshPredicate, trianglePredicate?: TrianglePredicate): PickingInfo {
		return service("pickWithRay")(this, ray, predicate, trianglePredicate);
	}

	multiPick(x: number, y: number, predicate?: MeshPredicate): PickingInfo[] {
		return service("multiPickWithRay")(this, this.createPickingRay(x, y), predicate);
	}

	createPickingRay(x: number, y: number, camera?: Camera | null): Ray {
		return service("createPickingRay")(this, x, y, camera ?? this.activeCamera);
	}

	// ── For viewers ──

	/** Replaces the active camera by one that orbits the whole scene, and adds a light if there is none. */
	createDefaultCameraAndLight(): void {
		service("createDefaultCameraAndLight")(this);
	}

	createDefaultEnvironment(options?: PlainRecord): PlainRecord {
		return service("createDefaultEnvironment")(this, options);
	}

	createDefaultSkybox(texture: BaseTexture, options?: PlainRecord): Mesh {
		return service("createDefaultSkybox")(this, texture, options);
	}

	dispose(): void {
		const own = this[inner];
		if (own.isDisposed) {
			return;
		}
		own.isDisposed = true;
		try {
			this.onDisposeObservable.notify(this);
		} finally {
			this._release();
		}
	}

	private _release(): void {
		const own = this[inner];
		own.player.stopAll(true);
		own.physics?.dispose();
		own.pointer.dispose();
		// Nodes are disposed first, with their children. In reverse order, because removing from the end of a long list is fast.
		for (const list of [this.rootNodes, ...listNames.toReversed().map((name) => this[name])] as { dispose(): void }[][]) {
			for (let object = list.at(-1); object; object = list.at(-1)) {
				const count = list.length;
				object.dispose();
				if (list.length === count) {
					list.pop();
				}
			}
		}
		this._treeChanges.forget();
		own.activeCamera = null;
		own.engine.renderer?.forgetScene(this);
		const index = own.engine.scenes.indexOf(this);
		if (index >= 0) {
			own.engine.scenes.splice(index, 1);
		}
		if (lastScene.current === this) {
			lastScene.current = own.engine.scenes.findLast((scene) => !helperScenes.has(scene)) ?? null;
		}
		for (const event of [
			this.onBeforeAnimationsObservable,
			this.onBeforeRenderObservable,
			this.onAfterRenderObservable,
			this.onDisposeObservable,
			this.onPointerTapObservable,
		]) {
			event.clear();
		}
	}
}

function isDrawn(mesh: AbstractMesh, camera: Camera, frustum: Frustum): boolean {
	return (
		mesh.isVisible &&
		!mesh.isBlocked &&
		mesh.visibility > 0 &&
		(mesh.layerMask & camera.layerMask) !== 0 &&
		mesh.getTotalVertices() > 0 &&
		mesh.isEnabled() &&
		(mesh.alwaysSelectAsActiveMesh || frustum.touchesMesh(mesh))
	);
}
