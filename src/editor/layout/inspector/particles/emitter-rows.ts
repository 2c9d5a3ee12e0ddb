/*
 * Builds the "Emitter" section that both particle inspectors include. One table, keyed by class
 * name, drives both halves: its entries become the items of the type list, and each entry also
 * becomes a group of rows that applies only while the system's emitter has that class name.
 * Choosing an item goes through `Emission`, which gets a newly constructed emitter; the groups
 * read the emitter from the system itself, so the fields follow the type that is in place.
 */
import {
	type BaseParticleSystem,
	BoxParticleEmitter,
	ConeDirectedParticleEmitter,
	ConeParticleEmitter,
	CylinderDirectedParticleEmitter,
	CylinderParticleEmitter,
	HemisphericParticleEmitter,
	type ParticleEmitter,
	PointParticleEmitter,
	SphereDirectedParticleEmitter,
	SphereParticleEmitter,
} from "korvale";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { lengthStep } from "../common-rows.ts";
import { Emission } from "./emission.ts";

/**
 * Emitter classes have different properties, so rows name them by plain strings. A misspelt
 * property passes the type check.
 */
type AnyEmitter = Record<string, unknown>;

const number = (label: string, property: string): Row<AnyEmitter> => ({ kind: "number", label, property });
const length = (label: string, property: string): Row<AnyEmitter> => ({ kind: "number", label, property, step: lengthStep });
/**
 * Two corners or two directions under one title. Without a step the key is still there, with the
 * value undefined.
 */
const vectors = (title: string, low: string, high: string, step?: number): Row<AnyEmitter> => ({
	kind: "block",
	title,
	rows: [
		{ kind: "vector", label: "Min", property: low, step },
		{ kind: "vector", label: "Max", property: high, step },
	],
});

const directions = vectors("Direction", "direction1", "direction2");
/**
 * The directed variant spreads this array, so both types hold the same row objects and a change
 * here reaches both.
 */
const cone: Row<AnyEmitter>[] = [
	length("Radius", "radius"),
	number("Angle", "angle"),
	number("Radius Range", "radiusRange"),
	number("Height Range", "heightRange"),
	{ kind: "switch", label: "Emit From Spawn Point Only", property: "emitFromSpawnPointOnly" },
];
const cylinder = [
	length("Radius", "radius"),
	length("Height", "height"),
	number("Radius Range", "radiusRange"),
	number("Direction Randomizer", "directionRandomizer"),
];
const sphere = [length("Radius", "radius"), number("Radius Range", "radiusRange"), number("Direction Randomizer", "directionRandomizer")];

/** Class name → what the list calls it, the class, and its fields. */
const emitters: Record<string, { text: string; type: new () => ParticleEmitter; rows: Row<AnyEmitter>[] }> = {
	BoxParticleEmitter: {
		text: "Box",
		type: BoxParticleEmitter,
		rows: [directions, vectors("Emit Box", "minEmitBox", "maxEmitBox", lengthStep)],
	},
	ConeParticleEmitter: { text: "Cone", type: ConeParticleEmitter, rows: cone },
	ConeDirectedParticleEmitter: { text: "Cone Directed", type: ConeDirectedParticleEmitter, rows: [...cone, directions] },
	CylinderParticleEmitter: { text: "Cylinder", type: CylinderParticleEmitter, rows: cylinder },
	CylinderDirectedParticleEmitter: { text: "Cylinder Directed", type: CylinderDirectedParticleEmitter, rows: [...cylinder, directions] },
	SphereParticleEmitter: { text: "Sphere", type: SphereParticleEmitter, rows: sphere },
	SphereDirectedParticleEmitter: { text: "Sphere Directed", type: SphereDirectedParticleEmitter, rows: [...sphere, directions] },
	PointParticleEmitter: { text: "Point", type: PointParticleEmitter, rows: [directions] },
	HemisphericParticleEmitter: { text: "Hemispheric", type: HemisphericParticleEmitter, rows: sphere },
};

/** Another type creates a new emitter; undo restores the previous one. */
export const emitterSection: Row<BaseParticleSystem> = {
	kind: "section",
	title: "Emitter",
	rows: [
		on(
			(system: BaseParticleSystem) => new Emission(system),
			[
				{
					kind: "list",
					label: "Type",
					property: "source",
					items: Object.entries(emitters).map(([value, { text }]) => ({ text, value })),
					convert: (emission) => ({
						// The result has to equal a key of `emitters`: a cone gives
						// "ConeParticleEmitter", which selects "Cone" here and lets the group of
						// that name through below.
						show: ({ particleEmitterType }: Emission["source"]) => particleEmitterType.getClassName(),
						// Every class in the table must be constructible without arguments. The
						// new emitter starts with its own defaults, not with the values of the
						// former one.
						store: (name: string) => emission.withEmitter(new emitters[name]!.type()), // one of the items
					}),
				},
			],
		),
		...Object.entries(emitters).map(([name, { rows }]) =>
			on(
				({ particleEmitterType }: BaseParticleSystem) =>
					particleEmitterType.getClassName() === name ? (particleEmitterType as unknown as AnyEmitter) : null,
				rows,
			),
		),
	],
};
