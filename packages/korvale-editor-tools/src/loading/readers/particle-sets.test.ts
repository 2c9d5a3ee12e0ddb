/*
 * Runs `readParticleSets` on two mesh records, one with a broken graph, and follows the working
 * effect through start, cloning and disposal.
 */
import { MeshBuilder, NodeParticleSystemSet, NullEngine, type ParticleSystem, Scene } from "korvale";
import { expect, test, vi } from "vitest";
import { readParticleSets } from "./particle-sets.ts";

test("games run the effect of a mesh until it ends; a broken one costs only itself", async () => {
	const report = vi.spyOn(console, "error").mockImplementation(() => {});
	const scene = new Scene(new NullEngine());
	const graph = new NodeParticleSystemSet("fire");
	graph.setToDefault();
	// The only block has an unknown class, so creating this set fails and the error names "Dream".
	const broken = { ...graph.serialize(), blocks: [{ customType: "KORVALE.Dream" }] };
	const meshes = [broken, graph.serialize()].map((nodeParticleSystemSet, index) => {
		const mesh = MeshBuilder.CreateBox(`Fire ${index}`, {}, scene);
		// The serialized mesh keeps its id, by which the reader finds the mesh in the scene.
		return { ...mesh.serialize(), isNodeParticleSystemMesh: true, nodeParticleSystemSet };
	});
	await readParticleSets({ scene, record: { meshes }, rootUrl: "/game/" });
	expect(report.mock.calls.flat().join()).toMatch(/"Fire 0".*Dream/);
	const [system] = scene.particleSystems as ParticleSystem[];
	expect(system).toMatchObject({ emitter: scene.meshes[1], isStarted: true });
	const scale = { x: 1, y: 1 };
	system!.onSizeAtCreation!(scale);
	expect(scale.x).toBe(100);
	// Has to be set before cloning, so that the clone gets a running system of its own.
	scene.clonesParticles = true;
	const clone = scene.meshes[1]!.clone("Fire 2", null)!;
	expect(scene.particleSystems[1]).toMatchObject({ emitter: clone, isStarted: true, onSizeAtCreation: system!.onSizeAtCreation });
	clone.dispose();
	// Each system ends with its mesh, so none is left.
	scene.meshes[1]!.dispose();
	expect(scene.particleSystems).toEqual([]);
	report.mockRestore();
});
