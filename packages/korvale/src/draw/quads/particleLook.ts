// The values of a system that decide how its particles look. They are uploaded as rows of four numbers, and apply to all
// particles at once.

import { Matrix } from "../../maths/matrix.ts";
import { Vector3 } from "../../maths/vector3.ts";
import { sortGradients } from "../../particles/gradients.ts";
import { type BaseParticleSystem, type ColorGradient, ParticleSystem } from "../../particles/index.ts";
import { tsl, type Value } from "../tsl.ts";
import { getSheet } from "./particleSheet.ts";
import type { Quad } from "./quadShader.ts";

const { vec4, mix } = tsl;

const rows = [
	"offset",
	/** Subtracted from the velocity of those that are stretched along it. */
	"drift",
	"color1",
	"color2",
	"colorDead",
	/** First cell, number of cells, runs through them in a life, cells in a line. */
	"cells",
	/** Of a cell or the whole texture: top, width, height; and whether particles begin with any cell. */
	"part",
	/** Rows of the matrix of the space in which particles move. */
	"x",
	"y",
	"z",
	"center",
] as const;

/** A colour gradient has three rows more for each point: its position, and two colours. */
export const getLookRows = (pointCount: number): string[] => [
	...rows,
	...Array.from({ length: pointCount }, (_, index) => [`${index}`, `${index}a`, `${index}b`]).flat(),
];

export const getColorPoints = (system: BaseParticleSystem): readonly ColorGradient[] =>
	(system instanceof ParticleSystem && sortGradients(system.getColorGradients())) || [];

const identity = Matrix.Identity();
const noDrift = Vector3.Zero();

/** Roughly where the particles of these systems are. */
export function findMiddle(systems: readonly BaseParticleSystem[], middle: Vector3): void {
	middle.set(0, 0, 0);
	for (const system of systems) {
		const { m } = system._getEmitterMatrix();
		const { x, y, z } = system.worldOffset;
		middle.set(middle.x + m[12]! + x, middle.y + m[13]! + y, middle.z + m[14]! + z);
	}
	middle.scaleInPlace(1 / Math.max(systems.length, 1));
}

export function writeLook(system: BaseParticleSystem, write: (row: string, x: number, y: number, z: number, w: number) => void): void {
	const { worldOffset, color1, color2, colorDead } = system;
	write("offset", worldOffset.x, worldOffset.y, worldOffset.z, 0);
	const drift = system instanceof ParticleSystem ? system._drift : noDrift;
	write("drift", drift.x, drift.y, drift.z, 0);
	write("color1", color1.r, color1.g, color1.b, color1.a);
	write("color2", color2.r, color2.g, color2.b, color2.a);
	write("colorDead", colorDead.r, colorDead.g, colorDead.b, colorDead.a);
	const { first, count, runs, columns, top, width, height } = getSheet(system);
	write("cells", first, count, runs, columns);
	write("part", top, width, height, system.spriteRandomStartCell ? 1 : 0);
	const { m } = system instanceof ParticleSystem && system.isLocal ? system._getEmitterMatrix() : identity;
	write("x", m[0]!, m[1]!, m[2]!, 0);
	write("y", m[4]!, m[5]!, m[6]!, 0);
	write("z", m[8]!, m[9]!, m[10]!, 0);
	write("center", m[12]!, m[13]!, m[14]!, 0);
	for (const [index, { gradient, color1, color2 = color1 }] of getColorPoints(system).entries()) {
		write(`${index}`, gradient, 0, 0, 0);
		write(`${index}a`, color1.r, color1.g, color1.b, color1.a);
		write(`${index}b`, color2.r, color2.g, color2.b, color2.a);
	}
}

/** What a shader knows of one particle. */
export interface ShownParticle extends Pick<Quad, "corner"> {
	position: Value;
	rotation: Value;
	width: Value;
	height: Value;
	/** How much of its life has passed, from 0 to 1. */
	normalizedAge: Value;
	/** Random numbers from 0 to 1, which decide about its colour and its first cell. */
	random: Value;
	cellRandom: Value;
	/** For quads that face it. */
	velocity?: Value;
}

export function readLook(row: (name: string) => Value, pointCount: number, particle: ShownParticle): Quad {
	const { corner, position, rotation, width, height, normalizedAge, random, cellRandom, velocity } = particle;
	const [x, y, z] = [row("x").xyz, row("y").xyz, row("z").xyz];
	const transformed = (vector: Value) => x.mul(vector.x).add(y.mul(vector.y)).add(z.mul(vector.z));
	const [cells, part] = [row("cells"), row("part")];
	const start = cellRandom.mul(part.w).mul(cells.y).floor();
	const passed = start.add(normalizedAge.min(0.9999).mul(cells.y).mul(cells.z).floor()).toVar();
	const cell = cells.x.add(passed.sub(passed.div(cells.y).floor().mul(cells.y))).toVar();
	const line = cell.add(0.5).div(cells.w).floor().toVar();
	return {
		corner,
		position: vec4(transformed(position).add(row("center").xyz).add(row("offset").xyz), rotation),
		size: tsl.vec2(width, height),
		part: vec4(cell.sub(line.mul(cells.w)).mul(part.y), part.x.add(line.mul(part.z)), part.y, part.z),
		color:
			pointCount > 0
				? readPoints(row, pointCount, normalizedAge, random)
				: mix(mix(row("color1"), row("color2"), random), row("colorDead"), normalizedAge),
		...(velocity && { velocity: transformed(velocity).sub(row("drift").xyz) }),
	};
}

function readPoints(row: (name: string) => Value, count: number, moment: Value, random: Value): Value {
	const colorAt = (index: number) => mix(row(`${index}a`), row(`${index}b`), random);
	let color = colorAt(0);
	for (let index = 1; index < count; index++) {
		const [before, after] = [row(`${index - 1}`).x, row(`${index}`).x];
		color = mix(color, colorAt(index), moment.sub(before).div(after.sub(before).max(1e-6)).saturate());
	}
	return color;
}
