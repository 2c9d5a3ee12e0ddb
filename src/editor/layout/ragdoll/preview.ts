import {
	ArcRotateCamera,
	type AssetContainer,
	CascadedShadowGenerator,
	Color3,
	createHelperScene,
	DirectionalLight,
	Engine,
	type Mesh,
	MeshBuilder,
	PBRMaterial,
	PhysicsAggregate,
	PhysicsShapeType,
	PhysicsViewer,
	Ragdoll,
	type RagdollBodyConfiguration,
	type Scene,
	type Skeleton,
	Texture,
	TransformNode,
	Vector3,
} from "korvale";
import { applyRagdollJointLimits } from "korvale-editor-tools";
import { convertGltfToLeftHanded } from "../../../loader/left-handed/convert.ts";
import { readModel } from "../../../loader/read-model.ts";
import { getProjectAssetsRootUrl } from "../../../tools/project-configuration.ts";
import { enablePhysics } from "../../../tools/scene/physics.ts";

/** Frames after the last change: until then textures have loaded and the camera has stopped. */
const restless = 180;
/** In centimetres a second. Slower bodies lie still. */
const slowest = 1;

/** A scene in which one character falls, with an engine of its own. */
export class RagdollPreview {
	readonly scene: Scene;
	readonly camera: ArcRotateCamera;
	readonly ground: Mesh;
	/** The parent of the whole model. */
	readonly scalingNode: TransformNode;
	container: AssetContainer | null = null;
	ragdoll: Ragdoll | null = null;

	private readonly _viewer: PhysicsViewer;
	/** While a character is falling: its initial position, and that in the previous frame. */
	private _fall: { start: Vector3; last: Vector3 } | null = null;
	private readonly _shadows: CascadedShadowGenerator;
	private _frames = restless;
	private _isVisible = true;
	private readonly _observers: { disconnect(): void }[] = [];

	private constructor(
		readonly engine: Engine,
		canvas: HTMLCanvasElement,
	) {
		const scene = createHelperScene(engine);
		this.scene = scene;
		this.camera = new ArcRotateCamera("camera", Math.PI * 0.25, Math.PI * 0.25, 10, Vector3.Zero(), scene);
		this.camera.attachControl(true);
		enablePhysics(scene);
		const light = new DirectionalLight("light", new Vector3(-1, -2, -1), scene);
		this._shadows = new CascadedShadowGenerator(1024, light);
		this._shadows.lambda = 1;
		this._shadows.usePercentageCloserFiltering = true;
		// There is no other light, and in a black shadow nothing can be seen of a body.
		this._shadows.darkness = 0.5;
		this.ground = MeshBuilder.CreateGround("ground", { width: 1024, height: 1024 }, scene);
		this.ground.receiveShadows = true;
		new PhysicsAggregate(this.ground, PhysicsShapeType.BOX, { restitution: 0.5 });
		const material = new PBRMaterial("ground", scene);
		Object.assign(material, { roughness: 1, metallic: 0, albedoColor: new Color3(0.35, 0.35, 0.35) });
		this.ground.material = material;
		this.scalingNode = new TransformNode("scalingNode", scene);
		this._viewer = new PhysicsViewer(scene);

		const resize = new ResizeObserver(() => {
			engine.resize();
			this.wake();
		});
		resize.observe(canvas);
		const visibility = new IntersectionObserver(([entry]) => {
			this._isVisible = entry!.isIntersecting;
			this.wake();
		});
		visibility.observe(canvas);
		this._observers.push(resize, visibility);
		for (const event of ["pointermove", "pointerdown", "wheel"]) {
			canvas.addEventListener(event, () => this.wake(), { passive: true });
		}
		// When nothing moves, and behind another tab, it costs nothing.
		engine.runRenderLoop(() => {
			if (this._isVisible && this._frames > 0) {
				this._frames--;
				this._followFall();
				scene.render();
				if (this._isMoving()) {
					this.wake();
				}
			}
			engine.restWhenStill();
		});
	}

	static async create(canvas: HTMLCanvasElement): Promise<RagdollPreview> {
		const engine = new Engine(canvas, { antialias: true, audioEngine: false });
		await engine.initialize();
		return new RagdollPreview(engine, canvas);
	}

	private _isMoving(): boolean {
		const { ragdoll } = this;
		return Boolean(ragdoll?.isFalling && ragdoll.parts.some(({ aggregate }) => aggregate.body.getLinearVelocity().length() > slowest));
	}

	/** Moves the camera with the character, because the push can carry it far. */
	private _followFall(): void {
		const position = this.ragdoll?.isFalling && this.ragdoll.getAggregate(0)?.transformNode.position;
		if (position) {
			this._fall ??= { start: position.clone(), last: position.clone() };
			this._moveCamera(position.subtract(this._fall.last));
			this._fall.last.copyFrom(position);
		}
	}

	private _moveCamera(offset: Vector3): void {
		this.camera.target.addInPlace(offset);
		this.camera.position.addInPlace(offset);
	}

	/** Draws for some time. Call it after each change. */
	wake(): void {
		this._frames = restless;
		this.engine.wake();
	}

	/** Shows a model in place of the one before, in its rest pose, lit as the edited scene is. */
	async load(path: string, scale: number, editedScene: Scene | undefined): Promise<void> {
		const { scene } = this;
		const { environmentTexture } = editedScene ?? {};
		if (environmentTexture) {
			scene.environmentTexture?.dispose();
			scene.environmentTexture = Texture.Parse(environmentTexture.serialize(), scene, getProjectAssetsRootUrl() ?? "");
		}
		const container = await readModel(scene, path, { isInCentimetres: true });
		if (scene.isDisposed || container.skeletons.length === 0) {
			container.dispose();
			throw new Error("the model has no skeleton");
		}
		this._clear();
		container.addAllToScene();
		this.container = container;
		convertGltfToLeftHanded(container);
		for (const group of container.animationGroups) {
			group.stop();
		}
		for (const skeleton of container.skeletons) {
			skeleton.returnToRest();
		}
		const nodes = [...container.meshes, ...container.transformNodes, ...container.lights, ...container.cameras];
		for (const node of nodes.filter(({ parent }) => !parent)) {
			node.parent = this.scalingNode;
		}
		this.setScale(scale);
		this._frameModel(container);
		void scene.whenReadyAsync().then(() => this.wake());
	}

	/** The camera goes nearer or away with it, so that a character of any size can be seen. */
	setScale(scale: number): void {
		const change = scale / this.scalingNode.scaling.x;
		this.scalingNode.scaling.set(scale, scale, scale);
		this.camera.target.scaleInPlace(change);
		this._setDistance(this.camera.radius * change);
		this.wake();
	}

	private _setDistance(radius: number): void {
		this.camera.radius = radius;
		this.camera.maxZ = Math.max(this.camera.maxZ, 7 * radius);
	}

	private _frameModel({ meshes }: AssetContainer): void {
		let [low, high] = [new Vector3(), new Vector3()];
		for (const [index, mesh] of meshes.filter(({ geometry }) => geometry).entries()) {
			mesh.computeWorldMatrix(true);
			mesh.refreshBoundingInfo({ applySkeleton: true, applyMorph: true });
			mesh.receiveShadows = true;
			this._shadows.addShadowCaster(mesh, false);
			const { minimumWorld, maximumWorld } = mesh.getBoundingInfo().boundingBox;
			low = index === 0 ? minimumWorld.clone() : Vector3.Minimize(low, minimumWorld);
			high = index === 0 ? maximumWorld.clone() : Vector3.Maximize(high, maximumWorld);
		}
		const diagonal = Vector3.Distance(low, high);
		if (diagonal > 0) {
			this._setDistance(1.5 * diagonal);
			this.camera.target.y = (low.y + high.y) / 2;
			this.camera.panningSensibility = 100;
		}
	}

	/** Nodes that can be a ragdoll's root. */
	listNodes(): TransformNode[] {
		return this.container ? [...this.container.meshes, ...this.container.transformNodes] : [];
	}

	/** Creates the bodies of the character in its rest pose. */
	createRagdoll(skeleton: Skeleton, rootNode: TransformNode, entries: readonly RagdollBodyConfiguration[]): Ragdoll {
		this.removeRagdoll();
		skeleton.returnToRest();
		const ragdoll = new Ragdoll(skeleton, rootNode, entries);
		applyRagdollJointLimits(ragdoll, entries);
		this.ragdoll = ragdoll;
		for (const { aggregate } of ragdoll.parts) {
			this._viewer.showBody(aggregate.transformNode);
		}
		this.wake();
		return ragdoll;
	}

	removeRagdoll(): void {
		this._viewer.hideBodies();
		this.ragdoll?.dispose();
		this.ragdoll = null;
		if (this._fall) {
			this._moveCamera(this._fall.start.subtract(this._fall.last));
			this._fall = null;
		}
		this.wake();
	}

	private _clear(): void {
		this.removeRagdoll();
		this.container?.dispose();
		this.container = null;
		this._shadows.getShadowMap()?.renderList?.splice(0);
	}

	dispose(): void {
		for (const observer of this._observers) {
			observer.disconnect();
		}
		this.scene.dispose();
		this.engine.dispose();
	}
}
