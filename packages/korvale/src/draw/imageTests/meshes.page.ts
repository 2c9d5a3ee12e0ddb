/*
 * Sets up small scenes and pairs them with one alteration, so that the pictures before and after
 * can be compared. `build` fills the scene and returns the object to alter; the alteration is
 * either a property `path` with its new value `to`, or a `change` callback that gets that object
 * and the scene. Because a path starts at what `build` returns, the choice of return value decides
 * what is altered: a mesh, a bone, a morph target or a list of materials. Cases that should look
 * unchanged carry a small `max`. The helpers on top fill scenes or meshes for several cases.
 */
import {
	AbstractMesh,
	Bone,
	Color3,
	Material,
	Matrix,
	type Mesh,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	MultiMaterial,
	type Scene,
	Skeleton,
	StandardMaterial,
	SubMesh,
	Vector3,
} from "../../index.ts";
import type { Case } from "./case.page.ts";
import { addSun, checker, cube, look, red, sphere } from "./things.page.ts";

/**
 * Splits a box of 24 vertices and 36 indices into two parts of 18 indices, three faces each. Part
 * 0 gets the red material; part 1 points at a slot that holds null.
 */
function assignMaterials(mesh: Mesh, scene: Scene): void {
	const material = new MultiMaterial("parts", scene);
	material.subMaterials = [new StandardMaterial("plain", scene), null];
	(material.subMaterials[0] as StandardMaterial).diffuseColor = red;
	mesh.material = material;
	// Without this, the part that covers the whole box would stay beside the two new ones. The
	// `SubMesh` constructor adds itself to the mesh, which is why its result is not kept.
	mesh.subMeshes = [];
	new SubMesh(0, 0, 24, 0, 18, mesh);
	new SubMesh(1, 0, 24, 18, 18, mesh);
}

/**
 * Ties every vertex wholly to bone 0. A vertex has four indices and four weights: the indices stay
 * 0, and the weights repeat 1, 0, 0, 0. A box with 24 vertices so gets 96 numbers of each kind.
 * The skeleton has to exist before the bone that registers with it.
 */
function hangOnBone(mesh: Mesh): Mesh {
	const count = mesh.getTotalVertices() * 4;
	mesh.setVerticesData("matricesIndices", new Float32Array(count));
	mesh.setVerticesData(
		"matricesWeights",
		Float32Array.from({ length: count }, (_, index) => (index % 4 === 0 ? 1 : 0)),
	);
	mesh.skeleton = new Skeleton("bones", "bones", mesh.getScene());
	new Bone("bone", mesh.skeleton);
	return mesh;
}

/** Boxes with bones of their own, each in another pose. */
function characters(scene: Scene): void {
	look(scene);
	addSun(scene);
	for (const rotation of [0.2, 0.7, 1.2]) {
		const mesh = hangOnBone(MeshBuilder.CreateBox("box", { size: 0.7 }, scene));
		// Spreads the boxes evenly: 0.2, 0.7 and 1.2 give x = -1, 0 and 1.
		mesh.position.x = rotation * 2 - 1.4;
		// No vertex refers to this second bone, since all indices are 0; only the turn of
		// `bones[0]` shows.
		new Bone("more", mesh.skeleton!);
		mesh.skeleton!.bones[0]!.rotation.z = rotation;
	}
}

/** Meshes that overlap, each with a material of its own; `isMixed`: every second one has a texture. */
function crowd(scene: Scene, alpha = 1, isMixed = false): StandardMaterial[] {
	look(scene, new Vector3(0.5, 1, -4));
	addSun(scene);
	// The materials come back in the order of the meshes, so callers can address one by its index.
	return [0, 1, 2, 3, 4, 5].map((index) => {
		const make = [
			() => MeshBuilder.CreateBox("box", { size: 1 }, scene),
			() => MeshBuilder.CreateSphere("ball", { diameter: 1.2, segments: 6 }, scene),
			() => MeshBuilder.CreateCylinder("pipe", { height: 1.5, diameter: 0.7, tessellation: 7 }, scene),
		][index % 3]!;
		const mesh = make();
		// The depths run 0, 2, 4, 1, 3, 0, so the order of creation is neither front to back nor
		// back to front.
		mesh.position.set(index * 0.4 - 1, (index % 2) * 0.4, (index * 2) % 5);
		const material = new StandardMaterial("paint", scene);
		// Gives each index its own colour; index 3 becomes (1, 0.5, 0.5).
		material.diffuseColor = new Color3(index % 2, index / 6, 1 - index / 6);
		material.alpha = alpha;
		material.diffuseTexture = isMixed && index % 2 === 0 ? checker(scene, [255, 128, 255, 255], [90, 90, 255, 255]) : null;
		mesh.material = material;
		return material;
	});
}

export const meshes: Case[] = [
	{
		name: "a level of detail fades with its mesh",
		build(scene) {
			const mesh = cube(scene);
			// `addLODLevel` returns the near mesh, so the visibility is set there, while the far
			// box is what a camera more than 0.1 away sees.
			return mesh.addLODLevel(0.1, MeshBuilder.CreateBox("far", { size: 1 }, scene));
		},
		path: "visibility",
		to: 0.3,
	},
	{
		name: "a picture as level of detail faces the camera, however its tree is turned",
		// Returns the picture, not the tree, so that the billboard mode lands on the level of
		// detail. A plane that took over the tree's quarter turn would show a camera looking along
		// z only its edge.
		build(scene) {
			const tree = cube(scene);
			tree.rotation.y = Math.PI / 2;
			const picture = MeshBuilder.CreatePlane("picture", { size: 1 }, scene);
			tree.addLODLevel(0.1, picture);
			return picture;
		},
		path: "billboardMode",
		to: AbstractMesh.BILLBOARDMODE_Y,
	},
	...(
		[
			["position.x", 1],
			["rotation.y", 0.7],
			["scaling.y", 0.5],
			["visibility", 0.3],
			["isVisible", false],
			["renderOverlay", true],
			["layerMask", 0x10000000],
			["useFlatShading", true],
		] as const
	).map(([path, to]) => ({
		name: `mesh ${path}`,
		// A turned sphere looks like one that is not turned, so rotation needs the cube.
		build: (scene: Scene) => (path === "rotation.y" ? cube(scene) : sphere(scene)),
		path,
		to,
	})),
	...(
		[
			["billboardMode", AbstractMesh.BILLBOARDMODE_ALL],
			["infiniteDistance", true],
		] as const
	).map(([path, to]) => ({
		name: `mesh ${path}, seen from aside`,
		// Seen from straight ahead, a cube that turns towards the camera would hardly differ from
		// one that does not. The camera is moved after `cube` has run, as an active camera must
		// exist by then.
		build: (scene: Scene) => {
			const mesh = cube(scene);
			scene.activeCamera!.position.set(1, 2, -3);
			return mesh;
		},
		path,
		to,
	})),
	...[0.02, 1e6].map((size) => ({
		name: `a sky ${size} times as large is behind everything, too`,
		// The sky box measures 50, so the factors make it 1 or 50 million wide. At width 1 it is
		// far nearer than the moon, whose centre is about 11.6 from the origin, yet it must not
		// cover moon, sphere or pane.
		build: (scene: Scene) => {
			const moon = MeshBuilder.CreateSphere("moon", { diameter: 3 }, scene);
			// Moves the vertices instead of the mesh, so moon and sky both keep the origin as
			// their position.
			moon.bakeTransformIntoVertices(Matrix.Translation(-5, 3, 10));
			const sky = MeshBuilder.CreateBox("sky", { size: 50, sideOrientation: 1 }, scene);
			for (const [mesh, color] of [[moon, red] as const, [sky, new Color3(0, 0.3, 1)] as const]) {
				mesh.infiniteDistance = true;
				const material = new StandardMaterial("paint", scene);
				// Unlit materials show their plain colour, whatever lights the scene has.
				Object.assign(material, { disableLighting: true, emissiveColor: color });
				mesh.material = material;
			}
			const glass = new StandardMaterial("glass", scene);
			glass.alpha = 0.5;
			const pane = sphere(scene).clone("pane")!;
			pane.position.set(2, 0, 1);
			pane.material = glass;
			return sky;
		},
		change: (sky: Mesh) => sky.scaling.set(size, size, size),
		max: 0.01,
	})),
	{
		name: "a mirrored mesh keeps its front faces",
		build: cube,
		// Two negative factors multiply to +1, which amounts to half a turn about y, so the cube
		// fills the same space as before.
		change: (mesh: Mesh) => mesh.scaling.set(-1, 1, -1),
		max: 0.05,
	},
	{
		name: "a mesh turned inside out shows its back",
		build: cube,
		change: (mesh: Mesh) => void (mesh.sideOrientation = Material.ClockWiseSideOrientation),
	},
	{
		name: "a mesh with geometry of its own looks the same",
		build: cube,
		// A clone shares its geometry until it is made unique. The original goes last, leaving
		// only the clone in the picture.
		change: (mesh: Mesh) => {
			mesh.clone("other")!.makeGeometryUnique();
			mesh.dispose();
		},
		max: 0.05,
	},
	{
		name: "bone",
		build: (scene) => hangOnBone(cube(scene)).skeleton!.bones[0]!,
		path: "rotation.z",
		to: 0.7,
	},
	{
		name: "shape",
		build: (scene) => {
			const mesh = sphere(scene);
			const target = MorphTarget.FromMesh(mesh, "tall");
			// Every third number starting at index 1 is a y, so the sphere grows tall and thin:
			// (0.4, 0.8, 0.2) becomes (0.2, 1.2, 0.1). `map` makes a new array and leaves the
			// mesh's own positions alone.
			target.positions = target.positions!.map((value, index) => (index % 3 === 1 ? value * 1.5 : value * 0.5));
			mesh.morphTargetManager = new MorphTargetManager(scene);
			mesh.morphTargetManager.addTarget(target);
			return target;
		},
		path: "influence",
		to: 1,
	},
	{ name: "instance", build: sphere, change: (mesh: Mesh) => void mesh.createInstance("copy").position.set(1.5, 0, 0) },
	{ name: "thin instance", build: sphere, change: (mesh: Mesh) => void mesh.thinInstanceAdd(Matrix.Translation(1, 1, 0)) },
	{
		// So fine that only those in the frustum are drawn.
		name: "fine instance that comes into sight",
		build: (scene) => {
			// Hidden, so that the fine spheres are all there is to see.
			sphere(scene).setEnabled(false);
			const fine = MeshBuilder.CreateSphere("fine", { diameter: 1, segments: 150 }, scene);
			fine.position.x = 1000;
			for (const x of [-1000, 2000, 3000]) {
				fine.createInstance("copy").position.x = x;
			}
			// The first instance made is the one at -1000. It moves to 0, while the fine mesh and
			// the other instances stay 1000 or more away.
			return fine.instances[0]!;
		},
		path: "position.x",
		to: 0,
	},
	{
		name: "see-through mesh that is always drawn",
		build: (scene) => {
			look(scene);
			for (const [z, color] of [
				[1, red],
				[0.5, new Color3(0, 1, 0)],
			] as const) {
				const material = Object.assign(new StandardMaterial("glass", scene), { emissiveColor: color, alpha: 0.8 });
				const pane = MeshBuilder.CreatePlane("pane", { size: 1 }, scene);
				pane.position.z = z;
				pane.material = material;
			}
			// Takes the first mesh, which is the red pane at z = 1, behind the green one at 0.5. A
			// mesh added before the loop would break this.
			const [far] = scene.meshes;
			far!.alwaysSelectAsActiveMesh = true;
			return far!;
		},
		change: (far: Mesh) => {
			far.alwaysSelectAsActiveMesh = false;
			// Far too small a step to see, but it gives the mesh a new position.
			far.position.z += 1e-5;
		},
		max: 0.1,
	},
	// What is drawn together must look as if each were drawn by itself.
	...(
		[
			["shapes in many colours", (scene) => crowd(scene)],
			["see-through shapes in front of each other", (scene) => crowd(scene, 0.5)],
			["see-through shapes of different surfaces", (scene) => crowd(scene, 0.5, true)],
			["characters", characters],
		] as [string, (scene: Scene) => void][]
	).map(([name, make]) => ({
		name: `${name}, drawn one by one`,
		// Returns the scene rather than what `make` gives, because the change has to reach all
		// meshes.
		build: (scene: Scene) => {
			make(scene);
			return scene;
		},
		change: ({ meshes }: Scene) => {
			for (const [index, mesh] of meshes.entries()) {
				// Gives every mesh a bit of its own, 1, 2, 4 and so on up to 32 for a crowd of
				// six, so no two share a layer mask.
				mesh.layerMask = 2 ** index;
			}
		},
		max: 0.01,
	})),
	...["shapes", "see-through shapes"].map((name, index) => ({
		name: `one of many ${name} changes its colour`,
		// The path starts with an index into the returned list: the fourth material turns from (1,
		// 0.5, 0.5) to blue.
		build: (scene: Scene) => crowd(scene, index === 0 ? 1 : 0.5),
		path: "3.diffuseColor",
		to: new Color3(0, 0, 1),
		min: 0.2,
	})),
	{
		name: "a see-through mesh comes to the front",
		build: (scene) => crowd(scene, 0.7),
		// The last mesh is the pipe at z = 0. At -2 it is nearer to the camera at z = -4 than all
		// the others, whose depths run from 0 to 4.
		change: (_, scene) => void (scene.meshes.at(-1)!.position.z = -2),
		min: 0.2,
	},
	{
		name: "level of detail",
		build: sphere,
		change: (mesh: Mesh, scene) => void mesh.addLODLevel(1, MeshBuilder.CreateBox("far", { size: 1 }, scene)),
	},
	{ name: "parts of a mesh", build: cube, change: assignMaterials },
	{
		name: "fewer parts of a mesh",
		build: cube,
		// The remaining 18 indices belong to no part, so half of the cube's faces are no longer
		// drawn.
		change: (mesh: Mesh) => {
			mesh.subMeshes = [];
			new SubMesh(0, 0, 24, 0, 18, mesh);
		},
	},
	{
		name: "a mesh gets its first shape",
		build: (scene) => {
			const mesh = sphere(scene);
			// The manager is there from the start but empty, so the change is the step from no
			// target to one.
			mesh.morphTargetManager = new MorphTargetManager(scene);
			return mesh;
		},
		change: (mesh: Mesh) => {
			const target = MorphTarget.FromMesh(mesh, "small");
			target.positions = target.positions!.map((value) => value / 2);
			// At full influence the halved positions replace the original ones, and the sphere
			// shrinks to half its size.
			target.influence = 1;
			mesh.morphTargetManager!.addTarget(target);
		},
	},
	{
		name: "lines fade",
		build: (scene) => {
			look(scene);
			return MeshBuilder.CreateLines("lines", { points: [new Vector3(-1, 0, 0), new Vector3(1, 0, 0), new Vector3(-1, 0.5, 0)] }, scene);
		},
		path: "alpha",
		to: 0.2,
		min: 0.2,
	},
	{
		name: "lines",
		build: sphere,
		change: (_, scene) => void MeshBuilder.CreateLines("l", { points: [new Vector3(-1, 0.5, -1.2), new Vector3(1, 0.5, -1.2)] }, scene),
		min: 0.2,
	},
	{
		name: "vertices",
		build: sphere,
		// Halving all three coordinates keeps the directions of the surface, so the normals still
		// fit.
		change: (mesh: Mesh) =>
			void mesh.updateVerticesData(
				"position",
				mesh.getVerticesData("position")!.map((value) => value / 2),
			),
	},
];
