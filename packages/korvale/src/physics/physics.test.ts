/*
 * Steps small scenes through the physics engine and compares where nodes end up with what
 * mechanics predicts. A test builds nodes, gives them aggregates, lets run() step the engine for
 * some simulated seconds, and then reads positions and velocities back. Gravity in the shared
 * scene is 981 units per second² downwards unless a test changes it, so a free fall covers about
 * 490 units in the first second, and many limits rest on that. The shared scene is made anew for
 * each test, whereas the physics library is started once for them all. As second argument of
 * toBeCloseTo, 0 allows a difference of 0.5, and -1 one of 5.
 */
import { beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import {
	Animation,
	Matrix,
	Mesh,
	MeshBuilder,
	NullEngine,
	PhysicsAggregate,
	PhysicsJoint,
	PhysicsMaterialCombineMode,
	PhysicsMotionType,
	PhysicsPlugin,
	PhysicsShape,
	PhysicsShapeType,
	Quaternion,
	Scene,
	StandardMaterial,
	startPhysics,
	TransformNode,
	Vector3,
} from "../index.ts";
import { getPhysicsBodies } from "./physicsBody.ts";
import { BodyCopy } from "./simulation/bodyCopy.ts";
import { getPhysicsLibrary } from "./simulation/library.ts";

/**
 * The helpers below read this when they are called, so they work only inside a test, after
 * beforeEach has filled it.
 */
let scene: Scene;

// The result is returned so that the test runner waits if it is a promise. Tests that call
// getPhysicsLibrary()! rely on the library being there.
beforeAll(() => startPhysics());
beforeEach(() => {
	scene = new Scene(new NullEngine());
	scene.enablePhysics(new Vector3(0, -981, 0), new PhysicsPlugin());
	// The runner calls a function returned from beforeEach after the test, so each scene is
	// disposed even if an expectation fails.
	return () => scene.dispose();
});

/**
 * Steps only the physics engine and doesn't render the scene. The number of frames is rounded:
 * run(0.02) gives 1.2 and thus one step, run(0) gives none. eachFrame comes after the step, so
 * what it changes takes effect in the next one.
 */
function run(seconds: number, framesPerSecond = 60, eachFrame = () => {}) {
	for (let frame = 0; frame < Math.round(seconds * framesPerSecond); frame++) {
		scene.getPhysicsEngine()!._step(1000 / framesPerSecond);
		eachFrame();
	}
}

function addGround(type: PhysicsShapeType = PhysicsShapeType.BOX) {
	const ground = MeshBuilder.CreateGround("ground", { width: 2000, height: 2000, subdivisions: 8 }, scene);
	// Without options the mass is 0, which makes the body static.
	return new PhysicsAggregate(ground, type);
}

/**
 * The box is centred on its position, so at rest on ground at height 0 its y is half its size.
 */
const addBox = (size = 100) => MeshBuilder.CreateBox("box", { size }, scene);

test.each([20, 60, 144])("a fall of 1,000 units takes 1.43 s at %i frames a second", (rate) => {
	const box = addBox();
	new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
	let seconds = 0;
	// The fall takes √(2 × 1000 / 981) ≈ 1.43 s, so 1.6 s are enough to pass the mark at each
	// rate.
	run(1.6, rate, () => {
		if (box.position.y > -1000) {
			seconds += 1 / rate;
		}
	});
	// Time is counted in whole frames, so one frame of error is allowed on top: at 20 frames a
	// second the tolerance is 0.02 + 0.05 = 0.07 s.
	expect(Math.abs(seconds - 1.43)).toBeLessThan(0.02 + 1 / rate);
});

test("a fall of 5,000 units isn't held at a speed, but the plug-in's limit is kept", () => {
	const box = addBox();
	const { body } = new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
	// After 3.2 s the fall is ½ × 981 × 3.2² ≈ 5023 units long, and the speed is 981 × 3.2 ≈ 3139.
	run(3.2);
	expect(box.position.y).toBeLessThan(-4900);
	// A precision of -2 allows a difference of 50.
	expect(body.getLinearVelocity().y).toBeCloseTo(-3139, -2);
	body.setLinearVelocity(new Vector3(1e6, 0, 0));
	// This is a single step, so the excessive speed has to be cut at once.
	run(0.02);
	expect(body.getLinearVelocity().x).toBeLessThan(20_100);
});

describe("each shape and motion type, under rotated and scaled parents, as mesh and as instance", () => {
	const shapes = [
		["box", PhysicsShapeType.BOX],
		["sphere", PhysicsShapeType.SPHERE],
		["capsule", PhysicsShapeType.CAPSULE],
		["cylinder", PhysicsShapeType.CYLINDER],
		["mesh", PhysicsShapeType.MESH],
	] as const;
	// Motion types are taken from the entries of PhysicsMotionType, so one that is added there
	// gets its cases here without further work.
	const cases = shapes.flatMap(([name, type]) =>
		Object.entries(PhysicsMotionType).flatMap(([motion, motionType]) =>
			[false, true].map((isInstance) => ({ name, type, motion, motionType, isInstance })),
		),
	);
	test.each(cases)("$name, $motion, instance: $isInstance", ({ type, motionType, isInstance }) => {
		addGround(PhysicsShapeType.MESH);
		const parent = new TransformNode("parent", scene);
		parent.scaling.set(2, 2, 2);
		parent.rotation.y = 0.5;
		parent.position.set(100, 50, 0);
		const source = MeshBuilder.CreateBox("source", { size: 50 }, scene);
		const node = isInstance ? source.createInstance("instance") : source;
		node.parent = parent;
		node.scaling.set(1, 2, 1);
		// This is a local height: with the parent's scale of 2 and its height of 50, the node
		// starts at 50 + 2 × 150 = 350 in world space.
		node.position.y = 150;
		const start = node.getAbsolutePosition();
		const aggregate = new PhysicsAggregate(node, type, { mass: 1 });
		// The aggregate has chosen DYNAMIC because the mass is above 0, so the type under test has
		// to be set afterwards.
		aggregate.body.setMotionType(motionType);
		run(3);
		const end = node.getAbsolutePosition();
		if (motionType !== PhysicsMotionType.DYNAMIC) {
			expect(end.equalsWithEpsilon(start)).toBe(true);
			return;
		}
		expect(end.y).toBeLessThan(start.y - 100);
		expect(end.y).toBeGreaterThan(40); // on the ground, whichever side it came to lie on
		// In world space the box measures 100 × 200 × 100, so its centre is 100 high if it stands
		// and 50 if it lies.
		expect(end.y).toBeLessThan(105);
		// The parent's scale must not leak into the node when the simulated transform is converted
		// back to local space.
		expect(node.scaling.asArray()).toEqual([1, 2, 1]);
	});
});

test.each([100, 30])("ten stacked boxes of %i units come to rest, and stay where they are", (size) => {
	addGround();
	const boxes = Array.from({ length: 10 }, (_, index) => {
		const box = addBox(size);
		// Leaves a gap of 1 below each box. With a size of 100, the box with index 3 starts at 1 +
		// 50 + 303 = 354 and should settle at 350.
		box.position.y = 1 + size / 2 + index * (size + 1);
		new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
		return box;
	});
	run(20);
	for (const [index, box] of boxes.entries()) {
		expect(Math.abs(box.position.y - (size / 2 + index * size))).toBeLessThan(2);
		expect(Math.hypot(box.position.x, box.position.z)).toBeLessThan(10);
	}
	// Copies are kept, because a position that is changed in place would otherwise be compared
	// with itself.
	const before = boxes.map((box) => box.position.clone());
	run(2);
	expect(boxes.every((box, index) => box.position.equalsWithEpsilon(before[index], 0.01))).toBe(true);
});

test.each([1, -1])("a mesh that moves rests on hilly ground that is a mesh, mirrored: %i", (mirror) => {
	const ground = MeshBuilder.CreateGround("ground", { width: 2000, height: 2000, subdivisions: 20 }, scene);
	const positions = ground.getVerticesData("position")!;
	for (let at = 0; at < positions.length; at += 3) {
		// The bowl rises from 0 in the middle to 250 at 1000 units along an axis. It is symmetric,
		// so mirroring it leaves the surface as it is and just reverses the winding of the
		// triangles.
		positions[at + 1] = (positions[at]! ** 2 + positions[at + 2]! ** 2) / 4000; // a bowl
	}
	// The new heights have to be in the mesh before the aggregate takes its triangles from there.
	ground.setVerticesData("position", positions);
	ground.scaling.x = mirror;
	new PhysicsAggregate(ground, PhysicsShapeType.MESH);
	const knot = MeshBuilder.CreateTorusKnot("knot", { radius: 60, tube: 20 }, scene);
	knot.position.set(300, 400, 0);
	new PhysicsAggregate(knot, PhysicsShapeType.MESH, { mass: 5, friction: 1 });
	run(8);
	// Below 10 the knot would have sunk into the bowl or fallen through it, and above 130 it would
	// not have come down properly.
	expect(knot.position.y).toBeGreaterThan(10);
	expect(knot.position.y).toBeLessThan(130);
});

test("the triangles of copies that come together are sorted once for each size", () => {
	// The spy still calls the real method, so the shapes are built as usual while the calls are
	// counted.
	const sort = vi.spyOn(getPhysicsLibrary()!.MeshShapeSettings.prototype, "Sanitize");
	const source = MeshBuilder.CreateGround("island", { width: 200, height: 200 }, scene);
	const islands = [source, ...Array.from({ length: 4 }, () => source.createInstance("island"))];
	const balls = islands.map((island, index) => {
		island.position.x = index * 1000;
		island.rotation.y = index;
		// Only the last island is larger. The others differ in position and rotation, which must
		// not lead to triangles of their own.
		island.scaling.x = island.scaling.z = index === 4 ? 2 : 1;
		// All five name the same mesh as the source of their triangles, which is what makes
		// sharing possible.
		new PhysicsAggregate(island, PhysicsShapeType.MESH, { mass: 0, mesh: source });
		const ball = MeshBuilder.CreateSphere("ball", { diameter: 20 }, scene);
		ball.position.set(index * 1000, 50, 0);
		new PhysicsAggregate(ball, PhysicsShapeType.SPHERE, { mass: 1 });
		return ball;
	});
	run(1);
	expect(balls.map(({ position }) => Math.round(position.y))).toEqual(Array(5).fill(10));
	// One call is for the four islands with scale 1, the other for the one with scale 2.
	expect(sort).toHaveBeenCalledTimes(2);
	sort.mockRestore();
});

test("masses and sizes that are missing give no unreal numbers", () => {
	addGround();
	const empty = new Mesh("empty", scene);
	empty.position.y = 10;
	// This mesh has no vertices, so the sphere gets no extent to take a radius from. It should
	// still land on the ground and not end at NaN.
	new PhysicsAggregate(empty, PhysicsShapeType.SPHERE, { mass: 1 });
	const weightless = addBox();
	weightless.position.y = 200;
	const { body } = new PhysicsAggregate(weightless, PhysicsShapeType.BOX, { mass: 1 });
	// The motion type stays DYNAMIC, since only the constructor of the aggregate derives it from
	// the mass. A dynamic body of mass 0 is expected to hover exactly where it is.
	body.setMassProperties({ mass: 0 });
	const unweighed = addBox();
	unweighed.position.set(300, 200, 0);
	// The properties are replaced and not merged, so the mass of 1 is gone and the simulation has
	// to find one itself. The box then falls like others.
	new PhysicsAggregate(unweighed, PhysicsShapeType.BOX, { mass: 1 }).body.setMassProperties({});
	run(2);
	expect(empty.position.y).toBeCloseTo(0, 0);
	expect(weightless.position.y).toBe(200);
	expect(unweighed.position.y).toBeCloseTo(50, 0);
});

test("scripts push, rotate and move bodies, and change gravity", () => {
	const box = addBox();
	const { body } = new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 2 });
	scene.getPhysicsEngine()!.setGravity(Vector3.Zero());
	// No step has run yet, so this call itself has to bring the body into the simulation. 200 / 2
	// kg gives 100 units per second.
	body.applyImpulse(new Vector3(200, 0, 0));
	run(1);
	expect(box.position.x).toBeCloseTo(100, 0);
	body.setLinearVelocity(Vector3.Zero());
	body.setAngularVelocity(new Vector3(0, Math.PI / 2, 0));
	run(0.5);
	// A quarter turn per second for half a second is an angle of π/4, so forward.x should be about
	// 0.71.
	expect(box.forward.x).toBeCloseTo(Math.sin(Math.PI / 4), 1);
	body.setTransform(new Vector3(0, 500, 0), Quaternion.Identity());
	// The spin from before would otherwise go on, as a new transform isn't meant to stop it.
	body.setAngularVelocity(Vector3.Zero());
	run(0.1);
	expect(box.position.equalsWithEpsilon(new Vector3(0, 500, 0), 0.1)).toBe(true);
	// A script that just writes the position is obeyed as well.
	box.position.x = -70;
	// Writes into the gravity vector itself, without the setter, and that must count as well.
	// Upwards from 500, the box gets to about 500 + 490 = 990 in a second.
	scene.getPhysicsEngine()!.gravity.y = 981;
	run(1);
	expect(box.position.x).toBeCloseTo(-70, 0);
	expect(box.position.y).toBeGreaterThan(900);
});

// A lift or a door waits for its passenger, longer than bodies take to fall asleep.
test.each([0, 3])("an animated body takes along what stands on it after %i s of rest", (rest) => {
	const lift = MeshBuilder.CreateBox("lift", { width: 400, height: 20, depth: 400 }, scene);
	new PhysicsAggregate(lift, PhysicsShapeType.BOX, { mass: 1 }).body.setMotionType(PhysicsMotionType.ANIMATED);
	const box = addBox();
	box.position.y = 60;
	new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1, friction: 1 });
	// With 0 this does no step, so the box first meets the lift when that already moves. With 3
	// the box has had time to fall asleep and must be woken.
	run(rest);
	run(2, 60, () => {
		lift.position.y += 1;
		lift.position.x += 0.5;
	});
	expect(box.position.y).toBeCloseTo(lift.position.y + 60, -1);
	// The lift travels 120 × 0.5 = 60 units sideways. Friction has to drag the box along, and it
	// may slip by up to 20.
	expect(box.position.x).toBeGreaterThan(40);
});

test.each<[string, (floor: Mesh, aggregate: PhysicsAggregate) => void]>([
	["ends", (floor) => floor.dispose()],
	["loses its body", (_, aggregate) => aggregate.dispose()],
	["is moved away", (floor) => void (floor.position.x += 2000)],
	["shrinks", (floor) => void floor.scaling.set(0.1, 1, 0.1)],
	["stays while gravity turns", () => scene.getPhysicsEngine()!.setGravity(new Vector3(981, 981, 0))],
])("what has come to rest on a floor moves on when the floor %s", (_, change) => {
	const floor = MeshBuilder.CreateBox("floor", { width: 400, height: 20, depth: 400 }, scene);
	const aggregate = new PhysicsAggregate(floor, PhysicsShapeType.BOX, { mass: 0 });
	const box = addBox();
	// The box covers x from 80 to 180. The floor reaches to 200, but only to 20 once it has shrunk
	// to a tenth, so nothing is left below the box.
	box.position.set(130, 60, 0);
	new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
	run(3);
	expect(box.position.y).toBeCloseTo(60, 0);
	change(floor, aggregate);
	run(1);
	// The difference is taken without its sign, because the turned gravity lifts the box whereas
	// the other changes let it fall.
	expect(Math.abs(box.position.y - 60)).toBeGreaterThan(100);
});

test("a new shape, material or motion type reaches the body", () => {
	const ground = addGround();
	ground.shape.material.restitution = 1;
	const box = addBox();
	box.position.y = 500;
	const aggregate = new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
	aggregate.shape = new PhysicsShape({ type: PhysicsShapeType.SPHERE }, scene);
	aggregate.shape.material = { friction: 0.5, restitution: 1 };
	let highest = 0;
	run(2, 60, () => {
		// Heights count only while the body rises. Otherwise the starting height of 500 would pass
		// for a bounce.
		highest = aggregate.body.getLinearVelocity().y > 0 ? Math.max(highest, box.position.y) : highest;
	});
	expect(highest).toBeGreaterThan(400);
	// With MINIMUM the 0 of the ground wins over the 1 of the ball, so the bouncing has to die
	// out. Both values are changed on a material already in use.
	ground.shape.material.restitutionCombine = PhysicsMaterialCombineMode.MINIMUM;
	ground.shape.material.restitution = 0;
	run(6);
	expect(box.position.y).toBeCloseTo(50, -1);
	aggregate.body.setMotionType(PhysicsMotionType.STATIC);
	// A static body must stay although the ground below it is gone.
	ground.dispose();
	run(1);
	expect(box.position.y).toBeCloseTo(50, -1);
});

test("what is slow bounces, too", () => {
	addGround().shape.material.restitution = 1;
	const ball = addBox();
	// The ball has a radius of 50 and so falls just 2 units, reaching √(2 × 981 × 2) ≈ 63 units
	// per second. Even such a slow impact should throw it back.
	ball.position.y = 52;
	const { shape, body } = new PhysicsAggregate(ball, PhysicsShapeType.SPHERE, { mass: 1 });
	shape.material = { friction: 0.5, restitution: 1 };
	let fastest = 0;
	run(0.5, 60, () => {
		fastest = Math.max(fastest, body.getLinearVelocity().y);
	});
	expect(fastest).toBeGreaterThan(20);
});

test("bodies that don't sync move nothing, and come back with their node", () => {
	const box = addBox();
	const aggregate = new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
	aggregate.body.disableSync = true;
	run(1);
	expect(box.position.y).toBe(0);
	// The setter lets the simulation move the node again only because the body isn't disposed.
	aggregate.body.disableSync = false;
	// This takes the body from the node without disposing it, so it can be given back below. In
	// the meantime it must not move the node.
	box.physicsBody = null;
	run(1);
	expect(box.position.y).toBe(0);
	box.physicsBody = aggregate.body;
	run(1);
	expect(box.position.y).toBeLessThan(-400);
});

test("fifty games leave the library no more memory than one", () => {
	const library = getPhysicsLibrary()!;
	const play = () => {
		const game = new Scene(new NullEngine());
		game.enablePhysics();
		const ground = MeshBuilder.CreateGround("ground", { width: 1000, height: 1000, subdivisions: 20 }, game);
		const { shape } = new PhysicsAggregate(ground, PhysicsShapeType.MESH);
		shape.material.frictionCombine = PhysicsMaterialCombineMode.MAXIMUM;
		for (const [index, type] of Object.values(PhysicsShapeType).entries()) {
			const ball = MeshBuilder.CreateSphere("ball", { diameter: 50 }, game);
			ball.position.set(index * 60, 40, 0);
			// The shifted centre of mass and the combine mode above make the simulation go through
			// more of its settings, so that memory held for these is measured, too.
			new PhysicsAggregate(ball, type, { mass: 1 }).body.setMassProperties({ mass: 1, centerOfMass: new Vector3(0, -5, 0) });
		}
		for (let frame = 0; frame < 30; frame++) {
			game.getPhysicsEngine()!._step(16);
		}
		game.dispose();
	};
	// The first game isn't measured: what it leaves allocated for good is part of the baseline.
	play();
	const before = library.HEAP8.length;
	const free = library.JoltInterface.prototype.sGetFreeMemory.call(null);
	for (let count = 0; count < 50; count++) {
		play();
	}
	// The heap of the library must not have grown.
	expect(library.HEAP8.length).toBe(before);
	// Spread over 50 games, this allows less than 2,000 bytes for each.
	expect(free - library.JoltInterface.prototype.sGetFreeMemory.call(null)).toBeLessThan(100_000);
});

test("a clone of a falling crate falls, too, but not in a scene that is edited", () => {
	addGround();
	const group = new TransformNode("group", scene);
	const crate = addBox();
	crate.parent = group;
	crate.position.y = 500;
	const { body, shape } = new PhysicsAggregate(crate, PhysicsShapeType.MESH, { mass: 3, friction: 0.2, mesh: crate });
	// The last argument keeps the second clone from getting bodies, so its crate should stay at
	// 500.
	const copies = [group.clone("copy")!, group.clone("bare", null, false, false)!];
	const [copy, bare] = copies.flatMap((node) => node.getChildMeshes());
	copy!.position.x = 300;
	// The parameters are empty although the original names its mesh: that was the crate itself, so
	// the copy has to use its own triangles.
	expect(copy!.physicsBody).toMatchObject({ disableSync: false, shape: { parameters: {}, material: { friction: 0.2 } } });
	expect(copy!.physicsBody!.getMassProperties()).toEqual({ mass: 3 });
	// Each copy needs a material of its own, or this would change the original's friction.
	copy!.physicsBody!.shape!.material.friction = 1;
	expect(shape.material.friction).toBe(0.2);
	run(2);
	expect([crate, copy!, bare!].map(({ position }) => Math.round(position.y))).toEqual([50, 50, 500]);

	body.disableSync = true;
	// A clone takes over disableSync, so it doesn't start to fall in a scene where the original is
	// held.
	expect(crate.clone("edited")!.physicsBody!.disableSync).toBe(true);
});

test("nothing is left of clones that were given other bodies", () => {
	const bullet = addBox();
	new PhysicsAggregate(bullet, PhysicsShapeType.BOX, { mass: 1 });
	const shot = bullet.clone("shot")!;
	// The clone already came with a body. This second one replaces it, and the first must not stay
	// behind in the scene's set.
	new PhysicsAggregate(shot, PhysicsShapeType.SPHERE, { mass: 2 });
	run(0.1);
	shot.dispose();
	run(0.1);
	expect([...getPhysicsBodies(scene).all].map(({ transformNode }) => transformNode.name)).toEqual(["box"]);
});

test("nothing meets a body while its node is switched off, and then it goes on as it was", () => {
	const floor = addGround().transformNode;
	const [box, group] = [addBox(), new TransformNode("group", scene)];
	box.parent = group;
	box.position.y = 50;
	const { body } = new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
	run(1);
	floor.setEnabled(false);
	run(0.5);
	// The box had come to rest and has to notice that the floor is gone. In half a second it falls
	// about 123 units, from 50 to around -73.
	expect(box.position.y).toBeLessThan(-50);

	const [height, speed] = [box.position.y, body.getLinearVelocity().y];
	// Only the parent is switched off, which has to count for the box below it as well.
	group.setEnabled(false);
	run(1);
	expect(box.position.y).toBe(height);
	expect(body.getLinearVelocity().y).toBeCloseTo(speed, 1);
	// An impulse on a body that is switched off is kept: 100 units per second for the last half
	// second gives x = 50.
	body.applyImpulse(new Vector3(100, 0, 0));
	group.setEnabled(true);
	run(0.5);
	expect(box.position.x).toBeCloseTo(50, 0);
	// The old speed of about -490 has to be resumed. At that speed alone the box would sink 245
	// units, and gravity adds to this.
	expect(box.position.y).toBeLessThan(height + speed * 0.5);
});

test("a body doesn't fall while an animation moves its node, and falls from there when that has ended", () => {
	const box = addBox();
	box.position.y = 1000;
	new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
	const animation = new Animation("x", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT);
	animation.setKeys([
		{ frame: 0, value: 0 },
		{ frame: 120, value: 0 },
	]);
	// The animation writes only x, and with a constant value, yet it must hold the body's height
	// as well.
	const running = scene.beginDirectAnimation(box, [animation], 0, 120, true);
	run(2);
	expect(box.position.y).toBe(1000);
	running.stop();
	run(1);
	// Released from 1000 without speed, the box is at about 510 after a second.
	expect(box.position.y).toBeLessThan(600);
});

test("a disposed scene gets no new simulation", () => {
	const { body } = new PhysicsAggregate(addBox(), PhysicsShapeType.BOX, { mass: 1 });
	scene.dispose();
	// The body wasn't simulated before the scene was disposed, so this would have to create the
	// simulation. It must do nothing instead, and the velocity reads as 0.
	body.applyImpulse(Vector3.Up());
	expect(body.getLinearVelocity().y).toBe(0);
});

test("after a long frame, a scene whose bodies move hasn't advanced by more than they have", () => {
	const frame = (mass: number) => {
		const other = new Scene(new NullEngine());
		other.enablePhysics();
		new PhysicsAggregate(MeshBuilder.CreateBox("box", {}, other), PhysicsShapeType.BOX, { mass });
		// Pretends that the last frame took 900 ms.
		vi.spyOn(other.getEngine(), "getDeltaTime").mockReturnValue(900);
		vi.spyOn(other.getEngine(), "isInFrame", "get").mockReturnValue(true);
		other.render();
		other.dispose();
		return [Math.round(other.deltaTime), Math.round(other.time)];
	};
	// With a mass of 1 the box moves, and the scene's time is held to the 167 ms that the
	// simulation advanced. With 0 it is static, so the full 900 ms count.
	expect([frame(1), frame(0)]).toEqual([
		[167, 167],
		[900, 900],
	]);
});

test.each([
	["a sheet that is seen from both sides", false, true],
	["a sheet that is seen from one side", true, false],
])("%s holds from below as it is seen", (_, backFaceCulling, holds) => {
	const floor = MeshBuilder.CreateGround("floor", { width: 1000, height: 1000, subdivisions: 4 }, scene);
	// Half a turn points the front of the sheet downwards, so the crate lands on its back.
	floor.rotation.x = Math.PI;
	floor.material = Object.assign(new StandardMaterial("wood", scene), { backFaceCulling });
	new PhysicsAggregate(floor, PhysicsShapeType.MESH);
	const crate = addBox(50);
	crate.position.set(130, 100, 70);
	new PhysicsAggregate(crate, PhysicsShapeType.BOX, { mass: 5 });
	run(2);
	// Held by the sheet, the crate rests at 25. Otherwise it falls far below 0.
	expect(crate.position.y > 20).toBe(holds);
});

test("a ball that rolls on level ground comes to rest", () => {
	// The ball could roll up to 9,000 units in 30 s, far beyond the usual edge at 1,000.
	addGround().transformNode.scaling.set(100, 1, 100);
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 22 }, scene);
	ball.position.y = 11;
	const { body } = new PhysicsAggregate(ball, PhysicsShapeType.SPHERE, { mass: 0.4 });
	body.setLinearVelocity(new Vector3(300, 0, 0));
	run(30);
	// Friction on the ground alone would leave a solid ball rolling at 5/7 of its speed, about
	// 214, so something has to slow the rolling itself.
	expect(body.getLinearVelocity().length()).toBeLessThan(20);
});

test("a lamp falls when its rope is cut, also after it has hung still", () => {
	const [hook, lamp] = [addBox(10), addBox(10)];
	lamp.position.y = -100;
	const [above, below] = [new PhysicsAggregate(hook, PhysicsShapeType.BOX), new PhysicsAggregate(lamp, PhysicsShapeType.BOX, { mass: 1 })];
	const rope = new PhysicsJoint(above.body, below.body, { pivot: hook.position.clone() });
	// Long enough for the hanging lamp to fall asleep. Removing the joint then has to wake it.
	run(3);
	expect(lamp.position.y).toBeCloseTo(-100, 0);
	rope.dispose();
	run(1);
	expect(lamp.position.y).toBeLessThan(-300);
});

test("a push without a point turns nothing, wherever the origin of the node is", () => {
	scene.getPhysicsEngine()!.setGravity(Vector3.Zero());
	// Moves the vertices and not the node, so the middle of the box is 300 units from its origin.
	// An impulse at the origin would make it spin.
	const box = addBox().bakeTransformIntoVertices(Matrix.Translation(300, 0, 0));
	const { body } = new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
	body.applyImpulse(new Vector3(0, 500, 0));
	run(0.1);
	expect(body.getLinearVelocity().y).toBeCloseTo(500);
	expect(body.getAngularVelocity().length()).toBeCloseTo(0);
});

test("a lift whose animation begins anew shoots nobody away", () => {
	const lift = MeshBuilder.CreateBox("lift", { width: 300, height: 20, depth: 300 }, scene);
	new PhysicsAggregate(lift, PhysicsShapeType.BOX, { mass: 0 }).body.setMotionType(PhysicsMotionType.ANIMATED);
	const box = addBox(50);
	box.position.y = 40;
	new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 5 });
	let highest = 0;
	run(3, 60, () => {
		// The lift sinks to -304 and then jumps back to 0. Taken as a movement within one frame,
		// this would be 304 × 60 = 18,240 units per second and would fling the box up.
		lift.position.y = lift.position.y < -300 ? 0 : lift.position.y - 4;
		highest = Math.max(highest, box.position.y);
	});
	expect(highest).toBeLessThan(150);
});

test("a figure without inertia is pushed along, and stays upright", () => {
	addGround();
	const figure = MeshBuilder.CreateCapsule("figure", { height: 180, radius: 30 }, scene);
	figure.position.y = 90;
	const { body } = new PhysicsAggregate(figure, PhysicsShapeType.CAPSULE, { mass: 70 });
	// The properties are replaced as a whole, so the mass has to be passed along. An inertia of
	// zero stands for a body that can't be turned.
	body.setMassProperties({ ...body.getMassProperties(), inertia: Vector3.Zero() });
	run(1, 60, () => body.setLinearVelocity(new Vector3(200, 0, 0)));
	expect(figure.position.x).toBeGreaterThan(150);
	expect(figure.rotationQuaternion!.toEulerAngles().length()).toBeCloseTo(0);
});

test("a door that comes off its hinge collides with the frame again", () => {
	scene.getPhysicsEngine()!.setGravity(Vector3.Zero());
	const [frame, door] = [addBox(), addBox()];
	door.position.x = 150;
	const [still, moving] = [
		new PhysicsAggregate(frame, PhysicsShapeType.BOX),
		new PhysicsAggregate(door, PhysicsShapeType.BOX, { mass: 1 }),
	];
	const hinge = new PhysicsJoint(still.body, moving.body, { pivot: new Vector3(75, 0, 0) });
	// The hinge has to be part of the simulation before it is removed, or its removal would test
	// nothing.
	run(0.1);
	hinge.dispose();
	run(0.1);
	moving.body.setLinearVelocity(new Vector3(-300, 0, 0));
	run(2);
	// Both boxes are 100 wide, so they touch when the door is at 100. Without a collision it would
	// get to 150 - 600 = -450.
	expect(door.position.x).toBeGreaterThan(95);
});

test("a body that hangs below a moving one is drawn where it is", () => {
	scene.getPhysicsEngine()!.setGravity(Vector3.Zero());
	const [below, above] = [addBox(), addBox()];
	below.parent = above;
	below.position.y = 300;
	// The one below comes first in the simulation.
	const [still] = [below, above].map((box) => new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 }).body);
	run(0.1);
	above.physicsBody!.setLinearVelocity(new Vector3(500, 0, 0));
	still!.setLinearVelocity(new Vector3(0, 1, 0));
	// The local position of the lower box has to be worked out from where its parent is after the
	// same step, though the parent comes later. With last frame's value it would be off by about 8
	// units.
	run(0.5, 60, () => expect(below.getAbsolutePosition().x).toBeCloseTo(0, 3));
	expect(above.position.x).toBeGreaterThan(200);
});

test.each([
	["a wheel rolls", PhysicsShapeType.CYLINDER, [20, 100, 100], [0, 0, 300], 50],
	["a log lies flat, and is no ball", PhysicsShapeType.CAPSULE, [300, 60, 60], [0, 0, 0], 30],
	["a barrel stands upright", PhysicsShapeType.CYLINDER, [100, 110, 100], [0, 0, 0], 55],
] as const)("%s", (_, type, [width, height, depth], velocity, rest) => {
	addGround();
	const mesh = MeshBuilder.CreateBox("mesh", { width, height, depth }, scene);
	mesh.position.y = rest + 1;
	// The size that differs from the other two gives the axis: x for the wheel and the log, y for
	// the barrel.
	const { body } = new PhysicsAggregate(mesh, type, { mass: 1, friction: 1 });
	body.setLinearVelocity(Vector3.FromArray(velocity));
	run(1);
	expect(mesh.position.y).toBeCloseTo(rest, 0);
	// A wheel that slides would have stopped by now.
	expect(mesh.position.z).toBeGreaterThanOrEqual(velocity[2] / 2 - 1);
});

test("a lift that grows while it rises carries its passenger", () => {
	const lift = MeshBuilder.CreateBox("lift", { width: 300, height: 20, depth: 300 }, scene);
	new PhysicsAggregate(lift, PhysicsShapeType.BOX, { mass: 0 }).body.setMotionType(PhysicsMotionType.ANIMATED);
	const box = addBox(50);
	// The box would touch at 10 + 25 = 35, so it starts 1 unit above the lift.
	box.position.y = 36;
	new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 5, friction: 1 });
	run(0.2);
	run(2, 60, () => {
		lift.position.x += 1;
		// Each frame changes the size of the shape, up to 1.6 times the width. The lift must keep
		// its speed through this, or friction would have nothing to pass on to the box.
		lift.scaling.x += 0.005;
	});
	expect(box.position.x).toBeGreaterThan(60);
});

test("a body becomes larger with its parent, and goes on as it is while that rotates", () => {
	addGround();
	const group = new TransformNode("group", scene);
	const box = addBox();
	box.parent = group;
	box.position.y = 150;
	new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
	run(1);
	expect(box.getAbsolutePosition().y).toBeCloseTo(50, 0);
	group.scaling.set(2, 2, 2);
	run(1);
	// Scaled by 2, the box is 200 high in world space and so rests at 100.
	expect(box.getAbsolutePosition().y).toBeCloseTo(100, 0);
	// The spy is set after the scaling, which may rebuild the body. From here on, a parent that
	// only rotates must not cause that.
	const build = vi.spyOn(BodyCopy.prototype as unknown as { build(): void }, "build"); // private
	run(0.1, 60, () => void (group.rotation.y += 0.1));
	expect(build).not.toHaveBeenCalled();
});
