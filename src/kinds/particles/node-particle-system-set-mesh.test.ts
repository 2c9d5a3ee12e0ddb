/*
 * Follows the particle systems that a mesh builds from its graph: when they replace the former
 * ones, what a failed or late build leaves behind, and what clones and reopened meshes get. Each
 * test starts with a fresh scene, an engine that draws nothing and a record of the default graph.
 * Builds are asynchronous and can overlap, so the tests compare what the scene holds with what the
 * mesh refers to.
 */
import { NodeParticleSystemSet, NullEngine, type ParticleSystem, type PlainRecord, Scene } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { NodeParticleSystemSetMesh } from "./node-particle-system-set-mesh.ts";

let scene: Scene;
let record: PlainRecord;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	scene.useConstantAnimationDeltaTime = true;
	const graph = new NodeParticleSystemSet("fire");
	graph.setToDefault();
	// Both ids are set here because a build prefers those of the record to those of the parsed
	// graph.
	record = { ...graph.serialize(), id: "fire-file", uniqueId: 77 };
});

/**
 * clone and Parse start their builds without handing out a promise, so there is nothing to await.
 */
const settle = () => vi.waitFor(() => expect(scene.particleSystems.every(({ isStarted }) => isStarted)).toBe(true));

test("an effect runs from its mesh, in the scene's units, and has no rows", async () => {
	const mesh = new NodeParticleSystemSetMesh("fire", scene);
	await mesh.buildNodeParticleSystemSet(record);
	const system = mesh.particleSystemSet!.systems[0] as ParticleSystem;
	expect(system).toMatchObject({ emitter: mesh, isStarted: true, isNodeGenerated: true, metadata: { notVisibleInGraph: true } });
	expect(mesh.nodeParticleSystemSet).toMatchObject({ id: "fire-file", uniqueId: 77 });
	const scale = { x: 1, y: 1 };
	// The hook is called by hand with a size of 1 metre, which must come out as 100 scene units.
	system.onSizeAtCreation!(scale);
	expect(scale).toEqual({ x: 100, y: 100 });
	expect(mesh.scaling.asArray()).toEqual([100, 100, 100]);

	await mesh.buildNodeParticleSystemSet({ ...record, id: "smoke-file" });
	expect(scene.particleSystems).toEqual(mesh.particleSystemSet!.systems);
	expect(scene.particleSystems).not.toContain(system);
	await expect(mesh.buildNodeParticleSystemSet({ ...record, blocks: [{ customType: "KORVALE.Dream" }] })).rejects.toThrow("Dream");
	// The rejected record must have changed neither the graph nor the number of systems.
	expect([mesh.nodeParticleSystemSet!.id, scene.particleSystems.length]).toEqual(["smoke-file", 1]);
	mesh.dispose();
	expect(scene.particleSystems).toEqual([]);
});

test("an effect that can't be built leaves the former one, and the only one that a mesh has isn't lost", async () => {
	const tooMany = structuredClone(record);
	const system = tooMany["blocks"].find(({ customType }: PlainRecord) => customType === "KORVALE.ParticleSystemBlock");
	tooMany["blocks"].push({ customType: "KORVALE.InputBlock", id: 1, type: 1, value: 1e15 });
	// Wires the constant 1e15 into the capacity, so that the graph parses but its build fails.
	system.inputs.push({ name: "capacity", blockId: 1, output: "output" });
	const mesh = new NodeParticleSystemSetMesh("fire", scene);
	await expect(mesh.buildNodeParticleSystemSet(tooMany)).rejects.toThrow();
	expect(scene.particleSystems).toEqual([]);
	// The mesh had no graph before, so it keeps the one that failed, and a save still writes all
	// of its blocks.
	expect(mesh.serialize()["nodeParticleSystemSet"].blocks).toHaveLength(tooMany["blocks"].length);

	await mesh.buildNodeParticleSystemSet(record);
	const [running] = scene.particleSystems;
	// Now there is a graph to fall back on: the new one isn't taken over, and the running system
	// isn't interrupted.
	await expect(mesh.buildNodeParticleSystemSet({ ...tooMany, id: "too many" })).rejects.toThrow();
	expect(scene.particleSystems).toEqual([running]);
	expect([running!.isStarted, mesh.nodeParticleSystemSet!.id]).toEqual([true, "fire-file"]);
});

test("of several effects in quick succession the last one stays, and none after the mesh", async () => {
	const mesh = new NodeParticleSystemSetMesh("fire", scene);
	// The calls are numbered 1, 2 and 3 before any build ends. One that finishes after a higher
	// number is already shown disposes its own set, so "c" stays in whatever order they finish.
	await Promise.all(["a", "b", "c"].map((id) => mesh.buildNodeParticleSystemSet({ ...record, id })));
	expect([mesh.nodeParticleSystemSet!.id, scene.particleSystems.length]).toEqual(["c", 1]);
	const late = mesh.buildNodeParticleSystemSet(record);
	// The build is still waiting at this point. When it goes on, it finds the mesh disposed and
	// throws its set away.
	mesh.dispose();
	await late;
	expect(scene.particleSystems).toEqual([]);
});

test("fifty saves of an effect with a picture leave no particle system and no texture behind", async () => {
	const system = record["blocks"].find(({ customType }: PlainRecord) => customType === "KORVALE.ParticleSystemBlock");
	record["blocks"].push({ customType: "KORVALE.ParticleTextureSourceBlock", id: 1, url: "assets/spark.png" });
	system.inputs.push({ name: "texture", blockId: 1, output: "texture" });
	const mesh = new NodeParticleSystemSetMesh("fire", scene);
	for (let save = 0; save < 50; save++) {
		await mesh.buildNodeParticleSystemSet(record);
	}
	// What remains is the last set, its one picture and the mesh; the 49 sets before it must have
	// taken their textures along.
	expect([scene.particleSystems.length, scene.textures.length, scene.meshes.length]).toEqual([1, 1, 1]);
});

test("clones and reopened ones have an effect of their own, where and as large as the source", async () => {
	const mesh = new NodeParticleSystemSetMesh("fire", scene);
	await mesh.buildNodeParticleSystemSet(record);
	// Any value but 100 will do, as that is what the constructor sets for a mesh without a source.
	mesh.scaling.set(3, 3, 3);
	const clone = mesh.clone("copy");
	const reopened = NodeParticleSystemSetMesh.Parse({ ...mesh.serialize(), layerMask: -5 }, scene);
	// This holds before the clone's systems exist, because a build stores its graph before it
	// first waits.
	expect(clone.serialize().nodeParticleSystemSet).toEqual(mesh.serialize().nodeParticleSystemSet);
	await settle();
	// If the others shared anything with the source, it would be gone now.
	mesh.dispose();
	expect(scene.particleSystems.map(({ emitter }) => emitter)).toEqual([clone, reopened]);
	expect([clone, reopened].map(({ scaling }) => scaling.x)).toEqual([3, 3]);
	// Parse drops the sign of a layer mask, so -5 becomes 5.
	expect(reopened.layerMask).toBe(5);
	expect(NodeParticleSystemSetMesh.Parse({ name: "empty", layerMask: 0 }, scene).serialize()).not.toHaveProperty("nodeParticleSystemSet");
});
