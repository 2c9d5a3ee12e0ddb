import { Scene as DrawnScene, type RenderTarget } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Scene } from "../../scene/index.ts";
import { CameraCopy } from "../cameraCopy.ts";
import { countChanges } from "../changes.ts";
import { SceneLights } from "../lights/sceneLights.ts";
import { MeshCopies } from "../scene/meshCopies.ts";
import type { WorldSphere } from "../scene/viewFrustum.ts";
import { SeenValues } from "../seenValues.ts";
import { ShaderVariant } from "../surface/shaderVariant.ts";
import type { SceneLook } from "../surface/surfaceReader.ts";
import type { DirtyRect } from "./dirtyRect.ts";
import { renderables } from "./renderables.ts";
import { renderSteps } from "./renderSteps.ts";
import type { Renderable, RenderStep, RenderView, SceneContext, SharedResources } from "./renderView.ts";
import { SceneStep } from "./sceneStep.ts";
import { SceneUniforms } from "./sceneUniforms.ts";
import type { ViewSnapshot } from "./viewSnapshot.ts";

/** What the GPU holds of one scene, and the steps by which its views are rendered. */
export class SceneRenderer implements SceneContext {
	readonly shared: SharedResources;
	readonly scene: Scene;
	readonly look: SceneLook = {
		texturesEnabled: true,
		environment: null,
		environmentStrength: 1,
		hasFog: false,
		isClipped: false,
		isWireframe: false,
		hasLogarithmicDepth: false,
		lightFlags: new ShaderVariant(),
		shadowFlags: new ShaderVariant(),
	};
	/** All that lights and shadows have asked of surfaces so far. */
	private readonly askedFlags = new ShaderVariant();
	readonly lights = new SceneLights();
	readonly meshes: MeshCopies;
	/** As it was brought up to date last. */
	view: RenderView | null = null;
	/** When a running frame has last brought it up to date. */
	lastFrame = Number.NEGATIVE_INFINITY;
	/** That its last whole frame took. */
	drawCalls = 0;
	private readonly camera: CameraCopy;
	private readonly uniforms = new SceneUniforms();
	private readonly drawn = new DrawnScene();
	private readonly kinds: Renderable[];
	private readonly steps: RenderStep[];
	private readonly sceneStep: SceneStep;
	/** Those that the present frame takes, and the targets they draw to. */
	private readonly needed: RenderStep[] = [];
	private readonly targets: (RenderTarget | null)[] = [];
	/** Noted while this scene was brought up to date. */
	private changes = 0;
	state = 0;
	/** Before the last steps there are only meshes, and nothing else changes them: as long as all that was seen stays the same. */
	private isKnown = false;
	private readonly seen = new SeenValues();
	/** Steps at the end that have something to do. */
	private readonly lastSteps: RenderStep[] = [];
	/** The version of the camera's transform in the last update. */
	private cameraVersion = -1;
	/** The last update that has changed something. Without spheres, more has changed than the transforms of a few meshes. */
	private lastChange: { from: number; to: number; spheres: readonly WorldSphere[] | null } = { from: 0, to: 0, spheres: null };

	constructor(shared: SharedResources, scene: Scene) {
		this.shared = shared;
		this.scene = scene;
		this.camera = new CameraCopy(shared.renderer);
		this.drawn.matrixWorldAutoUpdate = false;
		this.meshes = new MeshCopies(this);
		this.kinds = renderables.map((make) => make(this));
		this.drawn.add(...this.kinds.map(({ drawn }) => drawn));
		this.steps = renderSteps.map((make) => make(this));
		this.sceneStep = this.steps.find((step) => step instanceof SceneStep)!;
	}

	/** There is nothing to draw but meshes. */
	get isPlain(): boolean {
		return this.isKnown && this.lastSteps.length === 0;
	}

	/** Takes in some of the meshes that have come, in a time slice too short to block the page. True when all are there. */
	takeInSome(camera: Camera, aspect: number, width: number, height: number): boolean {
		return this.meshes.takeInSome(this.begin(camera, aspect, width, height));
	}

	/** Brings everything up to date for a frame that this camera takes. */
	update(camera: Camera, aspect: number, width: number, height: number): RenderView {
		const before = countChanges();
		const { view: previous, state } = this;
		const isSameView = previous !== null && previous.camera === camera && previous.width === width && previous.height === height;
		let view = previous;
		if (view !== null && isSameView && this.isKnown && this.seen.areSame()) {
			const hasMoved = camera.worldVersion !== this.cameraVersion;
			if (hasMoved) {
				this.camera.update(camera, aspect, width, height);
				this.state++;
			}
			for (const step of this.lastSteps) {
				step.prepare?.(view);
			}
			// Environment maps change in themselves, as all textures do.
			this.meshes.update(view, this.look.environment === null, !hasMoved);
		} else {
			view = this.begin(camera, aspect, width, height);
			for (const kind of this.kinds) {
				kind.update(view);
			}
			this.isKnown = this.seeAll(view);
			this.state++;
		}
		this.cameraVersion = camera.worldVersion;
		const changes = countChanges() - before;
		if (changes > 0) {
			const { changedBounds } = this.meshes;
			const haveMeshesMoved = this.state === state && changedBounds.changes === changes;
			this.lastChange = { from: this.changes, to: this.changes + changes, spheres: haveMeshesMoved ? changedBounds.spheres : null };
			this.changes += changes;
		}
		this.view = view;
		return view;
	}

	/** Records all that has decided about this frame, but for the meshes. False when some parts must always be asked. */
	private seeAll(view: RenderView): boolean {
		const { scene, seen, kinds, steps, meshes, sceneStep } = this;
		seen.forget();
		for (const owner of [scene, scene.clearColor, view.camera, view.camera.viewport]) {
			seen.seeWhole(owner);
		}
		seen.seeList(scene, "materials");
		this.lastSteps.length = 0;
		if (!kinds.every((kind) => kind === meshes || kind.isIdle?.(view, seen))) {
			return false;
		}
		for (const step of steps) {
			if (step === sceneStep || step.isIdle?.(view, seen)) {
				continue;
			}
			if (!step.comesAfter) {
				return false;
			}
			this.lastSteps.push(step);
		}
		return this.lights.isIdle(scene, seen) && this.uniforms.isIdle(scene, seen);
	}

	/** What all kinds depend on. */
	private begin(camera: Camera, aspect: number, width: number, height: number): RenderView {
		const { scene, drawn } = this;
		const drawnCamera = this.camera.update(camera, aspect, width, height);
		const view = { context: this, scene, camera, drawnCamera, width, height, drawn };
		this.lights.update(scene, this.look, drawnCamera);
		this.uniforms.update(scene, this.look);
		for (const step of this.steps) {
			step.prepare?.(view);
		}
		if (!scene.keepsShadowsCurrent) {
			// Games would halt for new shaders, and a flash would be over before they are there.
			const { lightFlags, shadowFlags } = this.look;
			this.askedFlags.addFlags(lightFlags);
			this.askedFlags.addFlags(shadowFlags);
			lightFlags.addFlags(this.askedFlags);
		}
		return view;
	}

	/**
	 * Tells whether a frame drawn now would look different from the snapshot. To be asked for each frame: some steps find out
	 * here what they have to do.
	 */
	isNew(snapshot: ViewSnapshot): boolean {
		const view = this.view!; // `update` comes first
		const { drawnCamera, width, height } = view;
		const { viewport } = view.camera;
		const known = snapshot.at(0);
		snapshot.begin();
		snapshot.add(this.changes);
		snapshot.add(this.meshes.revision);
		const hasChanged = snapshot.takeDifference();
		snapshot.add(width);
		snapshot.add(height);
		snapshot.addMatrix(drawnCamera.projectionMatrix);
		snapshot.addMatrix(drawnCamera.matrixWorld);
		snapshot.addAll([viewport.x, viewport.y, viewport.width, viewport.height]);
		this.lights.describe(snapshot);
		snapshot.addObject(this.drawn);
		for (const step of this.steps) {
			step.describe(view, snapshot);
		}
		const isOther = snapshot.end();
		if (isOther) {
			snapshot.dirtyRect.fill();
		} else if (hasChanged) {
			this.findDirtyRect(view, known, snapshot.dirtyRect);
		}
		return isOther || hasChanged;
	}

	/** How many pixels around an object that moves the frame changes. Null: no part of it can be redrawn alone. */
	get reach(): number | null {
		const { view, meshes } = this;
		if (!this.isKnown || view === null || meshes.groups.coming.length > 0) {
			return null;
		}
		const needed = this.lastSteps.filter((step) => step.isNeeded(view));
		return needed.every((step) => step.reach) ? Math.max(0, ...needed.map((step) => step.reach!(view))) : null;
	}

	/** Which part of the frame has changed since the scene had this number of changes. */
	private findDirtyRect(view: RenderView, known: number | undefined, dirtyRect: DirtyRect): void {
		const { from, to, spheres } = this.lastChange;
		if (!spheres || from !== known || to !== this.changes) {
			dirtyRect.fill();
			return;
		}
		for (const sphere of spheres) {
			dirtyRect.includeSphere(sphere, view.drawnCamera, view.camera.viewport);
		}
	}

	/** The last frame gets better when it is drawn again. */
	get isAccumulating(): boolean {
		const { view } = this;
		return view !== null && this.steps.some((step) => step.isAccumulating?.(view));
	}

	/** While it is held, all frames show the velocity that has led to one moment. */
	holdVelocity(isKept: boolean): void {
		for (const step of this.steps) {
			step.holdVelocity?.(isKept);
		}
	}

	/** `frame` sets the renderer's viewport to the part that the camera fills. With a dirty rect, only that is redrawn. */
	draw(frame: (camera: Camera) => void, dirtyRect?: DirtyRect): void {
		const view = this.view!; // `update` comes first
		const { renderer } = this.shared;
		const target = renderer.getRenderTarget();
		const before = renderer.info.render.drawCalls;
		this.bind();
		try {
			this.drawView(view, target, frame, dirtyRect);
		} finally {
			// Otherwise no step has drawn a texture for the shaders.
			if (!this.isPlain) {
				this.hide();
			}
		}
		if (!dirtyRect) {
			this.drawCalls = Math.max(0, renderer.info.render.drawCalls - before);
		}
	}

	private drawView(view: RenderView, target: RenderTarget | null, frame: (camera: Camera) => void, dirtyRect?: DirtyRect): void {
		if (dirtyRect) {
			const frustum = dirtyRect.narrow(view.drawnCamera, view.camera.viewport);
			if (frustum) {
				frame(view.camera);
				this.meshes.groups.withPart(frustum, () => this.sceneStep.drawPart(view));
				for (const step of this.lastSteps) {
					if (step.isNeeded(view)) {
						step.draw(view);
					}
				}
			}
		} else if (this.isPlain) {
			this.sceneStep.draw(view, frame);
		} else {
			this.drawSteps(view, target, frame);
		}
	}

	private drawSteps(view: RenderView, target: RenderTarget | null, frame: (camera: Camera) => void): void {
		const { renderer } = this.shared;
		const steps = this.needed;
		steps.length = 0;
		for (const step of this.steps) {
			if (step.isNeeded(view)) {
				steps.push(step);
			}
		}
		// Each step draws to the target that the next step reads which processes the whole frame.
		const { targets } = this;
		let next = target;
		for (let index = steps.length - 1; index >= 0; index--) {
			targets[index] = next;
			next = steps[index]!.source?.(view) ?? next;
		}
		for (let index = 0; index < steps.length; index++) {
			const step = steps[index]!;
			renderer.setRenderTarget(targets[index]!);
			if (targets[index] === target) {
				frame(view.camera);
			}
			step.draw(view);
		}
		renderer.setRenderTarget(target);
	}

	/** Does what comes before the scene itself is drawn, so that its shaders can be built as it will need them. */
	drawAhead(view: RenderView): void {
		this.bind();
		try {
			for (const step of this.steps.slice(0, this.steps.indexOf(this.sceneStep))) {
				if (step.isNeeded(view)) {
					step.draw(view);
				}
			}
		} finally {
			this.hide();
		}
	}

	/** Binds the tables of this scene for the shaders. */
	private bind(): void {
		this.uniforms.bind();
		this.lights.bind();
		for (const kind of this.kinds) {
			kind.bind?.();
		}
	}

	private hide(): void {
		for (const step of this.steps) {
			step.hide?.();
		}
	}

	dispose(): void {
		for (const part of [...this.steps, ...this.kinds, this.uniforms, this.lights]) {
			part.dispose();
		}
	}
}
