/*
 * Checks picking from the ray through a pixel to hits on surfaces, instances, deformed meshes,
 * lines and points, on an engine that draws nothing. A new engine and scene are made before each
 * test, so meshes left behind by one cannot be hit in the next. Many tests shoot parallel rays
 * along z from z = -100, which lets expected distances be read off the geometry. Others project a
 * known point to the screen and pick there, or compare with a plain search through all triangles.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { ArcRotateCamera } from "../cameras/arcRotateCamera.ts";
import { Camera } from "../cameras/camera.ts";
import { FreeCamera } from "../cameras/freeCamera.ts";
import { NullEngine } from "../engine/nullEngine.ts";
import { StandardMaterial } from "../materials/standardMaterial.ts";
import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import { Viewport } from "../maths/viewport.ts";
import { Bone, Mesh, MeshBuilder, MorphTarget, MorphTargetManager, Skeleton } from "../meshes/index.ts";
import { Scene } from "../scene/scene.ts";
import { PreparePicking, Ray } from "./index.ts";

let scene: Scene;
let engine: NullEngine;
beforeEach(() => {
	engine = new NullEngine({ renderWidth: 800, renderHeight: 400 });
	scene = new Scene(engine);
});

/**
 * The direction has length 1, so distances are world units: the front of a box of size 2 at the
 * origin, at z = -1, is hit at 99.
 */
const towards = (x: number, y: number) => new Ray(new Vector3(x, y, -100), new Vector3(0, 0, 1), 1000);
/**
 * Adding 0 turns -0 into 0, which toEqual would otherwise tell apart.
 */
const rounded = (vector: Vector3 | null | undefined) => vector?.asArray().map((value) => Math.round(value * 1e3) / 1e3 + 0);

describe("the ray through a pixel", () => {
	// Functions rather than cameras, because the scene they need exists only once beforeEach has
	// run.
	const cameras = {
		free: () => {
			const camera = new FreeCamera("camera", new Vector3(30, 20, -50), scene);
			camera.rotation.set(0.3, -0.4, 0.2);
			return camera;
		},
		"far away": () => new FreeCamera("camera", new Vector3(1_000_000, 0, -50), scene),
		orthographic: () => {
			const camera = new ArcRotateCamera("camera", -1, 1, 50, Vector3.Zero(), scene);
			camera.mode = Camera.ORTHOGRAPHIC_CAMERA;
			return camera;
		},
		"in a corner": () => {
			const camera = new FreeCamera("camera", new Vector3(0, 0, -50), scene);
			// The lower right of the view, 200 by 200 of the 800 by 400 pixels.
			camera.viewport = new Viewport(0.75, 0, 0.25, 0.5);
			return camera;
		},
	};

	test.each(Object.entries(cameras))("meets the point that is drawn there: camera %s", (_name, make) => {
		const camera = make();
		camera.maxZ = 1_500_000;
		for (const level of [1, 0.5, 2]) {
			engine.hardwareScalingLevel = level;
			// Given along the camera's own axes, so the point lies ahead of it however it is
			// turned.
			const point = camera.globalPosition.add(camera.getDirection(new Vector3(5, -3, 40)));
			const { viewport } = camera;
			const [width, height] = [engine.getRenderWidth(), engine.getRenderHeight()];
			// What the renderer does: clip space → the viewport, which counts from the bottom.
			const clip = Vector3.TransformPoint(point, camera.getTransformationMatrix());
			// The last factor turns render pixels into page pixels, which createPickingRay
			// expects. At level 1 the middle of the corner viewport is x = (0.75 + 0.5 * 0.25) *
			// 800 = 700 and y = (1 - 0.5 * 0.5) * 400 = 300.
			const x = (viewport.x + ((clip.x + 1) / 2) * viewport.width) * width * level;
			const y = (1 - viewport.y - ((clip.y + 1) / 2) * viewport.height) * height * level;
			const ray = scene.createPickingRay(x, y, camera);
			const along = point.subtract(ray.origin);
			// With a unit direction, the cross product's length is the point's distance from the
			// ray's line. The tolerance grows with the coordinates, as rounding does: about 1 unit
			// at x = 1,000,000.
			expect(along.cross(ray.direction).length()).toBeLessThan(1e-6 * point.length());
			// The cross product is also zero for a ray pointing the opposite way; this rules that
			// out.
			expect(along.dot(ray.direction)).toBeGreaterThan(0);
		}
	});
});

describe("picking", () => {
	test("finds the nearest of what is pickable, visible and enabled; a predicate decides alone", () => {
		const meshes = [0, 10, 20, 30].map((z) => {
			const mesh = MeshBuilder.CreateBox(`${z}`, { size: 2 }, scene);
			mesh.position.z = z;
			return mesh;
		});
		// Each of the three nearer boxes fails a different condition of the default predicate,
		// which leaves the one at z = 30.
		meshes[0]!.isPickable = false;
		meshes[1]!.isVisible = false;
		meshes[2]!.setEnabled(false);
		expect(scene.pickWithRay(towards(0, 0)).pickedMesh?.name).toBe("30");
		expect(scene.pickWithRay(towards(0, 0), () => true).pickedMesh?.name).toBe("0");
		expect(scene.pickWithRay(towards(5, 0)).hit).toBe(false);
		// A length of 50 ends the ray at z = -50, well before the first box.
		expect(scene.pickWithRay(new Ray(new Vector3(0, 0, -100), Vector3.Forward(), 50), () => true).hit).toBe(false);
	});

	test("finds a sky behind everything, whatever its size", () => {
		new FreeCamera("camera", new Vector3(0, 0, -100), scene);
		// With a half size of 10, the sky has a wall nearer to the ray's start than the box's
		// front at distance 95. The box wins only because skies are sorted last and the search
		// stops at them once something else is hit.
		const sky = MeshBuilder.CreateBox("sky", { size: 20, sideOrientation: 1 }, scene);
		sky.infiniteDistance = true;
		const box = MeshBuilder.CreateBox("box", { size: 10 }, scene);
		expect(scene.pickWithRay(towards(0, 0))?.pickedMesh).toBe(box);
		expect(scene.pickWithRay(towards(50, 0))?.pickedMesh ?? null).toBeNull();
		// Runs exactly along an edge of the box, where a miss would let the sky through.
		expect(scene.pickWithRay(towards(5, 5))?.pickedMesh).toBe(box);
		box.dispose();
		expect(scene.pickWithRay(towards(0, 0))?.pickedMesh).toBe(sky);
	});

	test("finds what a ray along an axis just touches", () => {
		const box = MeshBuilder.CreateBox("box", { size: 2 }, scene);
		for (const [x, y] of [
			[1, 0],
			[-1, 0],
			[0, 1],
			[0, -1],
		] as const) {
			// At x = 1 the ray starts level with the box's side and never moves on that axis, so
			// the box test computes 0 * Infinity = NaN. That must neither raise the entry nor
			// lower the exit.
			expect(scene.pickWithRay(towards(x, y)).pickedMesh).toBe(box);
		}
	});

	test("tells point, distance, world normal and texture coordinates, whatever the mesh's scaling", () => {
		const mesh = MeshBuilder.CreateSphere("ball", { diameter: 2, segments: 64 }, scene);
		// The radius of 1 becomes 20 along z, so the front stands at z = -20, 80 from the ray's
		// start. The negative scaling mirrors the ball, yet its normal must still point at the
		// viewer.
		mesh.scaling.set(10, 10, -20);
		mesh.position.x = 5;
		const found = scene.pickWithRay(towards(5, 0.001));
		expect(rounded(found.pickedPoint)![2]).toBeCloseTo(-20, 1);
		expect(found.distance).toBeCloseTo(80, 1);
		expect(found.getNormal()!.z).toBeCloseTo(-1, 3);
		expect(found.getTextureCoordinates()!.y).toBeCloseTo(0.5, 2);
	});

	test("takes instances and thin instances as themselves", () => {
		const source = MeshBuilder.CreateBox("source", { size: 2 }, scene);
		const instance = source.createInstance("instance");
		instance.position.x = 10;
		expect(scene.pickWithRay(towards(10, 0)).pickedMesh).toBe(instance);
		source.thinInstanceAdd([Matrix.Translation(0, 50, 0), Matrix.Translation(0, 60, 0)]);
		expect(scene.pickWithRay(towards(0, 60))).toMatchObject({ pickedMesh: source, thinInstanceIndex: 1 });
	});

	test("a triangle predicate that asks for fronts works on mirrored meshes too", () => {
		// Positive turns would give a normal along the ray; below zero it points against it, which
		// makes the triangle a front.
		const isFront = (p0: Vector3, p1: Vector3, p2: Vector3, ray: Ray) => p0.subtract(p1).cross(p2.subtract(p1)).dot(ray.direction) < 0;
		const box = MeshBuilder.CreateBox("box", { size: 2 }, scene);
		// The second and third scaling have a negative determinant. If mirroring swapped the
		// sides, the predicate would reject z = -1 and the far side at z = 1 would be found.
		for (const scaling of [new Vector3(1, 1, 1), new Vector3(-1, 1, 1), new Vector3(-1, -1, -1)]) {
			box.scaling = scaling;
			expect(rounded(scene.pickWithRay(towards(0.3, 0.2), undefined, isFront).pickedPoint)).toEqual([0.3, 0.2, -1]);
		}
	});

	test("hits skinned and morphed meshes where they are drawn, frame after frame", () => {
		const mesh = MeshBuilder.CreateBox("skin", { size: 2 }, scene);
		mesh.skeleton = new Skeleton("skeleton", "", scene);
		const bone = new Bone("bone", mesh.skeleton);
		// All indices are 0 and only the first of each vertex's four weights is 1, so the whole
		// box follows the single bone rigidly.
		mesh.setVerticesData("matricesIndices", new Float32Array(24 * 4));
		mesh.setVerticesData(
			"matricesWeights",
			new Float32Array(24 * 4).map((_, at) => (at % 4 === 0 ? 1 : 0)),
		);
		// The second round shows that a new pose replaces the one measured before; the empty
		// middle shows that the resting box is not hit.
		for (const x of [30, 60]) {
			bone.position.x = x;
			expect(scene.pickWithRay(towards(x, 0)).pickedMesh).toBe(mesh);
			expect(scene.pickWithRay(towards(0, 0)).hit).toBe(false);
		}
		// A quarter turn: what is seen from the front is its former right side.
		bone.rotation.y = Math.PI / 2;
		expect(rounded(scene.pickWithRay(towards(60, 0)).getNormal())).toEqual([0, 0, -1]);
		const shown = Mesh.MergeMeshes([mesh], { disposeSource: false, asShown: true })!;
		// Merging as shown puts the pose into the vertices, hence a centre near x = 60; without it
		// they stay at rest around 0.
		expect(
			[shown, Mesh.MergeMeshes([mesh], { disposeSource: false })!].map((merged) => merged.getBoundingInfo().boundingBox.center.x),
		).toEqual([expect.closeTo(60), 0]);
		expect(towards(60, 0).intersectsMesh(shown).getNormal()!.z).toBeCloseTo(-1);
		// Slicing copies the list, so disposing cannot upset the walk, and spares the skinned
		// mesh, which was made first.
		scene.meshes.slice(1).map((merged) => merged.dispose());

		const morphed = MeshBuilder.CreateBox("morphed", { size: 2 }, scene);
		const target = MorphTarget.FromMesh(morphed);
		// Every third value from the second on is a y, so the target is the same box 40 higher. At
		// an influence of 0.5 it is drawn around y = 20.
		target.positions = target.positions!.map((value, at) => (at % 3 === 1 ? value + 40 : value));
		morphed.morphTargetManager = new MorphTargetManager(scene);
		morphed.morphTargetManager.addTarget(target);
		expect(scene.pickWithRay(towards(0, 0)).pickedMesh).toBe(morphed);
		target.influence = 0.5;
		expect(scene.pickWithRay(towards(0, 20)).pickedMesh).toBe(morphed);
	});

	test("one mesh alone is hit whatever its flags; the geometry's changes count at once", () => {
		const mesh = MeshBuilder.CreateBox("box", { size: 2 }, scene);
		mesh.isPickable = false;
		mesh.setEnabled(false);
		expect(towards(0, 0).intersectsMesh(mesh).distance).toBeCloseTo(99);
		// Moves the front from z = -1 to z = -10, so a hit still at 99 would mean that old
		// triangles were used.
		mesh.bakeTransformIntoVertices(Matrix.Scaling(10, 10, 10));
		expect(towards(0, 0).intersectsMesh(mesh).distance).toBeCloseTo(90);
		expect(towards(0, 0).intersectsMesh(new Mesh("empty", scene)).hit).toBe(false);
	});

	test("large meshes get ready one after the other, and are hit rightly before", async () => {
		const grounds = [1, 2].map((name) => {
			// Each ground has 180 * 180 * 2 = 64,800 triangles.
			const ground = MeshBuilder.CreateGround(`${name}`, { width: 10, height: 10, subdivisions: 180 }, scene);
			ground.position.x = name * 20;
			// Stands the ground upright, across the rays.
			ground.rotation.x = -Math.PI / 2;
			return ground;
		});
		const ready = PreparePicking(scene.meshes);
		expect(ready).not.toBeNull();
		// Asked before the promise is awaited, so the answer must not depend on the preparation
		// being complete.
		expect(scene.pickWithRay(towards(40, 1)).pickedMesh).toBe(grounds[1]);
		await ready;
		expect(PreparePicking(scene.meshes)).toBeNull();
		expect(scene.pickWithRay(towards(20, 1)).pickedMesh).toBe(grounds[0]);
	});

	test("agrees with a search through all triangles", () => {
		const mesh = MeshBuilder.CreateTorusKnot("knot", { radius: 30, tube: 8, radialSegments: 90, tubularSegments: 20 }, scene);
		const [positions, indices] = [mesh.getVerticesData("position")!, mesh.getIndices()!];
		let hits = 0;
		for (let x = -50; x <= 50; x += 7) {
			const ray = towards(x, x / 3);
			const point = (vertex: number) => Vector3.FromArray(positions, indices[vertex]! * 3);
			let nearest = Number.POSITIVE_INFINITY;
			for (let at = 0; at < indices.length; at += 3) {
				const [a, b, c] = [point(at), point(at + 1), point(at + 2)];
				// Tells by its sign on which side of the edge from p to q the ray passes, seen
				// along z.
				const side = (p: Vector3, q: Vector3) => (q.x - p.x) * (ray.origin.y - p.y) - (q.y - p.y) * (ray.origin.x - p.x);
				const [one, two, three] = [side(a, b), side(b, c), side(c, a)];
				// Either sign will do as long as all three agree, so triangles turned away count
				// as well.
				if ((one >= 0 && two >= 0 && three >= 0) || (one <= 0 && two <= 0 && three <= 0)) {
					// Each value weighs the corner opposite its edge: with one = 2, two = 1 and
					// three = 1, z is (a.z + b.z + 2 * c.z) / 4. The smallest z is the nearest, as
					// the rays run along +z.
					nearest = Math.min(nearest, (two * a.z + three * b.z + one * c.z) / (one + two + three));
				}
			}
			const found = ray.intersectsMesh(mesh);
			expect(found.hit).toBe(nearest < Number.POSITIVE_INFINITY);
			if (found.hit) {
				hits++;
				expect(found.pickedPoint!.z).toBeCloseTo(nearest, 3);
			}
		}
		// Without this, the test would also pass if every ray missed.
		expect(hits).toBeGreaterThan(3);
	});

	test("lines and points are hit where they are drawn, some pixels beside them too, and nowhere else", () => {
		const camera = new FreeCamera("camera", new Vector3(0, 0, -100), scene);
		scene.activeCamera = camera;
		const viewport = camera.viewport.toPixels(engine.getRenderWidth(), engine.getRenderHeight());
		const pixelAt = (x: number, y: number) => Vector3.Project(new Vector3(x, y, 0), new Matrix(), scene.getTransformMatrix(), viewport);
		const pick = (x: number, y: number, right = 0) => {
			const position = pixelAt(x, y);
			return scene.pick((position.x + right) * engine.hardwareScalingLevel, position.y * engine.hardwareScalingLevel);
		};
		const lines = MeshBuilder.CreateLines("lines", { points: [new Vector3(10, -20, 0), new Vector3(10, 20, 0)] }, scene);
		const cloud = new Mesh("cloud", scene);
		cloud.setVerticesData("position", [-20, 0, 0, -10, 0, 0, -15, 10, 0]);
		// As a surface these would form one triangle around (-15, 3). As a cloud they are three
		// separate points, so that spot is a miss and faceId 1 names the point at (-10, 0).
		cloud.setIndices([0, 1, 2]);
		cloud.material = Object.assign(new StandardMaterial("points", scene), { pointsCloud: true });
		// Shifts of 0 and 2 pixels lie within the reach of 3 in pickPrimitives, a shift of 9 does
		// not.
		expect([pick(10, 5).pickedMesh, pick(10, 5, 2).pickedMesh, pick(10, 5, 9).pickedMesh]).toEqual([lines, lines, null]);
		// The picked point lies on the line itself, between its ends, where it comes nearest to
		// the ray.
		expect(pick(10, 5).pickedPoint!.equalsWithEpsilon(new Vector3(10, 5, 0), 1e-3)).toBe(true);
		// Between its points a cloud has no surface.
		expect([pick(-10, 0).pickedMesh, pick(-10, 0, 2).faceId, pick(-15, 3).pickedMesh]).toEqual([cloud, 1, null]);
	});
});
