// The blocks that sets of particle systems are made of. To add one, add its line: editors of graphs show the inputs and
// outputs that stand here, with what each of them takes and gives. Files keep the names.

import type { BlockPlugs, BlockValue } from "../../graphs/graphBlock.ts";
import { Color4 } from "../../maths/color.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { BaseTexture } from "../../textures/index.ts";
import type { BaseParticleSystem } from "../baseParticleSystem.ts";
import { emitterTypes, type ParticleEmitter } from "../emitters.ts";
import { ColorGradient, FactorGradient } from "../gradients.ts";

/** What goes from one block to the next. */
export type PlugType = "number" | "vector" | "color" | "range" | "gradient" | "texture" | "shape" | "sheet" | "system";

/** Each particle gets something in between. */
export class ValueRange {
	constructor(
		readonly low: BlockValue,
		readonly high: BlockValue,
	) {}
}

/** A value that changes in the life of a particle: its points, from 0 (the birth) to 1 (the end). */
export class ValueGradient {
	constructor(readonly points: readonly { position: number; value: BlockValue | ValueRange }[]) {}
}

export type PlugValue =
	BlockValue | ValueRange | ValueGradient | BaseTexture | ParticleEmitter | Partial<BaseParticleSystem> | BaseParticleSystem;
type Inputs = Readonly<Record<string, PlugValue | undefined>>;

/** What ranges and gradients are made of. */
export type RangeContent = "number" | "color";

/** Of two things that ranges and gradients are made of, the one that goes through a plug. Null: both can, or neither. */
export function getRangeContent(types: readonly string[]): RangeContent | null {
	const contents = (["number", "color"] as const).filter((type) => types.includes(type));
	return contents.length === 1 ? contents[0]! : null;
}

/** A number in a gradient of colours, as files may have it, counts as little as nothing at all. */
const pick = (value: PlugValue | undefined, content: RangeContent, usualNumber: number): BlockValue => {
	const isColor = content === "color";
	const fits = isColor ? value instanceof Color4 : typeof value === "number";
	return fits ? (value as BlockValue) : isColor ? new Color4(1, 1, 1, 1) : usualNumber;
};

export interface ParticleBlockKind extends BlockPlugs<PlugType> {
	/** Of the values under the inputs; undefined where nothing is connected. `content`: what its range or gradient is to be made of. */
	make(inputs: Inputs, content: RangeContent): PlugValue;
}

type Types = ParticleBlockKind["types"];

const kind = (inputs: Types, [output, type]: [string, PlugType], make: ParticleBlockKind["make"]): ParticleBlockKind => ({
	inputs: Object.keys(inputs),
	outputs: [output],
	types: { ...inputs, [output]: [type] },
	make,
});

const number: PlugType[] = ["number"];
const vector: PlugType[] = ["vector"];

const isGiven = ([, value]: [string, unknown]) => value !== undefined;
const given = (inputs: Inputs) => Object.fromEntries(Object.entries(inputs).filter(isGiven));

/** The inputs of a shape are the fields of its emitter. */
function shape(type: new () => ParticleEmitter): ParticleBlockKind {
	const fields = Object.entries(new type()).filter(([, value]) => typeof value !== "function");
	const inputs = Object.fromEntries(fields.map(([name, value]) => [name, value instanceof Vector3 ? vector : number]));
	return kind(inputs, ["shape", "shape"], (values) => {
		const emitter = new type() as ParticleEmitter & Record<string, unknown>;
		for (const [name, value] of Object.entries(given(values))) {
			emitter[name] = typeof emitter[name] === "boolean" ? value !== 0 : value instanceof Vector3 ? value.clone() : value;
		}
		return emitter;
	});
}

/** "BoxParticleEmitter" → "BoxShapeBlock" */
const shapes = Object.fromEntries(
	Object.entries(emitterTypes).map(([name, type]) => [name.replace("ParticleEmitter", "ShapeBlock"), shape(type)]),
);

const cells = {
	start: "startSpriteCellID",
	end: "endSpriteCellID",
	changeSpeed: "spriteCellChangeSpeed",
	width: "spriteCellWidth",
	height: "spriteCellHeight",
	randomStart: "spriteRandomStartCell",
} as const;

export const particleBlockKinds: Readonly<Record<string, ParticleBlockKind>> = {
	/** Each particle gets a value in between. */
	RangeBlock: kind({ low: ["number", "color"], high: ["number", "color"] }, ["range", "range"], ({ low, high = low }, content) => {
		return new ValueRange(pick(low, content, 0), pick(high, content, 0));
	}),
	/** One more point of a gradient. */
	GradientPointBlock: kind(
		{ before: ["gradient"], position: number, value: ["number", "color", "range"] },
		["gradient", "gradient"],
		({ before, position = 0, value }, content) => {
			const points = before instanceof ValueGradient ? before.points : [];
			const point = { position: position as number, value: isVague(value) ? value : pick(value, content, 1) };
			return new ValueGradient([...points, point]);
		},
	),
	...shapes,
	/** The texture is a sprite sheet, whose cells particles go through in their life. */
	SpriteSheetBlock: kind(
		Object.fromEntries(Object.keys(cells).map((name) => [name, number])),
		["sheet", "sheet"],
		(inputs): Partial<BaseParticleSystem> => {
			const values = Object.entries(given(inputs)).map(([name, value]) => [cells[name as keyof typeof cells], value]);
			return { isAnimationSheetEnabled: true, ...Object.fromEntries(values), spriteRandomStartCell: Boolean(inputs["randomStart"]) };
		},
	),
};

const value = (...types: PlugType[]): PlugType[] => ["number", ...types];

/** What a block for a system takes. Both kinds of systems have the first ones. */
const systemInputs: Types = {
	texture: ["texture"],
	shape: ["shape"],
	sheet: ["sheet"],
	capacity: number,
	emitRate: number,
	stopDuration: number,
	emitPower: value("range"),
	lifeTime: value("range"),
	angularSpeed: value("range"),
	size: value("range"),
	color: ["color", "range"],
	colorDead: ["color"],
	gravity: vector,
	offset: vector,
	blendMode: number,
	logarithmicDepth: number,
};

const ownInputs: Types = {
	...systemInputs,
	angularSpeed: value("range", "gradient"),
	size: value("range", "gradient"),
	color: ["color", "range", "gradient"],
	isLocal: number,
	isBillboardBased: number,
	billboardMode: number,
};

/** The mesh that an effect flies from is 100 times as large as its graph says. What has other units keeps them: files rely on that. */
const hints = {
	capacity: "Most particles at one time",
	emitRate: "Particles a second",
	stopDuration: "Seconds until no more come; 0: never",
	emitPower: "Metres a second",
	lifeTime: "Seconds",
	angularSpeed: "Radians a second",
	gravity: "Centimetres per second²",
	offset: "Centimetres",
	blendMode: "0 and 2: like light, 1: like smoke, 3 and 4: like glass",
	logarithmicDepth: "1 for scenes that do the same",
	isLocal: "1: particles go along with the emitter",
	isBillboardBased: "0: they don't turn to the camera",
	billboardMode: "7: turned to the camera, 2: upright, 8: stretched along their way",
};

const ownHints = {
	size: "Metres",
	gravity: "Centimetres per second²; with isLocal metres per second², in the emitter's own directions",
};

const system = (inputs: Types, more: Record<string, string>) =>
	({
		inputs: Object.keys(inputs),
		outputs: ["system"],
		types: { ...inputs, system: ["system"] },
		hints: { ...hints, ...more },
	}) as const;

/** Blocks with a part in the set itself. */
export const ownParticleKinds: Readonly<Record<string, Omit<ParticleBlockKind, "make">>> = {
	/** Its own `type` says which of these it gives. */
	InputBlock: { inputs: [], outputs: ["output"], types: { output: ["number", "vector", "color"] } },
	ParticleTextureSourceBlock: { inputs: [], outputs: ["texture"], types: { texture: ["texture"] } },
	ParticleSystemBlock: system(ownInputs, ownHints),
	GPUParticleSystemBlock: system(systemInputs, { size: "Centimetres" }),
};

/** All blocks that a set of particle systems can have, by their class names. */
export const nodeParticleBlockKinds: Readonly<Record<string, BlockPlugs<PlugType>>> = { ...ownParticleKinds, ...particleBlockKinds };

const isVague = (given: unknown): given is ValueRange => given instanceof ValueRange;

/** Lowest and highest of a value that may be a single one. */
export const getEnds = <T extends BlockValue>(given: PlugValue): [T, T] =>
	(isVague(given) ? [given.low, given.high] : [given, given]) as [T, T]; // as the types of the plugs say

export const toFactors = ({ points }: ValueGradient): FactorGradient[] =>
	points.map(({ position, value }) => new FactorGradient(position, ...getEnds<number>(value)));

export const toColors = ({ points }: ValueGradient): ColorGradient[] =>
	points.map(({ position, value }) => {
		const [first, second] = getEnds<Color4>(value);
		return new ColorGradient(position, first.clone(), second.clone());
	});
