// Where particles are born on the graphics card, and which way they leave: the same shapes as in particles/emitters.ts, with
// the same names, in the shader's words.

import {
	BoxParticleEmitter,
	ConeParticleEmitter,
	CylinderParticleEmitter,
	type ParticleEmitter,
	type PointParticleEmitter,
	SphereParticleEmitter,
} from "../../particles/emitters.ts";
import { tsl, type Value } from "../shaderWords.ts";
import type { CardValues } from "./cardValues.ts";

/**
 * Names shared by `writeBirth`, which fills the rows, and the shapes, which read them. `shape`
 * packs four numbers: radius, height, radius range, and a last one whose meaning depends on the
 * emitter.
 */
export const birthRows = ["direction1", "direction2", "low", "high", "shape"] as const;

type Birth = [place: Value, direction: Value];
type Read = (name: (typeof birthRows)[number]) => Value;

const { vec3, mix, normalize, select } = tsl;

const turned = (share: Value): [sine: Value, cosine: Value] => {
	// Kept in a variable so that sine and cosine share one angle.
	const turn = share.mul(Math.PI * 2).toVar();
	return [turn.sin(), turn.cos()];
};

/** Strays from a way by up to the given share of its length. */
function strayed(direction: Value, share: Value, luck: Value): Value {
	// Each random number moves from 0..1 to -1..1 before scaling: luck 0.75 with share 0.4 adds
	// 0.2 on that axis. A share of 0 returns the direction as it came, not normalized.
	return select(share.equal(0), direction, normalize(direction.add(luck.xyz.mul(2).sub(1).mul(share))));
}

/**
 * Each axis has its own random number, so results fill the box between the two directions, not
 * just the line joining them.
 */
const between = (read: Read, luck: Value) => mix(read("direction1").xyz, read("direction2").xyz, luck.xyz);

/** `luck` and `second` are four random numbers each. */
const shapes: Record<string, (read: Read, luck: Value, second: Value) => Birth> = {
	Box: (read, luck, second) => [mix(read("low").xyz, read("high").xyz, luck.xyz), between(read, second)],
	Point: (read, _luck, second) => [vec3(0), between(read, second)],
	Cone(read, luck) {
		const shape = read("shape");
		// A negative `w` means spawn point only. The tiny 1e-4 stands in for 0, so the place still
		// has a length from which to take a direction.
		const along = select(shape.w.lessThan(0), 1e-4, luck.x.sqrt().mul(shape.w).oneMinus()).toVar();
		// Radius 2, range 0.5 and luck 0.5 give 2 * (1 - 0.25) = 1.5, before `along` narrows it
		// towards the tip.
		const out = shape.x.mul(along).mul(luck.y.mul(shape.z).oneMinus()).toVar();
		const [sine, cosine] = turned(luck.z);
		const place = vec3(out.mul(sine), along.mul(shape.y), out.mul(cosine)).toVar();
		return [place, place.div(place.length().max(1e-9))];
	},
	Cylinder(read, luck, second) {
		const shape = read("shape");
		const [sine, cosine] = turned(luck.x);
		const out = shape.x.mul(luck.y.mul(shape.z).oneMinus()).toVar();
		// Height is centred on the origin: a height of 4 spans -2 to 2.
		const place = vec3(sine.mul(out), luck.z.sub(0.5).mul(shape.y), cosine.mul(out));
		return [place, strayed(vec3(sine, 0, cosine), shape.w, second)];
	},
	Sphere(read, luck, second) {
		const shape = read("shape");
		// An even spread in height gives an even spread over the sphere's surface.
		const y = luck.x.mul(2).sub(1).toVar();
		const [sine, cosine] = turned(luck.y);
		// Rounding could push this just below 0, where the root is undefined.
		const ring = y.mul(y).oneMinus().max(0).sqrt();
		const direction = vec3(sine.mul(ring), y, cosine.mul(ring)).toVar();
		return [direction.mul(shape.x).mul(luck.z.mul(shape.z).oneMinus()), strayed(direction, shape.w, second)];
	},
	Hemispheric(read, luck, second) {
		const [place, direction] = shapes["Sphere"]!(read, luck, second).map((value) => value.toVar()) as Birth;
		// The place alone decides the flip, and the direction is mirrored with it, so a strayed
		// direction can still point down.
		const side = vec3(1, select(place.y.lessThan(0), -1, 1), 1);
		return [place.mul(side), direction.mul(side)];
	},
};

export function getBirth(emitter: ParticleEmitter, read: Read, luck: Value, second: Value): Birth {
	const name = emitter.getClassName().replace("ParticleEmitter", "");
	// `SphereDirected` takes its place from `Sphere`, but its direction from the two direction
	// rows.
	const shape = shapes[name.replace("Directed", "")] ?? shapes["Box"]!;
	const [place, direction] = shape(read, luck, second);
	return [place, name.endsWith("Directed") ? between(read, second) : direction];
}

export function writeBirth(emitter: ParticleEmitter, values: Pick<CardValues<(typeof birthRows)[number]>, "write">): void {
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
		const { radius, radiusRange, heightRange, emitFromSpawnPointOnly } = emitter;
		// The -1 is the flag that the `Cone` shape tests for.
		values.write("shape", radius, emitter.getHeight(), radiusRange, emitFromSpawnPointOnly ? -1 : heightRange);
	} else if (emitter instanceof CylinderParticleEmitter) {
		values.write("shape", emitter.radius, emitter.height, emitter.radiusRange, emitter.directionRandomizer);
	} else if (emitter instanceof SphereParticleEmitter) {
		values.write("shape", emitter.radius, 0, emitter.radiusRange, emitter.directionRandomizer);
	}
}
