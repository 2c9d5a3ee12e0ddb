// The blocks that node materials are made of. To add one, add its line: editors of graphs show the inputs and outputs that
// stand here. Files keep the names.

import type { Value as PaintValue } from "../../draw/shaderWords.ts";
import type { Brush } from "../../draw/surface/painting.ts";

export type BlockInputs = Readonly<Record<string, PaintValue | undefined>>;

export interface BlockContext {
	brush: Brush;
	/** What stands under an input; undefined where nothing is connected. */
	inputs: BlockInputs;
	/** The block's own choice among several, such as the function that it applies. */
	option: string;
}

export interface BlockKind {
	readonly inputs: readonly string[];
	readonly outputs: readonly string[];
	readonly options?: readonly string[];
	make(context: BlockContext): Record<string, PaintValue>;
}

type Operation = (a: PaintValue, b: PaintValue, brush: Brush) => PaintValue;

/** Of two values. One that isn't connected counts as `missing`. */
const pair = (missing: number, run: Operation): BlockKind => ({
	inputs: ["left", "right"],
	outputs: ["output"],
	make({ brush, inputs: { left, right } }) {
		const { float } = brush.words;
		return { output: run(left ?? float(missing), right ?? float(missing), brush) };
	},
});

const functions: Record<string, (value: PaintValue, brush: Brush) => PaintValue> = {
	Cos: (value) => value.cos(),
	Sin: (value) => value.sin(),
	Abs: (value) => value.abs(),
	Exp: (value) => value.exp(),
	Log: (value) => value.log(),
	Sqrt: (value) => value.sqrt(),
	Floor: (value) => value.floor(),
	Fract: (value) => value.fract(),
	Sign: (value) => value.sign(),
	Negate: (value) => value.negate(),
	OneMinus: (value) => value.oneMinus(),
	Reciprocal: (value) => value.reciprocal(),
	Saturate: (value) => value.clamp(0, 1),
};

const comparisons: Record<string, (a: PaintValue, b: PaintValue) => PaintValue> = {
	Equal: (a, b) => a.equal(b),
	NotEqual: (a, b) => a.notEqual(b),
	LessThan: (a, b) => a.lessThan(b),
	LessOrEqual: (a, b) => a.lessThanEqual(b),
	GreaterThan: (a, b) => a.greaterThan(b),
	GreaterOrEqual: (a, b) => a.greaterThanEqual(b),
};

const zero = (brush: Brush) => brush.words.float(0);

export const blockKinds: Readonly<Record<string, BlockKind>> = {
	AddBlock: pair(0, (a, b) => a.add(b)),
	SubtractBlock: pair(0, (a, b) => a.sub(b)),
	MultiplyBlock: pair(1, (a, b) => a.mul(b)),
	DivideBlock: pair(1, (a, b) => a.div(b)),
	ModBlock: pair(1, (a, b) => a.mod(b)),
	PowBlock: pair(1, (a, b, { words }) => words.pow(a, b)),
	MinBlock: pair(0, (a, b, { words }) => words.min(a, b)),
	MaxBlock: pair(0, (a, b, { words }) => words.max(a, b)),
	StepBlock: pair(0, (a, b, { words }) => words.step(a, b)),
	DotBlock: pair(0, (a, b) => a.dot(b)),
	CrossBlock: pair(0, (a, b, { words }) => words.vec3(a).cross(words.vec3(b))),
	DistanceBlock: pair(0, (a, b) => a.sub(b).length()),
	ReflectBlock: pair(0, (a, b, { words }) => words.reflect(words.vec3(a), words.vec3(b))),
	NormalizeBlock: {
		inputs: ["input"],
		outputs: ["output"],
		make: ({ brush, inputs: { input } }) => ({ output: (input ?? brush.normal).normalize() }),
	},
	LengthBlock: {
		inputs: ["input"],
		outputs: ["output"],
		make: ({ brush, inputs: { input } }) => ({ output: input?.length() ?? zero(brush) }),
	},
	MathFunctionBlock: {
		inputs: ["input"],
		outputs: ["output"],
		options: Object.keys(functions),
		make: ({ brush, inputs: { input }, option }) => ({
			output: (functions[option] ?? functions["Saturate"]!)(input ?? zero(brush), brush),
		}),
	},
	ClampBlock: {
		inputs: ["value", "minimum", "maximum"],
		outputs: ["output"],
		make: ({ brush, inputs: { value, minimum, maximum } }) => ({ output: (value ?? zero(brush)).clamp(minimum ?? 0, maximum ?? 1) }),
	},
	LerpBlock: {
		inputs: ["left", "right", "gradient"],
		outputs: ["output"],
		make: ({ brush, inputs: { left, right, gradient } }) => ({
			output: brush.words.mix(left ?? zero(brush), right ?? brush.words.float(1), gradient ?? 0.5),
		}),
	},
	SmoothStepBlock: {
		inputs: ["value", "edge0", "edge1"],
		outputs: ["output"],
		make: ({ brush, inputs: { value, edge0, edge1 } }) => ({
			output: brush.words.smoothstep(edge0 ?? 0, edge1 ?? 1, value ?? zero(brush)),
		}),
	},
	ConditionalBlock: {
		inputs: ["a", "b", "true", "false"],
		outputs: ["output"],
		options: Object.keys(comparisons),
		make({ brush, inputs, option }) {
			const compare = comparisons[option] ?? comparisons["LessThan"]!;
			const { float } = brush.words;
			return {
				output: compare(inputs["a"] ?? float(0), inputs["b"] ?? float(0)).select(inputs["true"] ?? float(1), inputs["false"] ?? float(0)),
			};
		},
	},
	VectorSplitterBlock: {
		inputs: ["input"],
		outputs: ["xyz", "xy", "x", "y", "z", "w"],
		make({ brush, inputs: { input } }) {
			const value = brush.words.vec4(input ?? zero(brush)).toVar();
			return { xyz: value.xyz, xy: value.xy, x: value.x, y: value.y, z: value.z, w: value.w };
		},
	},
	VectorMergerBlock: {
		inputs: ["x", "y", "z", "w"],
		outputs: ["xyzw", "xyz", "xy"],
		make({ brush, inputs: { x, y, z, w } }) {
			const { vec2, vec3, vec4 } = brush.words;
			const [a, b, c] = [x ?? 0, y ?? 0, z ?? 0];
			return { xyzw: vec4(a, b, c, w ?? 1), xyz: vec3(a, b, c), xy: vec2(a, b) };
		},
	},
	NoiseBlock: {
		inputs: ["seed"],
		outputs: ["output"],
		make: ({ brush, inputs: { seed } }) => ({ output: brush.noise(brush.words.vec3(seed ?? brush.meshPosition)) }),
	},
	NormalMapBlock: {
		inputs: ["color", "strength"],
		outputs: ["output"],
		make: ({ brush, inputs: { color, strength } }) => ({
			output: color ? brush.bump(color, strength ?? brush.words.float(1)) : brush.normal,
		}),
	},
	DiscardBlock: {
		inputs: ["value", "cutoff"],
		outputs: ["output"],
		make({ brush, inputs: { value, cutoff } }) {
			const shown = (value ?? brush.words.float(1)).toVar();
			shown.lessThan(cutoff ?? 0.5).discard();
			return { output: shown };
		},
	},
};

/** Blocks with a part in the material itself: what it is given, and what it gives. */
export const ownKinds: Readonly<Record<string, Pick<BlockKind, "inputs" | "outputs">>> = {
	InputBlock: { inputs: [], outputs: ["output"] },
	TextureBlock: { inputs: ["uv"], outputs: ["rgba", "rgb", "r", "g", "b", "a"] },
	ImageSourceBlock: { inputs: ["uv"], outputs: ["rgba", "rgb", "r", "g", "b", "a"] },
	/** Lets the scene's lights shine on a matt colour. */
	LightBlock: { inputs: ["color", "normal"], outputs: ["output"] },
	/** Lets the scene's lights and surroundings shine on a surface after physics. */
	PBRLightBlock: { inputs: ["color", "normal", "metallic", "roughness"], outputs: ["output"] },
	/** Place of a corner in the world. */
	VertexOutputBlock: { inputs: ["position"], outputs: [] },
	FragmentOutputBlock: { inputs: ["rgba", "rgb", "a"], outputs: [] },
};

/** What the mesh, the camera and the clock give to an input block. */
export const sources: Readonly<Record<string, (brush: Brush) => PaintValue>> = {
	position: (brush) => brush.position,
	meshPosition: (brush) => brush.meshPosition,
	normal: (brush) => brush.normal,
	meshNormal: (brush) => brush.meshNormal,
	uv: (brush) => brush.uv,
	uv2: (brush) => brush.uv2,
	color: (brush) => brush.vertexColor,
	cameraPosition: (brush) => brush.words.cameraPosition,
	toCamera: (brush) => brush.toCamera,
	time: (brush) => brush.value("time"),
};
