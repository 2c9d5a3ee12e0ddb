// What falling characters cost beside the physics engine alone, and what it takes to find the bodies of one.
import { importTypescript } from "../scripts/run-typescript.mjs";

export default async function benchRagdolls(report) {
	const world = await importTypescript("bench/ragdolls/world.ts");
	const { applyRagdollJointLimits, computeMixamoRagdollTemplate, getPhysicsLibrary, makeCharacter } = world;
	await world.startPhysics();
	let file = makeCharacter({ armsDown: 90 });
	// Any file asked for gives the character that `file` holds at that moment, so assigning
	// another one further down changes what later loads get.
	world.FileReading.read = async () => file.slice().buffer;

	const scene = new world.Scene(new world.NullEngine());
	scene.enablePhysics();
	scene.useConstantAnimationDeltaTime = true;
	const ground = world.MeshBuilder.CreateBox("ground", { width: 10_000, height: 100, depth: 10_000 }, scene);
	// The box is 100 high and centred at -50, which puts its upper side at height 0.
	ground.position.y = -50;
	new world.PhysicsAggregate(ground, world.PhysicsShapeType.BOX);
	const load = async (target) => {
		const container = await world.LoadAssetContainerAsync("/human.glb", target);
		container.addAllToScene();
		return container;
	};
	for (let index = 0; index < 20; index++) {
		const container = await load(scene);
		const place = new world.TransformNode("place", scene);
		place.scaling.set(100, 100, 100);
		// Five characters to a row, 250 apart: index 7 stands in column 2 of row 1, at x = 500 and
		// z = 250.
		place.position.set((index % 5) * 250, 50, Math.floor(index / 5) * 250);
		// Only nodes without a parent move under the place. The others follow through their
		// parents, and reparenting them would flatten the hierarchy.
		for (const node of [...container.meshes, ...container.transformNodes].filter((node) => !node.parent)) {
			node.parent = place;
		}
		const { skeleton, rootNode, runtimeConfiguration } = computeMixamoRagdollTemplate(container);
		const ragdoll = new world.Ragdoll(skeleton, rootNode, runtimeConfiguration);
		applyRagdollJointLimits(ragdoll, runtimeConfiguration);
		ragdoll.fall();
	}
	const { prototype } = getPhysicsLibrary().JoltInterface;
	const step = prototype.Step;
	let inside = 0;
	// Wraps the library's step on the prototype to add up the time spent in it; `this` and the
	// arguments pass through unchanged.
	prototype.Step = function (...values) {
		const start = performance.now();
		step.apply(this, values);
		inside += performance.now() - start;
	};
	scene.render();
	// Drops what the first render spent in the library, so that both sides cover the same 120
	// steps.
	inside = 0;
	const start = performance.now();
	for (let frame = 0; frame < 120; frame++) {
		// Steps the physics directly and then prepares the skeletons, which leaves drawing out of
		// the time.
		scene.getPhysicsEngine()._step(1000 / 60);
		for (const skeleton of scene.skeletons) {
			skeleton.prepare();
		}
	}
	report("20 falling characters with their skins, against the library alone", (performance.now() - start) / inside, 1.4);
	// Takes the wrapper off again, since the prototype is shared by every user of the library in
	// this process.
	prototype.Step = step;

	file = makeCharacter({ subdivisions: 28 });
	const other = new world.Scene(new world.NullEngine());
	// An uncounted load, so that the measured one doesn't pay for the first run of the code.
	await load(other);
	const loadStart = performance.now();
	const container = await load(other);
	const templateStart = performance.now();
	computeMixamoRagdollTemplate(container);
	const end = performance.now();
	report("the bodies of a character of 100,000 vertices, against loading its file", (end - templateStart) / (templateStart - loadStart), 1);
}
