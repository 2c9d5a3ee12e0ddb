// Where new particles start on the GPU, and in which direction: the same shapes as in particles/emitters.ts, with the same
// names, as shader code.

import {
	BoxParticleEmitter,
	ConeParticleEmitter,
	CylinderParticleEmitter,
	type ParticleEmitter,
	type PointParticleEmitter,
	SphereParticleEmitter,
} from "../../particles/emitters.ts";
import { tsl, type Value } from "../tsl.ts";
import type { VectorUniforms } from "./vectorUniforms.ts";

/**
 * What `shape` holds depends on the emitter: radius, height (0 for spheres) and radius range come
 * first, then the height range for cones or the direction's randomness for cylinders and spheres.
 */
export const emitterRows = ["direction1", "direction2", "low", "high", "shape"] as const;

type Spawn = [place: Value, direction: Value];
type Read = (name: (typeof emitterRows)[number]) => Value;

const { vec3, mix, normalize, select } = tsl;

const sineAndCosine = (share: Value): [sine: Value, cosine: Value] => {
	const angle = share.mul(Math.PI * 2).toVar();
	return [angle.sin(), angle.cos()];
};

/** Deviates from a direction by up to the given share of its length. */
function deviate(direction: Value, share: Value, random: Value): Value {
	// Random numbers from 0 to 1 are spread to -1 to 1 first: with a share of 0.5, 0.75 adds 0.25
	// on its axis. A share of 0 returns the direction as it is, without normalizing it.
	return select(share.equal(0), direction, normalize(direction.add(random.xyz.mul(2).sub(1).mul(share))));
}

/**
 * Each axis is mixed by a random number of its own, and the result keeps its length, which
 * therefore affects the speed.
 */
const between = (read: Read, random: Value) => mix(read("direction1").xyz, read("direction2").xyz, random.xyz);

/** `random` and `second` are four random numbers each. */
const shapes: Record<string, (read: Read, random: Value, second: Value) => Spawn> = {
	Box: (read, random, second) => [mix(read("low").xyz, read("high").xyz, random.xyz), between(read, second)],
	Point: (read, _random, second) => [vec3(0), between(read, second)],
	Cone(read, random) {
		const shape = read("shape");
		// Share of the height, from the tip: with a range of 1, a random 0.25 gives 0.5. A
		// negative range means the tip alone, yet slightly above 0, as the direction is derived
		// from the position.
		const along = select(shape.w.lessThan(0), 1e-4, random.x.sqrt().mul(shape.w).oneMinus()).toVar();
		// Narrows towards the tip. A radius range of 0 keeps particles on the surface.
		const out = shape.x.mul(along).mul(random.y.mul(shape.z).oneMinus()).toVar();
		const [sine, cosine] = sineAndCosine(random.z);
		const position = vec3(out.mul(sine), along.mul(shape.y), out.mul(cosine)).toVar();
		return [position, position.div(position.length().max(1e-9))];
	},
	Cylinder(read, random, second) {
		const shape = read("shape");
		const [sine, cosine] = sineAndCosine(random.x);
		// With radius 2 and range 0.5, distances lie between 1 and 2.
		const out = shape.x.mul(random.y.mul(shape.z).oneMinus()).toVar();
		const position = vec3(sine.mul(out), random.z.sub(0.5).mul(shape.y), cosine.mul(out));
		return [position, deviate(vec3(sine, 0, cosine), shape.w, second)];
	},
	Sphere(read, random, second) {
		const shape = read("shape");
		// Even heights together with even angles spread points evenly over a sphere.
		const y = random.x.mul(2).sub(1).toVar();
		const [sine, cosine] = sineAndCosine(random.y);
		// Rounding could push the difference just below 0, which has no root.
		const ring = y.mul(y).oneMinus().max(0).sqrt();
		const direction = vec3(sine.mul(ring), y, cosine.mul(ring)).toVar();
		return [direction.mul(shape.x).mul(random.z.mul(shape.z).oneMinus()), deviate(direction, shape.w, second)];
	},
	Hemispheric(read, random, second) {
		const [position, direction] = shapes["Sphere"]!(read, random, second).map((value) => value.toVar()) as Spawn;
		// Mirrors the lower half upwards. The position decides for both, so a direction still
		// points away from its own side of the sphere.
		const side = vec3(1, select(position.y.lessThan(0), -1, 1), 1);
		return [position.mul(side), direction.mul(side)];
	},
};

/**
 * The shape is chosen while the shader is built, by class name, which is why `GpuParticles` keeps
 * a program per class name. A name such as `ConeDirectedParticleEmitter` takes its place from
 * `Cone` and its direction from the two given ones. Unknown names start as in a box.
 */
export function emitParticle(emitter: ParticleEmitter, read: Read, random: Value, second: Value): Spawn {
	const name = emitter.getClassName().replace("ParticleEmitter", "");
	const shape = shapes[name.replace("Directed", "")] ?? shapes["Box"]!;
	const [position, direction] = shape(read, random, second);
	return [position, name.endsWith("Directed") ? between(read, second) : direction];
}

export function writeEmitter(emitter: ParticleEmitter, values: Pick<VectorUniforms<(typeof emitterRows)[number]>, "write">): void {
	// The cast only allows looking for the two fields. Emitters without them leave both rows as
	// they were.
	const { direction1, direction2 } = emitter as Partial<BoxParticleEmitter | PointParticleEmitter>;
	if (direction1 && direction2) {
		values.write("direction1", direction1.x, direction1.y, direction1.z);
		values.write("direction2", direction2.x, direction2.y, direction2.z);
	}
	if (emitter instanceof BoxParticleEmitter) {
		const { minEmitBox, maxEmitBox } = emitter;
		values.write("low", minEmitBox.x, minEmitBox.y, minEmitBox.z);
		values.write("high", maxEmitBox.x, maxEmitBox.y, maxEmitBox.z);
	} else if (emitter instanceof ConeParticleEmitter) {
		const { radiusRange, heightRange, emitFromSpawnPointOnly } = emitter;
		// The -1 is the sign for the tip that `Cone` tests for.
		values.write("shape", emitter.getRadius(), emitter.getHeight(), radiusRange, emitFromSpawnPointOnly ? -1 : heightRange);
	} else if (emitter instanceof CylinderParticleEmitter) {
		values.write("shape", emitter.radius, emitter.height, emitter.radiusRange, emitter.directionRandomizer);
	} else if (emitter instanceof SphereParticleEmitter) {
		values.write("shape", emitter.radius, 0, emitter.radiusRange, emitter.directionRandomizer);
	}
}
