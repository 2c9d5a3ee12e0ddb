/*
 * Exercises meshes in a live scene on an engine that draws nothing: cloning, instancing, sharing
 * and releasing geometry, levels of detail, merging, simplifying, ground heights and thin
 * instances. Much of it is about ownership, meaning which lists a mesh or geometry stands in and
 * what goes along when something else is disposed. Shapes are mostly checked through world bounds,
 * which `worldBox` rounds so that they can be compared exactly. Each test gets a new scene, so the
 * tests may compare the scene's whole lists of meshes and geometries.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { FreeCamera } from "../cameras/index.ts";
import { NullEngine } from "../engine/nullEngine.ts";
import { DirectionalLight, ShadowGenerator } from "../lights/index.ts";
import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import { AssetContainer } from "../scene/assetContainer.ts";
import { Scene } from "../scene/scene.ts";
import { TransformNode } from "../scene/transformNode.ts";
import { CreateBoxVertexData } from "./builders/box.ts";
import { CreateSphereVertexData } from "./builders/sphere.ts";
import { Geometry } from "./geometry.ts";
import { type InstancedMesh, Mesh, MeshBuilder, SubMesh, VertexData } from "./index.ts";

let scene: Scene;
beforeEach(() => {
	scene = new Scene(new NullEngine());
});

/**
 * With the default size the corners lie at -1 and 1 on each axis, which the expected bounds below
 * build on.
 */
const box = (name: string, size = 2) => MeshBuilder.CreateBox(name, { size }, scene);

/** World box as [minimum, maximum]. */
function worldBox(mesh: Mesh): number[][] {
	const { minimumWorld, maximumWorld } = mesh.getBoundingInfo().boundingBox;
	// Adding 0 turns -0 into 0, which `toEqual` would otherwise tell apart.
	return [minimumWorld, maximumWorld].map((corner) => corner.asArray().map((value) => Math.round(value * 1e4) / 1e4 + 0));
}

describe("clones", () => {
	test("share geometry and skeleton, have their own transform and metadata, and name their children after themselves", () => {
		const source = box("crate");
		source.metadata = { tags: { heavy: true } };
		source.position.set(1, 2, 3);
		source.setEnabled(false);
		const lid = box("lid");
		lid.parent = source;

		const clone = source.clone("copy")!;
		expect(clone.geometry).toBe(source.geometry);
		expect(clone.parent).toBeNull();
		expect(clone.isEnabled(false)).toBe(false);
		expect(clone.id).not.toBe(source.id);
		expect(clone.getChildren().map((child) => child.name)).toEqual(["copy.lid"]);

		clone.position.x = 50;
		// Changes a nested object, so a shallow copy of the metadata would show up in the source.
		clone.metadata!.tags.heavy = false;
		expect(source.position.x).toBe(1);
		expect(source.metadata.tags.heavy).toBe(true);

		// The geometry is still shared at this point. Baking without making it unique first would
		// scale the source as well.
		clone.makeGeometryUnique().bakeTransformIntoVertices(Matrix.Scaling(3, 3, 3));
		expect(worldBox(source)).toEqual([
			[0, 1, 2],
			[2, 3, 4],
		]);
		// Three times the size reaches 3 from the center, and the clone stands at (50, 2, 3): 50 -
		// 3 = 47, 2 - 3 = -1, 3 - 3 = 0.
		expect(worldBox(clone)[0]).toEqual([47, -1, 0]);
	});

	test("are whole: nothing of them goes with their sources, and they cast the same shadows", () => {
		const car = new TransformNode("car", scene);
		const [wheel, far] = [box("wheel"), box("far")];
		const [second, others] = [wheel.createInstance("second"), wheel.createInstance("other car's")];
		// The right-hand assignment runs first, so `second` becomes a child of the car before
		// `wheel`. The order of the clone's children below depends on it.
		wheel.parent = second.parent = car;
		wheel.addLODLevel(100, far).addLODLevel(200, null);
		const generator = new ShadowGenerator(16, new DirectionalLight("sun", new Vector3(0, -1, 0), scene));
		generator.addShadowCaster(wheel);
		const clone = car.clone("copy")!;
		const [ownSecond, ownWheel] = clone.getChildMeshes() as [InstancedMesh, Mesh]; // in the order in which they came
		// An instance cloned together with its source follows the cloned source. One cloned by
		// itself, as on the next line, stays with the original.
		expect(ownSecond.sourceMesh).toBe(ownWheel);
		expect(others.clone("its copy").sourceMesh).toBe(wheel);
		expect(generator.getShadowMap()!.renderList).toEqual([wheel, ownWheel]);
		// Takes `wheel` along, but not `far`, which is no child of the car and still serves the
		// cloned wheel as a level.
		car.dispose();
		expect(ownWheel.getLODLevels().map(({ distanceOrScreenCoverage, mesh }) => [distanceOrScreenCoverage, mesh?.isDisposed()])).toEqual([
			[200, undefined],
			[100, false],
		]);
		clone.dispose();
		// The instances outside the car went with `wheel`, their source, and `far` is gone now
		// that no mesh uses it as a level.
		expect(scene.meshes).toEqual([]);
	});

	test("are in the scene once, even if all of its meshes cast shadows", () => {
		const generator = new ShadowGenerator(16, new DirectionalLight("sun", new Vector3(0, -1, 0), scene));
		// The render list is the very array of the scene's meshes. A clone that joins the scene
		// and then copies its source's shadow casting would be entered in it twice.
		generator.getShadowMap()!.renderList = scene.meshes;
		box("crate").clone("copy");
		expect(scene.meshes.map(({ name }) => name)).toEqual(["crate", "copy"]);
	});

	test("can hang below their source", () => {
		const post = box("post");
		box("lamp").parent = post;
		// The clone joins the children that are being copied. It must not be copied in turn, so
		// there is a "b.lamp" but no "b.b".
		const clone = post.clone("b", post)!;
		expect(post.getDescendants().map(({ name }) => name)).toEqual(["lamp", "b", "b.lamp"]);
		expect(clone.parent).toBe(post);
	});

	test("of a subclass are of that subclass", () => {
		class CollisionMesh extends Mesh {
			override getClassName(): string {
				return "CollisionMesh";
			}
		}
		expect(new CollisionMesh("a", scene).clone("b")?.getClassName()).toBe("CollisionMesh");
	});
});

describe("instances", () => {
	test("stand once in the lists of source and scene, whichever list they leave or join", () => {
		const source = box("tree");
		const [first, second] = [source.createInstance("1"), source.createInstance("2")];
		// Counts entries instead of looking for one, so that a duplicate is noticed too.
		const isListed = () => [source.instances.filter((one) => one === first).length, scene.meshes.filter((one) => one === first).length];
		expect(first.geometry).toBe(source.geometry);

		// Pairs of a way to leave and a way to join. The last one leaves through the source and
		// returns through the scene, so each way has to keep both lists in step.
		for (const [leave, join] of [
			[() => scene.removeMesh(first), () => scene.addMesh(first)],
			[() => source.removeInstance(first), () => source.addInstance(first)],
			[() => source.removeInstance(first), () => scene.addMesh(first)],
		]) {
			leave!();
			expect(isListed()).toEqual([0, 0]);
			join!();
			// Joining a second time must change nothing.
			join!();
			expect(isListed()).toEqual([1, 1]);
		}
		// `first` left and came back, so it now stands behind `second`.
		expect(source.instances).toEqual([second, first]);

		source.dispose();
		expect(second.isDisposed()).toBe(true);
		expect(scene.meshes).toEqual([]);
	});

	test("have their own transform but the look of their source", () => {
		const source = box("tree");
		const instance = source.createInstance("1");
		instance.position.x = 10;
		// Set after the instance was made, so a value merely copied at creation would fail here.
		source.receiveShadows = true;
		expect(instance.receiveShadows).toBe(true);
		const clone = instance.clone("2");
		expect(clone.sourceMesh).toBe(source);
		expect(clone.position.x).toBe(10);
		expect(source.instances).toHaveLength(2);
	});
});

test("a removed mesh is whole again once it is added back", () => {
	const parent = new TransformNode("parent", scene);
	const mesh = box("mesh");
	mesh.parent = parent;
	const { geometry, id } = mesh;
	scene.removeMesh(mesh);
	expect(scene.getMeshById(id)).toBeNull();
	// Removal takes the mesh out of the scene's lists only; its parent and geometry stay, which is
	// what lets it return whole.
	expect(mesh.parent).toBe(parent);
	scene.addMesh(mesh);
	expect(scene.getMeshById(id)).toBe(mesh);
	expect(mesh.geometry).toBe(geometry);
});

describe("geometry", () => {
	test("set on the geometry itself reaches all meshes that share it, sub-meshes and bounds included", () => {
		const [one, other] = [box("one"), new Mesh("other", scene)];
		one.geometry!.applyToMesh(other);
		// Differs from the default, to show that new vertices don't reset the material of a
		// sub-mesh.
		other.subMeshes[0]!.materialIndex = 2;
		other.position.x = 10;
		expect(worldBox(other)[0]).toEqual([9, -1, -1]);

		CreateSphereVertexData({ diameter: 6 }).applyToGeometry(one.geometry!);
		// The sphere has a radius of 3 and this mesh stands at x = 10, so its lowest x moves from
		// 9 to 7.
		expect(worldBox(other)[0]).toEqual([7, -3, -3]);
		expect(other.subMeshes).toHaveLength(1);
		// The sub-mesh covered the whole box and is stretched to cover all indices of the sphere.
		expect(other.subMeshes[0]).toMatchObject({ materialIndex: 2, indexStart: 0, indexCount: one.getTotalIndices() });
	});

	test("can pass from one mesh to another that outlives the first", () => {
		const [donor, heir] = [box("donor"), box("heir")];
		const [given, replaced] = [donor.geometry!, heir.geometry!];
		// Leaves `replaced` without a mesh. It drops out of the scene's list but isn't disposed,
		// so it can be applied again below.
		given.applyToMesh(heir);
		donor.dispose();
		expect(given.isDisposed()).toBe(false);
		expect(scene.geometries).toEqual([given]);

		// Undoing the exchange finds the old geometry whole.
		replaced.applyToMesh(heir);
		// A box has four vertices on each of six faces, 24 in all, because corners aren't shared
		// between faces.
		expect(heir.getTotalVertices()).toBe(24);
		expect(scene.geometries).toEqual([replaced]);
		heir.dispose();
		expect(scene.geometries).toEqual([]);
		const last = new Mesh("last", scene);
		replaced.applyToMesh(last);
		expect(last.getTotalVertices()).toBe(24);
		// The second argument asks for disposal. Merely losing its last mesh, as with `heir`
		// above, left the geometry usable.
		replaced.releaseForMesh(last, true);
		expect(replaced.isDisposed()).toBe(true);
		expect(last.getTotalVertices()).toBe(0);
		expect(scene.geometries).toEqual([]);
	});

	test("is copied with all its arrays, and stays out of the scene once a mesh of a container has let it go", () => {
		const container = new AssetContainer(scene);
		// The box is made between stopping and resuming, so it belongs to the container and not to
		// the scene.
		scene.stopCollecting(container);
		const mesh = box("mesh");
		scene.resumeCollecting();
		mesh.setVerticesData("heat", new Float32Array(24).fill(7), true);
		const copy = mesh.geometry!.copy("copy");
		copy.applyToMesh(mesh);
		// Six faces of two triangles make 36 indices. The name "heat" is no standard one, so
		// copying only the known kinds would lose it.
		expect([copy.getVerticesData("heat")?.[3], copy.isUpdatable("heat"), copy.getTotalIndices()]).toEqual([7, true, 36]);
		// Must not bring back the box's first geometry, which the mesh gave up for the copy.
		container.addAllToScene();
		expect(scene.geometries).toEqual([copy]);
	});

	test("stays while meshes use it that don't end with its container", () => {
		const container = new AssetContainer(scene);
		const [mesh, other] = [box("mesh"), new Mesh("other", scene)];
		mesh.geometry!.applyToMesh(other);
		container.meshes.push(mesh);
		container.geometries.push(mesh.geometry!);
		// The container holds both the mesh and its geometry, but `other` lives in the scene and
		// still needs the vertices.
		container.dispose();
		expect(other.getTotalVertices()).toBe(24);
		other.dispose();
		expect(scene.geometries).toEqual([]);
	});

	test("keeps the sub-meshes of a mesh while they fit", () => {
		const mesh = box("mesh");
		mesh.subMeshes = [];
		new SubMesh(0, 0, 24, 0, 18, mesh);
		new SubMesh(1, 0, 24, 18, 18, mesh);
		// A set ignores the order within triangles, which flipping changes. It would still differ
		// if the whole index list were reversed, as the halves would then swap materials.
		const firstHalf = () => new Set(mesh.getIndices()!.subarray(0, 18));
		const before = firstHalf();
		mesh.flipFaces();
		expect(mesh.subMeshes.map((part) => part.materialIndex)).toEqual([0, 1]);
		expect(firstHalf()).toEqual(before);
		// A plane has fewer indices than the old sub-meshes cover, so they give way to a single
		// one.
		MeshBuilder.CreatePlane("small", {}, scene).geometry!.applyToMesh(mesh);
		expect(mesh.subMeshes).toHaveLength(1);
	});

	test("is a right-handed program's once mirrored, and back again", () => {
		const data = CreateBoxVertexData({ size: 2 });
		// Taken before `data` is changed in place, so that there are old numbers to compare with.
		const before = VertexData.ExtractFromGeometry(new Geometry("a", scene, data));
		data.toLeftHanded();
		expect(data.positions![2]).toBe(-before.positions![2]!);
		// Mirroring along z turns each triangle's front to its back; reversing the corners turns
		// it round again.
		expect([...data.indices!].slice(0, 3)).toEqual([...before.indices!].slice(0, 3).reverse());
	});
});

test("flat shading keeps normals outside, whatever winding the triangles have", () => {
	for (const isReversed of [false, true]) {
		const mesh = box("mesh");
		if (isReversed) {
			// Reversing the whole list also reverses the corners of each triangle, so the winding
			// is the opposite one.
			mesh.setIndices(mesh.getIndices()!.slice().reverse());
			mesh.sideOrientation = 0;
		}
		mesh.convertToFlatShadedMesh();
		const [positions, normals] = [mesh.getVerticesData("position")!, mesh.getVerticesData("normal")!];
		// Flat shading gives each of the 36 triangle corners a vertex of its own, since corners
		// shared between faces can't hold several normals.
		expect(normals).toHaveLength(36 * 3);
		// Each corner lies at distance 1 along its face's normal, so the product is 1 for a normal
		// that points outwards and -1 for one that points inwards.
		const outside = Array.from({ length: 36 }, (_, at) => Vector3.FromArray(positions, at * 3).dot(Vector3.FromArray(normals, at * 3)));
		expect(Math.min(...outside)).toBeCloseTo(1);
	}
});

test("levels of detail are sorted from far to near, and cull where they have no mesh", () => {
	const [master, middle, coarse] = [box("master"), box("middle"), box("coarse")];
	// Added out of order on purpose; the list has to sort itself.
	master.addLODLevel(100, middle).addLODLevel(500, null).addLODLevel(300, coarse);
	expect(master.getLODLevels().map((level) => [level.distanceOrScreenCoverage, level.mesh?.name])).toEqual([
		[500, undefined],
		[300, "coarse"],
		[100, "middle"],
	]);
	// A level starts exactly at its distance: 299 still gives "middle", 300 gives "coarse", and
	// 500 gives no mesh at all.
	expect([50, 100, 299, 300, 500].map((distance) => master.getLODAt(distance)?.name)).toEqual([
		"master",
		"middle",
		"middle",
		"coarse",
		undefined,
	]);
	expect(middle._masterMesh).toBe(master);
	const camera = new FreeCamera("eye", new Vector3(0, 0, -50), scene);
	const seen = [50, 150, 350, 550].map((distance) => {
		camera.position.z = -distance;
		return scene.getActiveMeshes().map(({ name }) => name);
	});
	// All three boxes stand at the origin, yet one at most is active: a mesh that serves as a
	// level isn't drawn on its own account.
	expect(seen).toEqual([["master"], ["middle"], ["coarse"], []]);
	// Passing null removes the level that culls.
	master.removeLODLevel(null).removeLODLevel(middle);
	expect(master.getLODLevels()).toHaveLength(1);
	expect(middle._masterMesh).toBeNull();
});

describe("merging", () => {
	test("bakes each source's world transform, under whatever parents, and keeps fronts outside", () => {
		const parent = new TransformNode("parent", scene);
		parent.position.x = 100;
		// The negative z mirrors the box, which turns its triangles inside out unless merging
		// reverses them.
		parent.scaling.set(2, 2, -2);
		const [one, other] = [box("one"), box("other")];
		other.geometry!.removeVerticesData("normal");
		one.parent = parent;
		other.position.y = 10;
		const merged = Mesh.MergeMeshes([one, new Mesh("empty", scene), other], { disposeSource: false })!;
		// `one` reaches from 98 to 102 in x and from -2 to 2 in y and z; `other` reaches from -1
		// to 1 in x and z and from 9 to 11 in y. The empty mesh adds nothing.
		expect(worldBox(merged)).toEqual([
			[-1, -2, -2],
			[102, 11, 2],
		]);
		expect(merged.getTotalVertices()).toBe(48);
		expect(one.isDisposed()).toBe(false);

		const { positions, normals, indices } = VertexData.ExtractFromMesh(merged);
		const computed = new Float32Array(normals!.length);
		VertexData.ComputeNormals(positions!, indices!, computed);
		// Normals computed from the winding must agree with the stored ones. This fails if the
		// mirrored box kept its winding, or if the box without normals was given none.
		expect([...computed].every((value, at) => Math.abs(value - normals![at]!) < 1e-5)).toBe(true);
	});

	test("makes one part for each source when asked, and nothing out of nothing", () => {
		const merged = Mesh.MergeMeshes([box("one"), box("other")], { subdivideWithSubMeshes: true })!;
		// The second part starts behind the 24 vertices and 36 indices of the first.
		expect(merged.subMeshes.map((part) => [part.materialIndex, part.verticesStart, part.indexStart, part.indexCount])).toEqual([
			[0, 0, 0, 36],
			[1, 24, 36, 36],
		]);
		// The sources are gone, because without `disposeSource: false` merging disposes them.
		expect(scene.meshes).toEqual([merged]);
		expect(Mesh.MergeMeshes([new Mesh("empty", scene)])).toBeNull();
	});
});

test("a simplified mesh has about the triangles asked for and keeps the shape", async () => {
	const sphere = MeshBuilder.CreateSphere("ball", { diameter: 100, segments: 48 }, scene);
	const results: Mesh[] = [];
	await sphere.simplify([{ distance: 100, quality: 0.05, optimizeMesh: true }], (mesh) => results.push(mesh));
	const [simplified] = results;
	const triangles = simplified!.getTotalIndices() / 3;
	expect(triangles).toBeGreaterThan(100);
	expect(triangles).toBeLessThanOrEqual(Math.ceil((sphere.getTotalIndices() / 3) * 0.05));
	const { radius } = simplified!.getBoundingInfo().boundingSphere;
	// The bounding sphere encloses the corners of the bounding box, so the full ball has about 50
	// * √3 = 86.6, not 50. More than 80 means that it hardly shrank.
	expect(radius).toBeGreaterThan(80);
	// No hole: each edge has a triangle on both sides.
	const { indices } = VertexData.ExtractFromMesh(simplified!);
	const edges = new Map<string, number>();
	for (let at = 0; at < indices!.length; at++) {
		// The last corner of a triangle connects back to its first: index 5 pairs with index 3.
		const [from, to] = [indices![at]!, indices![at % 3 === 2 ? at - 2 : at + 1]!];
		// The smaller index comes first, so that neighbouring triangles, which run along an edge
		// in opposite directions, count towards the same key.
		const edge = from < to ? `${from}-${to}` : `${to}-${from}`;
		edges.set(edge, (edges.get(edge) ?? 0) + 1);
	}
	expect([...edges.values()].every((count) => count === 2)).toBe(true);
	expect(sphere.getLODLevels()[0]!.mesh).toBe(simplified);
});

test("a ground knows its height, also when it is moved and rotated", () => {
	const ground = MeshBuilder.CreateGround("ground", { width: 100, height: 60, subdivisions: 10 }, scene);
	const positions = ground.getVerticesData("position")!;
	for (let at = 0; at < positions.length; at += 3) {
		// Makes a slope on which the height is a tenth of x.
		positions[at + 1] = positions[at]! / 10;
	}
	ground.updateVerticesData("position", positions);
	ground.position.set(0, 5, 0);
	// 23 / 10 on the slope plus 5 for the position gives 7.3.
	expect(ground.getHeightAtCoordinates(23, 11)).toBeCloseTo(7.3, 4);
	ground.rotation.y = Math.PI;
	// After half a turn, x = 23 in the world is x = -23 on the ground: 5 - 2.3 = 2.7.
	expect(ground.getHeightAtCoordinates(23, 11)).toBeCloseTo(2.7, 4);
	// Beyond the ground the answer is 0, not the ground's own height of 5.
	expect(ground.getHeightAtCoordinates(500, 0)).toBe(0);
});

test("thin instances widen the bounds of their mesh", () => {
	const mesh = box("grass");
	mesh.thinInstanceAdd([Matrix.Translation(10, 0, 0), Matrix.Translation(-5, 0, 0)]);
	// Replaces the instance at x = -5, so the bounds must also shrink: the lowest x is -1 again,
	// not -6.
	mesh.thinInstanceSetMatrixAt(1, Matrix.Translation(0, 20, 0));
	expect(worldBox(mesh)).toEqual([
		[-1, -1, -1],
		[11, 21, 1],
	]);
	expect(mesh.thinInstanceGetWorldMatrices()[1]!.getTranslation()).toEqual(new Vector3(0, 20, 0));
	expect(() => mesh.thinInstanceSetMatrixAt(2, new Matrix())).toThrow("no thin instance 2");
});

test("values that the animation prompt finds on a mesh hold neither vertices nor a way back into the scene", () => {
	const mesh = box("mesh");
	const instance = mesh.createInstance("instance");
	// Makes a circle, as the mesh lists its instance and the instance names the mesh as its
	// parent. `JSON.stringify` throws if both directions are enumerable.
	instance.parent = mesh;
	expect(JSON.stringify([mesh, instance, mesh.geometry]).length).toBeLessThan(5000);
	// Hiding properties from enumeration must not go so far as to hide the material.
	expect(Object.keys(mesh)).toContain("_material");
});
