// What a scene's physics costs on top of the physics engine, and under an editor, where nothing moves.
import { importTypescript } from "../scripts/run-typescript.mjs";
import { planLevel } from "./level.mjs";
import { median } from "./median.mjs";

export default async function benchPhysics(report) {
	const { getPhysicsLibrary, startPhysics, ...korvale } = await importTypescript("bench/physics/world.ts");
	const { FreeCamera, MeshBuilder, NullEngine, PhysicsAggregate, PhysicsShapeType, Scene, Vector3 } = korvale;
	await startPhysics();

	// Physics is enabled even without bodies, so the two kinds of scene differ only in the bodies
	// themselves.
	const makeBoxes = (hasBodies) => {
		const scene = new Scene(new NullEngine());
		scene.enablePhysics();
		new FreeCamera("camera", new Vector3(0, 0, -1000), scene);
		const ground = MeshBuilder.CreateGround("ground", { width: 2000, height: 2000 }, scene);
		const aggregates = hasBodies ? [new PhysicsAggregate(ground, PhysicsShapeType.BOX)] : [];
		for (let index = 0; index < 1000; index++) {
			const box = MeshBuilder.CreateBox(`${index}`, { size: 50 }, scene);
			// Layers of 5 × 5 boxes with gaps of 5 between neighbours, 40 layers high: number 37
			// stands at x 110, y 160, z 110.
			box.position.set((index % 5) * 55, 100 + Math.floor(index / 25) * 60, (Math.floor(index / 5) % 5) * 55);
			if (hasBodies) {
				aggregates.push(new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 }));
			}
		}
		return { scene, aggregates };
	};

	/** The crates of a level fall onto its floors. */
	const fillLevel = () => {
		const scene = new Scene(new NullEngine());
		scene.enablePhysics();
		const { boxes, crates } = planLevel(100);
		// A box that names no mass gets 0; each crate gets 10.
		for (const { size, place, mass = 0 } of [...boxes, ...crates.map((crate) => ({ ...crate, mass: 10 }))]) {
			const [width, height, depth] = size;
			const box = MeshBuilder.CreateBox("box", { width, height, depth }, scene);
			box.position.set(...place);
			new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass });
		}
		return scene;
	};

	const { prototype } = getPhysicsLibrary().JoltInterface;
	const step = prototype.Step;
	let inside = 0;
	// Replaced on the prototype, so the steps of all worlds add to `inside`. It has to be a
	// `function`, because the library's own step needs `this`.
	prototype.Step = function (...values) {
		const start = performance.now();
		step.apply(this, values);
		inside += performance.now() - start;
	};
	const runAgainstLibrary = (game) => {
		const physics = game.getPhysicsEngine();
		// One step runs ahead and is then wiped from `inside`, so that what only the first step
		// does is not measured.
		physics._step(1000 / 60);
		inside = 0;
		const start = performance.now();
		for (let frame = 0; frame < 300; frame++) {
			physics._step(1000 / 60);
		}
		// The whole time over the part spent in the library: 390 ms with 300 inside give 1.3, so
		// 0.3 is what the scene adds.
		const ratio = (performance.now() - start) / inside;
		game.dispose();
		return ratio;
	};
	report("1,000 boxes falling onto a pile, against the library alone", runAgainstLibrary(makeBoxes(true).scene), 1.3);
	report("200 crates in a level with stairs and six floors, against the library alone", runAgainstLibrary(fillLevel()), 1.6);
	// Puts the library's own step back before whole frames are timed, or the wrapper's cost would
	// be among them.
	prototype.Step = step;

	const edited = makeBoxes(true);
	// The ground is among the aggregates too, so this reaches 1,001 bodies.
	for (const { body } of edited.aggregates) {
		body.disableSync = true;
	}
	const plain = makeBoxes(false);
	const times = [[], []];
	for (let frame = 0; frame < 2000; frame++) {
		// Whoever comes second finds the CPU warm.
		for (const index of frame % 2 ? [0, 1] : [1, 0]) {
			const { scene } = [edited, plain][index];
			const before = performance.now();
			scene.render();
			times[index].push(performance.now() - before);
		}
	}
	report("a frame of an edited scene with 1,000 bodies, against one without", median(times[0]) / median(times[1]), 1.1);
}
