import { Scene as DrawnScene, type RenderTarget } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Scene } from "../../scene/index.ts";
import { CameraCopy } from "../cameraCopy.ts";
import { countChanges } from "../changes.ts";
import { SceneLights } from "../lights/sceneLights.ts";
import { MeshCopies } from "../scene/meshCopies.ts";
import type { Ball } from "../scene/view.ts";
import { SeenValues } from "../seenValues.ts";
import type { SceneLook } from "../surface/surfaceReader.ts";
import { SurfaceShape } from "../surface/surfaceShape.ts";
import { drawnKinds } from "./drawnKinds.ts";
import type { Patch } from "./patch.ts";
import type { DrawnKind, Picture, PictureStep, Stage, Studio } from "./picture.ts";
import type { PictureNumbers } from "./pictureNumbers.ts";
import { pictureSteps } from "./pictureSteps.ts";
import { SceneAir } from "./sceneAir.ts";
import { SceneStep } from "./sceneStep.ts";

/** What the graphics card holds of one scene, and the steps by which pictures of it are made. */
export class SceneDrawing implements Stage {
	readonly studio: Studio;
	readonly scene: Scene;
	readonly look: SceneLook = {
		texturesEnabled: true,
		environment: null,
		environmentStrength: 1,
		hasFog: false,
		isClipped: false,
		isWireframe: false,
		hasEvenDepth: false,
		hasLightMasks: false,
		lightFlags: new SurfaceShape(),
		shadowFlags: new SurfaceShape(),
	};
	readonly lights = new SceneLights();
	readonly meshes: MeshCopies;
	/** As it was looked at last. */
	picture: Picture | null = null;
	/** When a running frame has looked at it last. */
	lastFrame = Number.NEGATIVE_INFINITY;
	/** That its last whole picture took. */
	drawCalls = 0;
	private readonly camera: CameraCopy;
	private readonly air = new SceneAir();
	private readonly drawn = new DrawnScene();
	private readonly kinds: DrawnKind[];
	private readonly steps: PictureStep[];
	private readonly sceneStep: SceneStep;
	/** Those that the present picture takes, and where they draw to. */
	private readonly needed: PictureStep[] = [];
	private readonly targets: (RenderTarget | null)[] = [];
	/** Noted while this scene was brought up to date. */
	private changes = 0;
	state = 0;
	/** Before the last steps there are only meshes, and nothing else changes them: as long as all that was seen stays the same. */
	private isKnown = false;
	private readonly seen = new SeenValues();
	/** Steps at the end that have something to do. */
	private readonly lastSteps: PictureStep[] = [];
	/** The place from which the camera has looked last. */
	private cameraVersion = -1;
	/** The last update that has changed something. Without places, more has changed than where a few meshes stand. */
	private lastChange: { from: number; to: number; places: readonly Ball[] | null } = { from: 0, to: 0, places: null };

	constructor(studio: Studio, scene: Scene) {
		this.studio = studio;
		this.scene = scene;
		this.camera = new CameraCopy(studio.renderer);
		this.drawn.matrixWorldAutoUpdate = false;
		this.meshes = new MeshCopies(this);
		this.kinds = drawnKinds.map((make) => make(this));
		this.drawn.add(...this.kinds.map(({ drawn }) => drawn));
		this.steps = pictureSteps.map((make) => make(this));
		this.sceneStep = this.steps.find((step) => step instanceof SceneStep)!;
	}

	/** There is nothing to draw but meshes. */
	get isPlain(): boolean {
		return this.isKnown && this.lastSteps.length === 0;
	}

	/** Takes in some of the meshes that have come, in a moment too short to hold up the page. True when all are there. */
	takeInSome(camera: Camera, aspect: number, width: number, height: number): boolean {
		return this.meshes.takeInSome(this.begin(camera, aspect, width, height));
	}

	/** Brings everything up to date for a picture that this camera takes. */
	update(camera: Camera, aspect: number, width: number, height: number): Picture {
		const before = countChanges();
		const { picture: former, state } = this;
		const isSameView = former !== null && former.camera === camera && former.width === width && former.height === height;
		let picture = former;
		if (picture !== null && isSameView && this.isKnown && this.seen.areSame()) {
			const hasMoved = camera.worldVersion !== this.cameraVersion;
			if (hasMoved) {
				this.camera.update(camera, aspect, width, height);
				this.state++;
			}
			for (const step of this.lastSteps) {
				step.prepare?.(picture);
			}
			// Surroundings change in themselves, as all textures do.
			this.meshes.update(picture, this.look.environment === null, !hasMoved);
		} else {
			picture = this.begin(camera, aspect, width, height);
			for (const kind of this.kinds) {
				kind.update(picture);
			}
			this.isKnown = this.seeAll(picture);
			this.state++;
		}
		this.cameraVersion = camera.worldVersion;
		const changes = countChanges() - before;
		if (changes > 0) {
			const { moves } = this.meshes;
			const haveMeshesMoved = this.state === state && moves.changes === changes;
			this.lastChange = { from: this.changes, to: this.changes + changes, places: haveMeshesMoved ? moves.places : null };
			this.changes += changes;
		}
		this.picture = picture;
		return picture;
	}

	/** Lets all be seen that has decided about this picture, but for the meshes. False when some parts must always be asked. */
	private seeAll(picture: Picture): boolean {
		const { scene, seen, kinds, steps, meshes, sceneStep } = this;
		seen.forget();
		for (const owner of [scene, scene.clearColor, picture.camera, picture.camera.viewport]) {
			seen.seeWhole(owner);
		}
		seen.seeList(scene, "materials");
		this.lastSteps.length = 0;
		if (!kinds.every((kind) => kind === meshes || kind.rests?.(picture, seen))) {
			return false;
		}
		for (const step of steps) {
			if (step === sceneStep || step.rests?.(picture, seen)) {
				continue;
			}
			if (!step.comesAfter) {
				return false;
			}
			this.lastSteps.push(step);
		}
		return this.lights.rests(scene, seen) && this.air.rests(scene, seen);
	}

	/** What all kinds look at. */
	private begin(camera: Camera, aspect: number, width: number, height: number): Picture {
		const { scene, drawn } = this;
		const drawnCamera = this.camera.update(camera, aspect, width, height);
		const picture = { stage: this, scene, camera, drawnCamera, width, height, drawn };
		this.lights.update(scene, this.look, drawnCamera);
		this.air.update(scene, this.look);
		for (const step of this.steps) {
			step.prepare?.(picture);
		}
		return picture;
	}

	/**
	 * Tells whether a picture taken now looks different from the one that the numbers describe. To be asked for each picture:
	 * some steps find out here what they have to do.
	 */
	isNew(numbers: PictureNumbers): boolean {
		const picture = this.picture!; // everybody looks first
		const { drawnCamera, width, height } = picture;
		const { viewport } = picture.camera;
		const known = numbers.at(0);
		numbers.begin();
		numbers.add(this.changes);
		numbers.add(this.meshes.revision);
		const hasChanged = numbers.split();
		numbers.add(width);
		numbers.add(height);
		numbers.addMatrix(drawnCamera.projectionMatrix);
		numbers.addMatrix(drawnCamera.matrixWorld);
		numbers.addAll([viewport.x, viewport.y, viewport.width, viewport.height]);
		this.lights.describe(numbers);
		numbers.addObject(this.drawn);
		for (const step of this.steps) {
			step.describe(picture, numbers);
		}
		const isOther = numbers.end();
		if (isOther) {
			numbers.patch.fill();
		} else if (hasChanged) {
			this.findPatch(picture, known, numbers.patch);
		}
		return isOther || hasChanged;
	}

	/** How many pixels beyond a thing that moves the picture changes. Null: no part of it can be drawn alone. */
	get reach(): number | null {
		const { picture, meshes } = this;
		if (!this.isKnown || picture === null || meshes.coming.length > 0) {
			return null;
		}
		const needed = this.lastSteps.filter((step) => step.isNeeded(picture));
		return needed.every((step) => step.reach) ? Math.max(0, ...needed.map((step) => step.reach!(picture))) : null;
	}

	/** Which part of the picture has changed since the scene had this number of changes. */
	private findPatch(picture: Picture, known: number | undefined, patch: Patch): void {
		const { from, to, places } = this.lastChange;
		if (!places || from !== known || to !== this.changes) {
			patch.fill();
			return;
		}
		for (const place of places) {
			patch.includeBall(place, picture.drawnCamera, picture.camera.viewport);
		}
	}

	/** The last picture gets better when it is drawn again. */
	get isGathering(): boolean {
		const { picture } = this;
		return picture !== null && this.steps.some((step) => step.isGathering?.(picture));
	}

	/** While it is kept, all pictures show the movement that has led to one moment. */
	keepMovement(isKept: boolean): void {
		for (const step of this.steps) {
			step.keepMovement?.(isKept);
		}
	}

	/** `frame` tells the renderer which part of its present target the camera fills. With a patch, only that is drawn anew. */
	draw(frame: (camera: Camera) => void, patch?: Patch): void {
		const picture = this.picture!; // everybody looks first
		const { renderer } = this.studio;
		const target = renderer.getRenderTarget();
		const before = renderer.info.render.drawCalls;
		this.show();
		try {
			this.drawPicture(picture, target, frame, patch);
		} finally {
			this.hide();
		}
		if (!patch) {
			this.drawCalls = Math.max(0, renderer.info.render.drawCalls - before);
		}
	}

	private drawPicture(picture: Picture, target: RenderTarget | null, frame: (camera: Camera) => void, patch?: Patch): void {
		if (patch) {
			const looking = patch.look(picture.drawnCamera, picture.camera.viewport);
			if (looking) {
				frame(picture.camera);
				this.meshes.withPart(looking, () => this.sceneStep.drawPart(picture));
				for (const step of this.lastSteps) {
					if (step.isNeeded(picture)) {
						step.draw(picture);
					}
				}
			}
		} else if (this.isPlain) {
			this.sceneStep.draw(picture, frame);
		} else {
			this.drawSteps(picture, target, frame);
		}
	}

	private drawSteps(picture: Picture, target: RenderTarget | null, frame: (camera: Camera) => void): void {
		const { renderer } = this.studio;
		const steps = this.needed;
		steps.length = 0;
		for (const step of this.steps) {
			if (step.isNeeded(picture)) {
				steps.push(step);
			}
		}
		// Each step draws to where the next one reads that changes the whole picture.
		const { targets } = this;
		let next = target;
		for (let index = steps.length - 1; index >= 0; index--) {
			targets[index] = next;
			next = steps[index]!.source?.(picture) ?? next;
		}
		for (let index = 0; index < steps.length; index++) {
			const step = steps[index]!;
			renderer.setRenderTarget(targets[index]!);
			if (targets[index] === target) {
				frame(picture.camera);
			}
			step.draw(picture);
		}
		renderer.setRenderTarget(target);
	}

	/** Does what comes before the scene itself is drawn, so that its shaders can be built as it will need them. */
	drawAhead(picture: Picture): void {
		this.show();
		try {
			for (const step of this.steps.slice(0, this.steps.indexOf(this.sceneStep))) {
				if (step.isNeeded(picture)) {
					step.draw(picture);
				}
			}
		} finally {
			this.hide();
		}
	}

	/** Lets the shaders read the values of this scene. */
	private show(): void {
		this.air.show();
		this.lights.show();
		for (const kind of this.kinds) {
			kind.show?.();
		}
	}

	private hide(): void {
		for (const step of this.steps) {
			step.hide?.();
		}
	}

	dispose(): void {
		for (const part of [...this.steps, ...this.kinds, this.air, this.lights]) {
			part.dispose();
		}
	}
}
