/*
 * Checks that changing the emitter of a system on a scaled mesh makes up for the scaling, both in
 * size and in speed.
 */
import { ConeParticleEmitter, MeshBuilder, NullEngine, ParticleSystem, Scene, SphereParticleEmitter } from "korvale";
import { expect, test } from "vitest";
import { Emission } from "./emission.ts";

test("another emitter is as large and as fast in the world as a new system, whatever its mesh is scaled by", () => {
	const scene = new Scene(new NullEngine());
	const system = new ParticleSystem("smoke", 10, scene);
	system.emitter = MeshBuilder.CreateBox("part", {}, scene);
	// At a scale of 10, the size factor is 100 / 10 = 10. The sphere's radius of 1 becomes 10, and
	// as only the former emitter had directions, the power grows by 10 ** (1 - 0) = 10.
	system.emitter.scaling.set(10, 10, 10);
	const emission = new Emission(system);
	const before = emission.source;
	emission.source = emission.withEmitter(new SphereParticleEmitter());
	expect([(system.particleEmitterType as SphereParticleEmitter).radius, system.maxEmitPower]).toEqual([10, 10 * before.maxEmitPower]);
	// Neither sphere nor cone has directions, so the factor is 10 ** 0 = 1 and the power stays.
	emission.source = emission.withEmitter(new ConeParticleEmitter());
	expect((system.particleEmitterType as ConeParticleEmitter).getHeight()).toBeGreaterThan(10);
	expect(system.maxEmitPower).toBe(10 * before.maxEmitPower);
	// The old emitter was never scaled, only the new ones, so putting it back with its powers
	// restores everything.
	emission.source = before;
	expect(emission.source).toEqual(before);
});
