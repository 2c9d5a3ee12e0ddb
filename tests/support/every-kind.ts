/*
 * Builds a scene by hand in which objects refer to each other across kinds: parents, shared
 * materials, shadow casters, bones, animation targets, emitters. Ids are fixed words and unique
 * numbers come from one counter, so both depend on the code alone. Later parts reuse objects of
 * earlier ones, above all `box`, `sphere` and `group`, so the order of the blocks matters. The
 * caller passes the scene and the container for clustered lights, gets nothing back, and must
 * await the end, as collider, sound and node particles are set up asynchronously.
 */
import {
	Animation,
	AnimationGroup,
	ArcRotateCamera,
	Bone,
	CascadedShadowGenerator,
	type ClusteredLightContainer,
	Color3,
	Color4,
	DirectionalLight,
	FreeCamera,
	GPUParticleSystem,
	HemisphericLight,
	Matrix,
	type Mesh,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	MultiMaterial,
	NodeParticleSystemSet,
	ParticleSystem,
	PBRMaterial,
	PhysicsMotionType,
	PhysicsShapeType,
	PointLight,
	type Scene,
	ShadowGenerator,
	Skeleton,
	SpotLight,
	Sprite,
	StandardMaterial,
	SubMesh,
	Texture,
	TransformNode,
	Vector3,
	VertexBuffer,
} from "korvale";
import type { SerializedPhysicsAggregate } from "korvale-editor-tools";
import { createBody } from "../../src/kinds/mesh/body.ts";
import { CollisionMesh } from "../../src/kinds/mesh/collision-mesh.ts";
import { NodeParticleSystemSetMesh } from "../../src/kinds/particles/node-particle-system-set-mesh.ts";
import { SoundNode } from "../../src/kinds/sound/sound-node.ts";
import { SpriteManagerNode } from "../../src/kinds/sprites/sprite-manager-node.ts";
import { createTile, SpriteMapNode } from "../../src/kinds/sprites/sprite-map-node.ts";

const silence = "data:audio/wav;base64,UklGRjQAAABXQVZFZm10IBAAAAABAAEAQB8AAIA+AAACABAAZGF0YRAAAAAAAAAAAAAAAAAAAAAAAAAA";

/** Fills a scene with at least one object of every kind that scene folders hold, tied together in every way. */
export async function buildEveryKind(scene: Scene, clusteredLights: ClusteredLightContainer): Promise<void> {
	// The first object gets 1001. Numbers follow the order of the calls, so an object put in
	// between shifts those of all after it.
	let lastNumber = 1000;
	const name = <T extends { id: string; uniqueId: number }>(object: T, id: string): T => {
		object.id = id;
		object.uniqueId = ++lastNumber;
		return object;
	};
	// Names the geometry too, and before the mesh, so it has the lower number. A mesh that shares
	// its geometry, such as `twin`, goes through `name` alone, or `box-geometry` would be renamed.
	const nameMesh = (mesh: Mesh, id: string): Mesh => {
		if (mesh.geometry) {
			name(mesh.geometry, `${id}-geometry`);
		}
		return name(mesh, id);
	};

	scene.clearColor = new Color4(0.1, 0.2, 0.3, 1);
	scene.fogMode = 3;
	scene.metadata = { customMetadata: { author: "nobody" } };

	const group = name(new TransformNode("Group", scene), "group");
	group.position.set(10, 0, 5);
	group.rotation.y = 0.5;
	const inner = name(new TransformNode("Inner", scene), "inner");
	inner.parent = group;
	// Disabled on purpose with the box below it, so that a parent's state and a child's own can
	// differ.
	inner.setEnabled(false);

	const wood = name(new PBRMaterial("Wood", scene), "wood");
	wood.albedoColor = new Color3(0.5, 0.3, 0.1);
	wood.albedoTexture = new Texture("assets/wood.png", scene);
	wood.albedoTexture.uniqueId = ++lastNumber;
	wood.albedoTexture.metadata = { baseSize: { width: 1, height: 1 } };
	const paint = name(new StandardMaterial("Paint", scene), "paint");
	const both = name(new MultiMaterial("Both", scene), "both");
	// The order counts: the parts of the ground refer to these as 0 for wood and 1 for paint.
	both.subMaterials = [wood, paint];

	const box = nameMesh(MeshBuilder.CreateBox("Box", { size: 100 }, scene), "box");
	box.material = wood;
	box.parent = inner;
	box.receiveShadows = true;
	box.metadata = { type: "Box", width: 100, height: 100, depth: 100, scripts: [{ key: "turn.ts", enabled: true }] };
	// One instance lies outside its source and one below it: the first at x 200 in the group, the
	// second at x 400 in the box itself.
	for (const place of [1, 2]) {
		const instance = name(box.createInstance(`Box ${place}`), `box-instance-${place}`);
		instance.position.x = place * 200;
		instance.parent = place === 1 ? group : box;
	}

	// Two meshes share one geometry and one material.
	const twin = name(box.clone("Twin", null, true)!, "twin");
	// At the root, while the box it was cloned from stays inside `inner`.
	twin.parent = null;

	const sphere = nameMesh(MeshBuilder.CreateSphere("Sphere", { diameter: 100, segments: 8 }, scene), "sphere");
	sphere.material = paint;
	const near = nameMesh(MeshBuilder.CreateSphere("Near", { diameter: 100, segments: 4 }, scene), "sphere-near");
	const far = nameMesh(MeshBuilder.CreateSphere("Far", { diameter: 100, segments: 2 }, scene), "sphere-far");
	near.material = far.material = paint;
	const ball: SerializedPhysicsAggregate = {
		shape: { type: PhysicsShapeType.SPHERE, density: 1000 },
		body: { motionType: PhysicsMotionType.DYNAMIC },
		massProperties: { mass: 2, centerOfMass: [0, -5, 0] },
		material: { friction: 0.7, restitution: 0.3 },
	};
	createBody(sphere, ball);
	// An instance can have a body of its own. The spread copies only the top level, so mass and
	// material remain the same objects as the sphere's.
	createBody(box.instances[0]!, { ...ball, shape: { type: PhysicsShapeType.BOX, density: 1000 } });
	// Coarser spheres take over from 500 and 1000 on; null from 5000 on means that nothing is
	// drawn.
	sphere.addLODLevel(500, near).addLODLevel(1000, far).addLODLevel(5000, null);

	const ground = nameMesh(MeshBuilder.CreateGround("Ground", { width: 1000, height: 1000, subdivisions: 2 }, scene), "ground");
	ground.material = both;
	// Halves the ground by indices: of 24, the first part takes 0 to 11 and the second 12 to 23.
	// Each half must be a multiple of three, or a triangle would be torn.
	const count = ground.getTotalIndices();
	// Emptied first, or the part that spans the whole ground would stay beside the two. New parts
	// enter the mesh through their constructor, which is why the results aren't kept.
	ground.subMeshes = [];
	new SubMesh(0, 0, ground.getTotalVertices(), 0, count / 2, ground);
	new SubMesh(1, 0, ground.getTotalVertices(), count / 2, count / 2, ground);

	// Has no children, so nothing but its own entry can bring it back.
	name(new TransformNode("Empty parent", scene), "empty-parent");

	const skeleton = name(new Skeleton("Skeleton", "skeleton", scene), "skeleton");
	const root = name(new Bone("Root", skeleton, null, Matrix.Identity()), "bone-root");
	// Second bone created, hence number 1 in the skin below; the root is 0.
	const tip = name(new Bone("Tip", skeleton, root, Matrix.Translation(0, 50, 0)), "bone-tip");
	const skinned = nameMesh(MeshBuilder.CreateCylinder("Skinned", { height: 100, diameter: 20, tessellation: 6 }, scene), "skinned");
	const vertices = skinned.getTotalVertices();
	const heights = skinned.getVerticesData(VertexBuffer.PositionKind)!;
	// Each vertex has four places for bones, of which only the first is used: the tip for vertices
	// above the middle, the root for the others. For `at` 8 that is vertex 2, whose height is
	// `heights[7]`.
	skinned.setVerticesData(
		VertexBuffer.MatricesIndicesKind,
		Float32Array.from({ length: vertices * 4 }, (_, at) => (at % 4 === 0 && heights[Math.floor(at / 4) * 3 + 1]! > 0 ? 1 : 0)),
	);
	// Full weight on the first place and none on the rest, so the weights of a vertex add up to 1.
	skinned.setVerticesData(
		VertexBuffer.MatricesWeightsKind,
		Float32Array.from({ length: vertices * 4 }, (_, at) => (at % 4 === 0 ? 1 : 0)),
	);
	skinned.skeleton = skeleton;
	// Bends the tip away from its rest pose, so that pose and rest matrix are different things to
	// keep.
	tip.rotation.z = 0.7;

	const morphed = nameMesh(MeshBuilder.CreateBox("Morphed", { size: 50 }, scene), "morphed");
	const manager = new MorphTargetManager(scene);
	manager.uniqueId = ++lastNumber;
	const taller = name(MorphTarget.FromMesh(morphed, "Taller", 0.5), "taller");
	// Doubles all three axes, whatever the name says. At the influence of 0.5 a corner at 25 with
	// its target at 50 comes to stand at 37.5.
	taller.positions = taller.positions!.map((value) => value * 2);
	manager.addTarget(taller);
	morphed.morphTargetManager = manager;

	const collider = new CollisionMesh("Box Collider", scene, box);
	await collider.setType("cube", box);
	nameMesh(collider, "collider");
	// Comes after the awaited `setType`, so that the instances the collider has by then all get
	// ids.
	for (const [index, instance] of collider.instances.entries()) {
		name(instance, `collider-${index}`);
	}
	collider.isVisible = false;

	const sun = name(new DirectionalLight("Sun", new Vector3(-1, -2, -1), scene), "sun");
	const sunShadows = new CascadedShadowGenerator(512, sun);
	sunShadows.id = "sun-shadows";
	sunShadows.addShadowCaster(box).addShadowCaster(sphere);
	const lamp = name(new PointLight("Lamp", new Vector3(0, 200, 0), scene), "lamp");
	lamp.parent = group;
	const lightShadows = new ShadowGenerator(256, lamp);
	lightShadows.id = "lamp-shadows";
	lightShadows.addShadowCaster(box);
	const torch = name(new SpotLight("Torch", Vector3.Zero(), new Vector3(0, 0, 1), 1, 2, scene), "torch");
	const torchShadows = new ShadowGenerator(256, torch);
	torchShadows.id = "torch-shadows";
	// A reference from a light to a mesh, apart from those of the shadow generators.
	torch.excludedMeshes = [sphere];
	name(new HemisphericLight("Sky", Vector3.Up(), scene), "sky");
	clusteredLights.addLight(name(new PointLight("One of many", new Vector3(1, 2, 3), scene), "one-of-many"));

	const camera = name(new FreeCamera("Camera", new Vector3(0, 100, -300), scene, false), "camera-1");
	camera.parent = group;
	name(new ArcRotateCamera("Orbit", 1, 1, 300, Vector3.Zero(), scene, false), "camera-2");

	const rotation = new Animation("turn", "rotation.y", 60, Animation.ANIMATIONTYPE_FLOAT);
	rotation.setKeys([
		{ frame: 0, value: 0 },
		{ frame: 60, value: 3 },
	]);
	// Shares keys with `rotation` but turns another axis. What gets attached below are clones, so
	// no two places hold the same animation object.
	const bend = rotation.clone();
	bend.targetProperty = "rotation.z";
	// The names differ in one character only, and neither character is allowed in file names
	// everywhere. Replacing both by the same sign would make the two groups collide.
	for (const groupName of ["Walk/run", "Walk:run"]) {
		const animations = new AnimationGroup(groupName, scene);
		animations.id = groupName;
		animations.uniqueId = ++lastNumber;
		animations.addTargetedAnimation(rotation.clone(), box);
		animations.addTargetedAnimation(bend.clone(), tip);
	}
	group.animations = [rotation.clone()];

	const wind = name(new SoundNode("Wind", scene), "wind");
	await wind.setSoundAbsolutePath(silence, "/"); // heard in this scene only: its file names none
	wind.soundRelativePath = null;

	const smoke = name(new ParticleSystem("Smoke", 100, scene), "smoke");
	smoke.emitter = box;
	smoke.preventAutoStart = true;
	smoke.addSizeGradient(0, 1, 2);
	const sparks = name(new ParticleSystem("Sparks", 100, scene), "sparks");
	Object.assign(sparks, { emitter: sphere, preventAutoStart: true, isAnimationSheetEnabled: true });
	sparks.addAngularSpeedGradient(0, 1);
	sparks.addColorGradient(0.5, new Color4(1, 0.5, 0, 1));
	const embers = name(new GPUParticleSystem("Embers", 100, scene), "embers");
	Object.assign(embers, { emitter: box, preventAutoStart: true, isAnimationSheetEnabled: true });
	// Color and alpha are zero in both start colors of all three systems.
	for (const system of [smoke, sparks, embers]) {
		system.color1 = system.color2 = new Color4(0, 0, 0, 0);
	}

	const graph = new NodeParticleSystemSet("Flames");
	graph.setToDefault();
	// Blocks carry their number in `id`, where other objects here have a word.
	for (const block of graph.attachedBlocks) {
		block.id = ++lastNumber;
	}
	// Out, so that the viewport can rest.
	graph.attachedBlocks.find((block) => block.name === "Rate")!.value = 0;
	const campfire = name(new NodeParticleSystemSetMesh("Campfire", scene, group), "campfire");
	// Works from the serialized graph, so changes to its blocks, such as the rate of 0, must come
	// before. The spread stands first so that the fixed id and number win over those of the graph.
	await campfire.buildNodeParticleSystemSet({ ...graph.serialize(), id: "flames", uniqueId: ++lastNumber });

	const birds = name(new SpriteManagerNode("Birds", scene), "birds");
	birds.buildFromImageAbsolutePath("assets/wood.png");
	// The manager exists only once the image has been set, so the line above must come first.
	const flock = name(birds.spriteManager!, "flock");
	flock.name = "New Sprite Manager Node"; // as files of older versions have it, where the node was renamed
	const crow = name(new Sprite("Crow", flock), "crow");
	crow.position.set(10, 120, 0);
	crow.size = 40;
	crow.cellIndex = 3;
	crow.metadata = { spriteAnimations: [{ name: "Flap", from: 0, to: 3, loop: true, delay: 80 }] };

	const meadow = name(new SpriteMapNode("Meadow", scene), "meadow");
	// Spread first, so that the fixed id replaces the one of the new tile.
	meadow.tiles = [{ ...createTile("Grass"), id: "grass", repeatCount: { x: 4, y: 0 } }];
}
