/*
 * Checks where cameras stand, where they look and what they show, against numbers that can be
 * worked out by hand, on a NullEngine and so without a browser. Each test gets a new scene through
 * one shared variable, puts a camera into it and compares directions, positions or projected
 * points. Tests of movement only ask for it, through fields such as cameraDirection, and must
 * render frames before they read the result; tests of aim and projection read the camera directly.
 * The later tests cover records, clones, the frustum, rays and orthographic bounds.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { NullEngine } from "../engine/nullEngine.ts";
import { Vector3 } from "../maths/vector3.ts";
import { Mesh, MeshBuilder } from "../meshes/index.ts";
import "../picking/index.ts";
import { Scene } from "../scene/scene.ts";
import { TransformNode } from "../scene/transformNode.ts";
import { ArcRotateCamera, Camera, FreeCamera } from "./index.ts";

let scene: Scene;

// The view has an aspect of 2 and its middle at (100, 50); the expected pixels and edges below
// depend on that size.
beforeEach(() => {
	scene = new Scene(new NullEngine({ renderWidth: 200, renderHeight: 100 }));
});

/**
 * The second argument of expect puts the actual coordinates into the failure message, which would
 * otherwise only say that false is not true.
 */
function expectNear(actual: Vector3, x: number, y: number, z: number) {
	expect(actual.equalsWithEpsilon(new Vector3(x, y, z), 1e-6), `${actual.asArray()}`).toBe(true);
}

const ahead = (camera: Camera) => camera.getDirection(Vector3.Forward());

describe("a free camera", () => {
	// Unturned, the camera looks along +z. A positive angle about x tips it down, and a positive
	// one about y turns it towards +x.
	test.each([
		[
			[Math.PI / 2, 0, 0],
			[0, -1, 0],
		],
		[
			[0, Math.PI / 2, 0],
			[1, 0, 0],
		],
		[
			[0, -Math.PI / 2, 0],
			[-1, 0, 0],
		],
		[
			[0, Math.PI, 0],
			[0, 0, -1],
		],
	])("turned by %j looks along %j", (angles, [x, y, z]) => {
		const camera = new FreeCamera("camera", Vector3.Zero(), scene);
		camera.rotation.copyFrom(Vector3.FromArray(angles));
		expectNear(ahead(camera), x!, y!, z!);
	});

	test("has a target straight ahead before and after it is aimed or rotated", () => {
		const camera = new FreeCamera("camera", new Vector3(0, 0, -10), scene);
		// A camera that was never aimed has its target one unit ahead: -10 + 1 = -9.
		expectNear(camera.target, 0, 0, -9);
		camera.target = new Vector3(10, 0, -10);
		expectNear(camera.target, 10, 0, -10);
		// Aiming at (10, 0, -10) made the distance 10. Turning back to +z keeps that distance, so
		// the target comes to -10 + 10 = 0.
		camera.rotation.y = 0;
		expectNear(camera.target, 0, 0, 0);
		// Writing one component must aim the camera too: from (0, 0, -10) to (10, 0, 0) is halfway
		// between +x and +z.
		camera.target.x = 10;
		expectNear(ahead(camera), Math.SQRT1_2, 0, Math.SQRT1_2);
	});

	test("keeps its target while it flies back and towards it, until it has passed it", () => {
		const camera = new FreeCamera("camera", Vector3.Zero(), scene);
		scene.useConstantAnimationDeltaTime = true;
		// Asks for the whole distance at once and renders enough frames for it to be used up. With
		// 0 digits, toBeCloseTo accepts a remainder of less than half a unit.
		const fly = (distance: number) => {
			const { z } = camera.position;
			camera.cameraDirection.set(0, 0, distance);
			for (let frame = 0; frame < 100; frame++) {
				scene.render();
			}
			expect(camera.position.z - z).toBeCloseTo(distance, 0);
		};
		fly(-100);
		expect(Vector3.Distance(camera.target, camera.position)).toBeCloseTo(1, 6); // never aimed
		camera.target = new Vector3(0, 0, 300);
		// From about -100 the camera goes back to -600 and then forward to 100, which is still
		// short of the target at 300.
		for (const distance of [-500, 700]) {
			fly(distance);
			expectNear(camera.target, 0, 0, 300);
		}
		// This ends near 500, beyond the target, so the camera falls back to a target one unit
		// ahead.
		fly(400);
		expect(Vector3.Distance(camera.target, camera.position)).toBeCloseTo(1, 6);
	});

	test("hits its target under a scaled and rotated parent, and straight below", () => {
		const crane = new TransformNode("crane", scene);
		crane.position.set(100, 50, 0);
		crane.rotation.set(0, 1, 0);
		// The negative factor mirrors the crane's space. The camera's local (0, 1, 0) becomes
		// (100, 150, 0) in the world, and its aim has to be right from there.
		crane.scaling.set(100, 100, -100);
		const camera = new FreeCamera("camera", new Vector3(0, 1, 0), scene);
		camera.parent = crane;
		camera.setTarget(new Vector3(5, 5, 5));
		expectNear(ahead(camera), ...(new Vector3(5, 5, 5).subtract(camera.globalPosition).normalize().asArray() as [number, number, number]));
		// A pure rotation has determinant 1. Had the crane's scaling got into the matrix, it would
		// be 100 · 100 · -100, or -1,000,000.
		expect(camera.getWorldMatrix().determinant()).toBeCloseTo(1, 6);
		camera.parent = null;
		// Straight down is a case of its own, because the view direction is then parallel to the
		// up axis.
		camera.setTarget(new Vector3(0, -5, 0));
		expectNear(ahead(camera), 0, -1, 0);
	});

	test("shows its target in the middle of the view", () => {
		const camera = new FreeCamera("camera", new Vector3(3, 4, -50), scene);
		const target = new Vector3(-20, 7, 30);
		camera.setTarget(target);
		// The new node's world matrix is the identity, so the target is projected from world
		// coordinates as they are.
		const { x, y } = Vector3.Project(
			target,
			new TransformNode("", scene).getWorldMatrix(),
			scene.getTransformMatrix(),
			camera.viewport.toPixels(200, 100),
		);
		expect([x, y]).toEqual([expect.closeTo(100, 6), expect.closeTo(50, 6)]);
	});

	test("does all of an asked movement, whatever the frame rate", () => {
		const camera = new FreeCamera("camera", Vector3.Zero(), scene);
		scene.useConstantAnimationDeltaTime = true;
		camera.cameraDirection.x = 100;
		camera.cameraRotation.y = 1;
		// The movement is spread over frames, so the test renders until practically nothing is
		// left of it. The turn is checked more strictly, to within 0.005.
		for (let frame = 0; frame < 200; frame++) {
			scene.render();
		}
		expect(camera.position.x).toBeCloseTo(100, 0);
		expect(camera.rotation.y).toBeCloseTo(1, 2);
	});

	test("flies as far in the world below a model in metres", () => {
		const model = new TransformNode("model", scene);
		model.scaling.set(100, 100, 100);
		const camera = new FreeCamera("camera", Vector3.Zero(), scene);
		camera.parent = model;
		scene.useConstantAnimationDeltaTime = true;
		camera.cameraDirection.x = 100;
		for (let frame = 0; frame < 200; frame++) {
			scene.render();
		}
		// Only the world position shows this: under a scaling of 100, the local position changes
		// by about 1. Movement applied to the local position unconverted would carry the camera
		// 10,000 units.
		expect(camera.globalPosition.x).toBeCloseTo(100, 0);
	});
});

describe("an orbiting camera", () => {
	const make = (alpha: number, beta: number, radius: number) => new ArcRotateCamera("camera", alpha, beta, radius, Vector3.Zero(), scene);

	test("stands on the -z axis at alpha -π/2 and beta π/2", () => {
		const camera = make(-Math.PI / 2, Math.PI / 2, 10);
		expectNear(camera.position, 0, 0, -10);
		expectNear(ahead(camera), 0, 0, 1);
	});

	test("works straight above its target", () => {
		// With beta 0 the camera is on the vertical axis through its target, where the view
		// direction and the up axis are parallel.
		const camera = make(0, 0, 10);
		expectNear(camera.globalPosition, 0, 10, 0);
		expectNear(ahead(camera), 0, -1, 0);
		camera.beta = 0.35 * Math.PI;
		camera.alpha = -0.666 * Math.PI;
		expectNear(ahead(camera), ...(camera.globalPosition.normalize().negate().asArray() as [number, number, number]));
		// Above the target, x and z are both 0 and say nothing about alpha. The matrix must still
		// be free of NaN.
		camera.setPosition(new Vector3(0, 20, 0));
		expect([camera.beta, camera.radius]).toEqual([0, 20]);
		expect(camera.getWorldMatrix().asArray().every(Number.isFinite)).toBe(true);
	});

	test("zooms and pans an orthographic view as far as a perspective one, within its limits", () => {
		const camera = make(-Math.PI / 2, Math.PI / 2, 10);
		Object.assign(camera, { mode: Camera.ORTHOGRAPHIC_CAMERA, orthoLeft: -20, orthoRight: 20, orthoTop: 10, orthoBottom: -10 });
		camera.upperRadiusLimit = 20;
		// The bounds shrink by the same factor as the radius: 10, 20 and -10 become 5, 10 and -5.
		camera.zoom(0.5);
		expect([camera.radius, camera.orthoRight, camera.orthoBottom]).toEqual([5, 10, -5]);
		// A factor of 100 would give a radius of 500, but the limit stops it at 20. The bounds
		// must grow by the factor that was really applied, 20 / 5 = 4, and not by 100.
		camera.zoom(100);
		expect([camera.radius, camera.orthoRight, camera.orthoBottom]).toEqual([20, 40, -20]);
		// A drag over the full height of the view moves the target by the height shown, which is
		// now 20 - -20 = 40.
		camera.pan(0, camera.getEngine().getRenderHeight());
		expect(camera.target.y).toBeCloseTo(40);
	});

	test("finds angles and radius for a new position or target, written whole or in part", () => {
		const camera = make(-Math.PI / 2, Math.PI / 2, 10);
		camera.position.z = -30;
		// The matrix is computed before the radius is read, so the test doesn't demand that a
		// single written component takes effect at once.
		camera.getWorldMatrix();
		expect(camera.radius).toBeCloseTo(30);
		// A new target leaves the camera where it is, at z = -30, and changes the radius to 20.
		camera.target = new Vector3(0, 0, -10);
		expect(camera.radius).toBeCloseTo(20);
		expectNear(camera.position, 0, 0, -30);
		camera.target.x = 20;
		expectNear(ahead(camera), Math.SQRT1_2, 0, Math.SQRT1_2);
		camera.upperRadiusLimit = 15;
		camera.radius = 50;
		camera.getWorldMatrix();
		expect(camera.radius).toBe(15);
		// Lowering the limit is enough to pull the camera in at the next matrix, without a new
		// radius.
		camera.upperRadiusLimit = 12;
		camera.getWorldMatrix();
		expect(camera.radius).toBe(12);
	});
});

test.each([
	["FreeCamera", (s: Scene) => Object.assign(new FreeCamera("c", new Vector3(1, 2, 3), s), { speed: 20, maxZ: 1_500_000 })],
	["ArcRotateCamera", (s: Scene) => new ArcRotateCamera("c", 1, 1.2, 7, new Vector3(3, 2, 1), s)],
])("a %s comes back from its record and as a clone", (type, make) => {
	const camera = make(scene);
	// The trip through JSON shows that the record survives being saved as text.
	const record = JSON.parse(JSON.stringify(camera.serialize()));
	const parsed = Camera.Parse(record, scene)!;
	expect(parsed.getClassName()).toBe(type);
	expect(parsed.serialize()).toEqual(record);
	// The child is added after the record was taken, so it only matters to the clones: one copies
	// it under a name with its own as prefix, the other is told to leave children out.
	new TransformNode("lamp", scene).parent = camera;
	const clone = camera.clone("copy");
	expect([clone, camera.clone("bare", null, true)].map((copy) => copy.getChildren().map(({ name }) => name))).toEqual([["copy.lamp"], []]);
	expect(clone.getWorldMatrix().equalsWithEpsilon(camera.getWorldMatrix(), 1e-9)).toBe(true);
	expect(clone.uniqueId).not.toBe(camera.uniqueId);
	expect(Camera.Parse({ type: "Unknown" }, scene)).toBeNull();
});

test("the frustum holds what the view shows; an empty mesh counts as a point", () => {
	const camera = new FreeCamera("camera", Vector3.Zero(), scene);
	const box = MeshBuilder.CreateBox("box", { size: 2 }, scene);
	const probe = new Mesh("probe", scene);
	const see = (x: number, z: number) => {
		for (const mesh of [box, probe]) {
			mesh.position.set(x, 0, z);
		}
		return [camera.isInFrustum(box), camera.isInFrustum(probe)];
	};
	// Half the width of the view at a distance of 20: the tangent gives half the height, and the
	// aspect of 2 doubles it, to about 16.9.
	const edge = 20 * Math.tan(camera.fov / 2) * 2;
	expect(see(0, 20)).toEqual([true, true]);
	// The box reaches 1 unit to each side of its centre, so at edge + 0.5 it still touches the
	// view, while the probe, a mere point, is outside.
	expect(see(edge + 0.5, 20)).toEqual([true, false]);
	expect(see(edge + 2, 20)).toEqual([false, false]);
	expect(see(0, -20)).toEqual([false, false]);
	camera.rotation.y = Math.PI;
	expect(see(0, -20)).toEqual([true, true]);
});

test("a ray ahead hits whatever the camera sees", () => {
	const camera = new FreeCamera("camera", Vector3.Zero(), scene);
	// The distance lies within the ray's default length, which is the camera's maxZ of 10000.
	const target = MeshBuilder.CreateBox("target", { size: 100 }, scene);
	target.position.z = 5000;
	expect(scene.pickWithRay(camera.getForwardRay())?.pickedMesh).toBe(target);
});

test("orthographic bounds may be left open", () => {
	const camera = new FreeCamera("camera", new Vector3(0, 0, -5), scene);
	camera.mode = Camera.ORTHOGRAPHIC_CAMERA;
	const pixels = camera.viewport.toPixels(200, 100);
	const project = () =>
		Vector3.Project(new Vector3(10, 10, 0), new TransformNode("", scene).getWorldMatrix(), camera.getTransformationMatrix(), pixels);
	// With open bounds one unit is one pixel: 100 + 10 = 110, and 50 - 10 = 40, as pixels count
	// downwards.
	expect(project().x).toBeCloseTo(110);
	expect(project().y).toBeCloseTo(40);
	Object.assign(camera, { orthoLeft: -10, orthoRight: 10, orthoBottom: -10, orthoTop: 10 });
	expect(project().x).toBeCloseTo(150); // the view is twice as wide
	expect(project().y).toBeCloseTo(0);
});

test("the keys of a free camera travel with it, when somebody has chosen them", () => {
	const camera = new FreeCamera("camera", Vector3.Zero(), scene);
	expect(camera.serialize()).not.toHaveProperty("keysUp");
	camera.keysUp = [87];
	const copy = Camera.Parse(JSON.parse(JSON.stringify(camera.serialize())), scene) as FreeCamera;
	expect([copy.keysUp, copy.keysDown]).toEqual([[87], [40]]);
});

test("an orthographic camera keeps its height, and isn't stretched in a view of another shape", () => {
	const camera = new FreeCamera("plan", Vector3.Zero(), scene);
	camera.mode = Camera.ORTHOGRAPHIC_CAMERA;
	// The middle is (-15 + 25) / 2 = 5, and half the width is 30 · 2 / 2 = 30. The right edge is
	// therefore at 35, not 25, and the point (35, 15) falls in the corner.
	[camera.orthoLeft, camera.orthoRight, camera.orthoBottom, camera.orthoTop] = [-15, 25, -15, 15];
	const corner = Vector3.TransformPoint(new Vector3(35, 15, 10), camera.getTransformationMatrix());
	expectNear(corner, 1, 1, corner.z);
});
