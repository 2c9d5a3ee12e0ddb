/*
 * Checks how particle systems behave over time, on a null engine, so no graphics card is needed.
 * Time passes only through `_advance`, which the tests call with steps of their own, so counts and
 * places can be worked out beforehand. The simulation tests build a system, start it, let time
 * pass, and then read the number of living particles or the raw arrays, which hold four numbers a
 * particle. Emitters and the reading of gradients are also tried directly, and the later tests
 * cover saving, cloning and the end of shared textures.
 */
import { beforeEach, expect, test } from "vitest";
import {
	BoxParticleEmitter,
	Color4,
	ConeDirectedParticleEmitter,
	ConeParticleEmitter,
	CylinderDirectedParticleEmitter,
	CylinderParticleEmitter,
	GPUParticleSystem,
	HemisphericParticleEmitter,
	MeshBuilder,
	NullEngine,
	ParticleSystem,
	PointParticleEmitter,
	Scene,
	SphereDirectedParticleEmitter,
	SphereParticleEmitter,
	Texture,
	Vector3,
} from "../index.ts";
import { FactorGradient, factorAt } from "./gradients.ts";

let scene: Scene;
// A new scene for each test keeps systems of one test out of sums such as `getActiveParticles()`
// in another.
beforeEach(() => {
	scene = new Scene(new NullEngine());
});

/**
 * Settings are assigned last, so they win over the defaults. With 100 particles a second that live
 * exactly 2 seconds, a running system levels off at 200.
 */
function makeSystem(settings: Partial<ParticleSystem> = {}, capacity = 1000): ParticleSystem {
	return Object.assign(new ParticleSystem("fire", capacity, scene), { emitRate: 100, minLifeTime: 2, maxLifeTime: 2 }, settings);
}

/**
 * Steps of 0.02 seconds. Rounding matters: 1.1 * 50 is slightly more than 55 in floating point,
 * and would give a 56th frame.
 */
function run(system: ParticleSystem, seconds: number) {
	for (let frame = 0; frame < Math.round(seconds * 50); frame++) {
		system._advance(0.02);
	}
}

test("particles are born at the given rate, live their time and stop when told", () => {
	const system = makeSystem();
	// Not started yet, so a second of time must bring no particles.
	run(system, 1);
	expect(system.isAlive).toBe(false);
	system.start();
	run(system, 1);
	expect(Math.abs(system.getActiveCount() - 100)).toBeLessThan(3);
	run(system, 3);
	// Four seconds after the start, births and deaths balance: 100 a second * 2 seconds of life.
	expect(Math.abs(system.getActiveCount() - 200)).toBeLessThan(3);
	let stopped = 0;
	system.onStoppedObservable.add(() => stopped++);
	system.stop();
	// The second call must not notify observers again.
	system.stop();
	expect(stopped).toBe(1);
	// One second after the stop, the youngest particles still have about a second to live; the
	// next 1.1 seconds outlast them.
	run(system, 1);
	expect(system.isAlive).toBe(true);
	run(system, 1.1);
	expect(system.isAlive).toBe(false);

	system.targetStopDuration = 0.5;
	system.start();
	run(system, 1);
	expect(stopped).toBe(2);
	expect(system.isStarted).toBe(false);
	// The arrays keep their old size until `_reset` makes new ones. Then 100 particles are due in
	// a second, but only 10 find room, and none dies before the check.
	system._capacity = 10;
	system.reset();
	system._reset();
	system.targetStopDuration = 0;
	system.start();
	run(system, 1);
	expect(system.getActiveCount()).toBe(10);
});

test("particles of a mesh that is switched off wait for it", () => {
	const [parent, emitter] = [MeshBuilder.CreateBox("house", {}, scene), MeshBuilder.CreateBox("chimney", {}, scene)];
	emitter.parent = parent;
	const system = makeSystem({ emitter });
	system.start();
	run(system, 1);
	const count = system.getActiveCount();
	// Only the parent is switched off, so the state has to be inherited. Five seconds are longer
	// than any life here: an unchanged count means that ageing pauses too, not just emission.
	parent.setEnabled(false);
	run(system, 5);
	expect(system.getActiveCount()).toBe(count);
	parent.setEnabled(true);
	run(system, 3);
	expect(system.getActiveCount()).toBeGreaterThan(count);
});

test("particles that were left behind are gone when their mesh is back elsewhere, unless they move with it", () => {
	const emitter = MeshBuilder.CreateBox("rocket", {}, scene);
	const fly = (isLocal: boolean) => {
		// Lives of 2 seconds can't explain an empty system, as the particles have aged 1.1 seconds
		// at most while the mesh was on. For the local system, exactly 100 also shows that the
		// second spent switched off doesn't count.
		const system = makeSystem({ emitter, isLocal });
		system.start();
		run(system, 1);
		system.stop();
		emitter.setEnabled(false);
		emitter.position.x += 500;
		run(system, 1);
		emitter.setEnabled(true);
		// No scene is rendered here, so the new place is brought into the world matrix by hand.
		emitter.computeWorldMatrix(true);
		run(system, 0.1);
		return system.getActiveCount();
	};
	expect([fly(false), fly(true)]).toEqual([0, 100]);
});

test.each([30, 60, 144])("a burst has the same number of particles at %i frames a second", (rate) => {
	const system = makeSystem({ emitRate: 3000, targetStopDuration: 0.01 });
	system.start();
	for (let frame = 0; frame < rate; frame++) {
		system._advance(1 / rate);
	}
	// 50 particles are what 3000 a second give in a sixtieth of a second; 0.01 seconds alone would
	// give 30. The loop covers one second, so nobody has died yet.
	expect([system.getActiveCount(), system.isStarted]).toEqual([50, false]);
});

test("gravity, power and the emitter's position decide where particles are", () => {
	const mesh = MeshBuilder.CreateBox("emitter", {}, scene);
	mesh.position.set(100, 0, 0);
	mesh.rotation.z = -Math.PI / 2; // its upper side looks to +x
	const system = makeSystem({ emitter: mesh, minEmitPower: 10, maxEmitPower: 10, gravity: new Vector3(0, -4, 0) });
	system.particleEmitterType = new PointParticleEmitter();
	system.emitRate = 50;
	system.start();
	// One frame at 50 a second gives a single particle, which is therefore the first in the
	// arrays.
	run(system, 0.02);
	system.stop();
	run(system, 1);
	const [x, y] = system._numbers.positions;
	// After a second: 100 + 10 * 1 along x, and half of -4 * 1² along y. The precision of 0 digits
	// allows a difference below 0.5, enough for the finite steps.
	expect(x).toBeCloseTo(110, 0);
	expect(y).toBeCloseTo(-2, 0);
});

test("fast sparks of a rocket fly evenly behind it, however long a frame takes, and none where it leaps", () => {
	const rocket = MeshBuilder.CreateBox("rocket", {}, scene);
	const system = makeSystem({ emitter: rocket, emitRate: 100, minEmitPower: 1000, maxEmitPower: 1000 });
	system.particleEmitterType = new PointParticleEmitter();
	system.start();
	system._advance(0.1);
	const places = () => {
		const { positions } = system._numbers;
		const count = system.getActiveCount();
		// Sorted by height, the youngest come first; in the arrays, new particles are appended
		// behind older ones.
		return Array.from({ length: count }, (_, index) => [positions[index * 4]!, positions[index * 4 + 1]!]).sort((a, b) => a[1]! - b[1]!);
	};
	const heights = () => places().map(([, y]) => Math.round(y! / 10));
	// Ten births in one step lie 0.01 seconds apart, which is 10 units at a power of 1000.
	expect(heights()).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9]);
	rocket.position.x = 300;
	system._advance(0.1);
	expect(heights()).toEqual(Array.from({ length: 20 }, (_, index) => index));
	// The rocket covers 300 units in this step, so births 0.01 seconds apart lie 30 units apart:
	// the youngest at 300, the oldest of the ten at 30.
	expect(
		places()
			.slice(0, 10)
			.map(([x]) => Math.round(x! / 30)),
	).toEqual([10, 9, 8, 7, 6, 5, 4, 3, 2, 1]);
	// A leap this long must not be filled with sparks: they are either where they were, at 300 or
	// less, or exactly at the new place.
	rocket.position.x = 100_000;
	system._advance(0.1);
	expect(new Set(places().map(([x]) => x! > 300 && x! !== 100_000))).toEqual(new Set([false]));
});

const up = new Vector3(0, 1, 0);
/**
 * Each row has an emitter, a check of the birthplace and one of the direction, with small
 * tolerances for rounding. A cone angle of π/2 reaches 45° to each side, so y of a unit direction
 * is at least √½. For the sphere of radius 3, an outward direction gives a dot product of 3 with
 * the position.
 */
const cases = [
	[new BoxParticleEmitter(), (p: Vector3) => Math.max(Math.abs(p.x), Math.abs(p.y), Math.abs(p.z)) <= 0.5, (d: Vector3) => d.equals(up)],
	[new PointParticleEmitter(), (p: Vector3) => p.length() === 0, (d: Vector3) => d.equals(up)],
	[
		Object.assign(new ConeParticleEmitter(), { radius: 2, angle: Math.PI / 2 }),
		(p: Vector3) => p.y >= 0 && p.y <= 2.001 && Math.hypot(p.x, p.z) <= p.y + 0.001,
		(d: Vector3) => d.y >= Math.SQRT1_2 - 0.001,
	],
	[
		Object.assign(new ConeParticleEmitter(), { emitFromSpawnPointOnly: true, radius: 5 }),
		(p: Vector3) => p.length() < 0.01,
		(d: Vector3) => Math.abs(d.length() - 1) < 0.001,
	],
	[
		Object.assign(new ConeParticleEmitter(), { radius: 0, angle: Math.PI / 2 }),
		(p: Vector3) => p.length() < 0.01,
		(d: Vector3) => d.y >= Math.SQRT1_2 - 0.001,
	],
	[
		Object.assign(new CylinderParticleEmitter(), { radius: 2, height: 6, radiusRange: 0 }),
		(p: Vector3) => Math.abs(Math.hypot(p.x, p.z) - 2) < 0.001 && Math.abs(p.y) <= 3,
		(d: Vector3) => d.y === 0,
	],
	[
		Object.assign(new SphereParticleEmitter(), { radius: 3, radiusRange: 0 }),
		(p: Vector3) => Math.abs(p.length() - 3) < 0.001,
		(d: Vector3, p: Vector3) => d.dot(p) > 2.99,
	],
	[
		Object.assign(new SphereParticleEmitter(), { directionRandomizer: 1 }),
		(p: Vector3) => p.length() <= 1.001,
		(d: Vector3) => Math.abs(d.length() - 1) < 0.001,
	],
	[new HemisphericParticleEmitter(), (p: Vector3) => p.y >= 0, (d: Vector3) => d.y >= 0],
	...[ConeDirectedParticleEmitter, CylinderDirectedParticleEmitter, SphereDirectedParticleEmitter].map(
		(type) => [new type(), (p: Vector3) => p.length() <= 1.5, (d: Vector3) => d.equals(up)] as const,
	),
] as const;

test.each(cases.map((entry) => [entry[0].getClassName(), ...entry] as const))(
	"%s: born inside its shape, on the way that its fields say",
	(_name, emitter, isInside, isWay) => {
		const [position, way] = [new Vector3(), new Vector3()];
		// Births are random, so many are drawn; `emit` overwrites the same two vectors each time.
		for (let count = 0; count < 300; count++) {
			emitter.emit(position, way);
			expect(isInside(position), position.toString()).toBe(true);
			expect(isWay(way, position), way.toString()).toBe(true);
		}
	},
);

test("gradients are read between their points, whatever their order", () => {
	const points = [new FactorGradient(0, 0, 10), new FactorGradient(1, 100)];
	// With 0 as the random number, the first point counts as 0, so a quarter of the way to 100 is
	// 25. With 0.5 it counts as 5.
	expect([0, 0.25, 1].map((moment) => factorAt(points, moment, 0))).toEqual([0, 25, 100]);
	expect(factorAt(points, 0, 0.5)).toBe(5);
	const system = makeSystem({ minSize: 3, maxSize: 3, emitRate: 50 });
	// Added in the wrong order on purpose; half way through life the size must be 15, and
	// `minSize` has no say.
	system.addSizeGradient(1, 20);
	system.addSizeGradient(0, 10);
	system.start();
	run(system, 0.02);
	system.stop();
	run(system, 1);
	expect(system._numbers.looks[0]).toBeCloseTo(15, 0);
	// Removal leaves an empty list, not null. It has to count as no gradient, so that new
	// particles get size 3 again; the last one in the arrays is new.
	system.removeSizeGradient(0);
	system.removeSizeGradient(1);
	system.start();
	run(system, 0.02);
	expect(system._numbers.looks[system.getActiveCount() * 4 - 4]).toBe(3);
});

test("a file gives the same system again, and starts it unless it waits", () => {
	const mesh = MeshBuilder.CreateBox("emitter", {}, scene);
	const system = makeSystem({
		emitter: mesh,
		isLocal: true,
		billboardMode: ParticleSystem.BILLBOARDMODE_Y,
		color1: new Color4(1, 0, 0, 0.5),
	});
	system.particleEmitterType = Object.assign(new ConeDirectedParticleEmitter(), { radius: 7, direction2: new Vector3(1, 2, 3) });
	system.addColorGradient(0.5, new Color4(1, 1, 0, 1));
	// Through text and back, as in a real file, so that both sides are compared as plain values.
	const record = JSON.parse(JSON.stringify(system.serialize()));
	const read = ParticleSystem.Parse(record, scene);
	expect(JSON.parse(JSON.stringify(read.serialize()))).toEqual(record);
	expect(read.emitter).toBe(mesh);
	expect(read.particleEmitterType).toBeInstanceOf(ConeDirectedParticleEmitter);
	expect(read.isAlive).toBe(true);
	expect(ParticleSystem.Parse({ ...record, preventAutoStart: true }, scene).isAlive).toBe(false);
	const clone = system.clone("copy", null);
	expect(clone.id).not.toBe(system.id);
	expect(clone.emitter).toBeNull();
	expect(clone.isLocal).toBe(true);
	system.dispose();
	expect(scene.particleSystems).not.toContain(system);
});

test("particles of the graphics card come, stop, have their room and are saved like the others", () => {
	const system = new GPUParticleSystem("fire", 50, scene, 512);
	Object.assign(system, {
		emitRate: 100,
		minLifeTime: 1,
		maxLifeTime: 1,
		targetStopDuration: 0.3,
		blendMode: ParticleSystem.BLENDMODE_ADD,
	});
	let stopped = 0;
	system.onStoppedObservable.add(() => stopped++);
	system.start();
	for (let frame = 0; frame < 40; frame++) {
		system._advance(0.01);
	}
	// Emission ends after 0.3 seconds, which gives 30 particles; at 0.4 seconds all of them still
	// live.
	expect([system.getActiveCount(), system.isStopped, stopped, scene.getActiveParticles()]).toEqual([30, true, 1, 30]);
	system.targetStopDuration = 0;
	system.start();
	// 120 are due in this step, but there is room for 50.
	system._advance(1.2);
	expect(system.getActiveCount()).toBe(50);
	system.reset();
	expect([system.getActiveCount(), system.isStarted]).toEqual([0, true]);
	system._capacity = 200;
	system._reset();
	// 150 fit only because `_reset` took over the capacity of 200.
	system._advance(1.5);
	expect(system.getActiveCount()).toBe(150);

	const copy = GPUParticleSystem.Parse({ ...system.serialize(), name: "copy" }, scene);
	expect(copy.serialize()).toEqual({ ...system.serialize(), name: "copy" });
	expect([copy.getCapacity(), copy.isStarted, copy._randomTexture2.getSize().width]).toEqual([200, true, 512]);
	// An absurd texture size in a file is cut down instead of being allocated.
	const damaged = GPUParticleSystem.Parse({ ...system.serialize(), randomTextureSize: 1e6 }, scene);
	expect(damaged._randomTexture.getSize().width).toBe(32_768);
});

test("a texture ends with the last system that uses it", () => {
	const particleTexture = new Texture(null, scene);
	const [first, second] = [makeSystem({ particleTexture }), makeSystem({ particleTexture })];
	first.dispose();
	expect(particleTexture.isDisposed).toBe(false);
	second.dispose();
	expect(particleTexture.isDisposed).toBe(true);
});
