// The blocks that node materials are made of. To add one, add its line: editors of graphs show the inputs and outputs that
// stand here, with what each of them takes and gives. Files keep the names.

import type { ShaderContext } from "../../draw/surface/shaderContext.ts";
import type { Value as ShaderNode } from "../../draw/tsl.ts";
import type { BlockPlugs } from "../../graphs/graphBlock.ts";

const sizes = ["number", "vector2", "vector3", "vector4", "any"] as const;

/** What goes from one block to the next. Colours are vectors. What comes out of "any" has the size of what goes in. */
export type PlugType = (typeof sizes)[number] | "matrix";

type Types = BlockPlugs<PlugType>["types"];

/** Numbers and vectors of all sizes fit each other. Its own type comes first. */
const sized = (type: PlugType): PlugType[] => [type, ...sizes.filter((other) => other !== type)];
const [number, vector2, vector3, vector4, any] = [sized("number"), sized("vector2"), sized("vector3"), sized("vector4"), sized("any")];
const matrix: PlugType[] = ["matrix"];

export interface BlockContext {
	context: ShaderContext;
	/** What stands under an input; undefined where nothing is connected. */
	inputs: Readonly<Record<string, ShaderNode | undefined>>;
	/** The block's own choice among several, such as the function that it applies. */
	option: string;
}

export interface BlockKind extends BlockPlugs<PlugType> {
	/** The first one is what a new block does. */
	readonly options?: readonly string[];
	make(context: BlockContext): Record<string, ShaderNode>;
}

const plugs = (inputs: Types, outputs: Types): BlockPlugs<PlugType> => ({
	inputs: Object.keys(inputs),
	outputs: Object.keys(outputs),
	types: { ...inputs, ...outputs },
});

const kind = (inputs: Types, outputs: Types, make: BlockKind["make"], options?: readonly string[]): BlockKind => ({
	...plugs(inputs, outputs),
	make,
	...(options && { options }),
});

/** Of two values. One that isn't connected counts as `missing`. */
const pair = (
	missing: number,
	run: (a: ShaderNode, b: ShaderNode, context: ShaderContext) => ShaderNode,
	type = any,
	output = type,
): BlockKind =>
	kind({ left: type, right: type }, { output }, ({ context, inputs: { left, right } }) => {
		const { float } = context.tsl;
		return { output: run(left ?? float(missing), right ?? float(missing), context) };
	});

const functions: Record<string, (value: ShaderNode, context: ShaderContext) => ShaderNode> = {
	Saturate: (value) => value.clamp(0, 1),
	Cos: (value) => value.cos(),
	Sin: (value) => value.sin(),
	Tan: (value) => value.sin().div(value.cos()),
	ArcCos: (value) => value.acos(),
	ArcSin: (value) =>
		value
			.acos()
			.negate()
			.add(Math.PI / 2),
	ArcTan: (value, { tsl }) => tsl.atan(value),
	ToRadians: (value) => value.mul(Math.PI / 180),
	ToDegrees: (value) => value.mul(180 / Math.PI),
	Abs: (value) => value.abs(),
	Exp: (value) => value.exp(),
	Log: (value) => value.log(),
	Sqrt: (value) => value.sqrt(),
	Floor: (value) => value.floor(),
	Ceiling: (value) => value.negate().floor().negate(),
	Round: (value) => value.add(0.5).floor(),
	Fract: (value) => value.fract(),
	Sign: (value) => value.sign(),
	Negate: (value) => value.negate(),
	OneMinus: (value) => value.oneMinus(),
	Reciprocal: (value) => value.reciprocal(),
};

const comparisons: Record<string, (a: ShaderNode, b: ShaderNode) => ShaderNode> = {
	LessThan: (a, b) => a.lessThan(b),
	Equal: (a, b) => a.equal(b),
	NotEqual: (a, b) => a.notEqual(b),
	LessOrEqual: (a, b) => a.lessThanEqual(b),
	GreaterThan: (a, b) => a.greaterThan(b),
	GreaterOrEqual: (a, b) => a.greaterThanEqual(b),
};

const zero = (context: ShaderContext) => context.tsl.float(0);

export const blockKinds: Readonly<Record<string, BlockKind>> = {
	AddBlock: pair(0, (a, b) => a.add(b)),
	SubtractBlock: pair(0, (a, b) => a.sub(b)),
	MultiplyBlock: pair(1, (a, b) => a.mul(b)),
	DivideBlock: pair(1, (a, b) => a.div(b)),
	ModBlock: pair(1, (a, b) => a.mod(b)),
	PowBlock: pair(1, (a, b, { tsl }) => tsl.pow(a, b)),
	MinBlock: pair(0, (a, b, { tsl }) => tsl.min(a, b)),
	MaxBlock: pair(0, (a, b, { tsl }) => tsl.max(a, b)),
	StepBlock: pair(0, (a, b, { tsl }) => tsl.step(a, b)),
	/** The angle of a point from its y and x. */
	ArcTan2Block: kind({ y: number, x: number }, { output: number }, ({ context, inputs: { y, x } }) => ({
		output: context.tsl.atan(y ?? zero(context), x ?? context.tsl.float(1)),
	})),
	DotBlock: pair(0, (a, b, context) => (context.isNumber(a) && context.isNumber(b) ? a.mul(b) : a.dot(b)), any, number),
	CrossBlock: pair(0, (a, b, { tsl }) => tsl.vec3(a).cross(tsl.vec3(b)), vector3),
	DistanceBlock: pair(0, (a, b) => a.sub(b).length(), any, number),
	ReflectBlock: pair(0, (a, b, { tsl }) => tsl.reflect(tsl.vec3(a), tsl.vec3(b)), vector3),
	/** Bends a direction where it meets a surface with this normal; `ratio`: of the indices of refraction, outside by inside. */
	RefractBlock: kind(
		{ direction: vector3, normal: vector3, ratio: number },
		{ output: vector3 },
		({ context, inputs: { direction, normal, ratio } }) => {
			const { refract } = context.tsl;
			return { output: refract(direction ?? context.viewDirection.negate(), normal ?? context.normal, ratio ?? 1 / 1.5) };
		},
	),
	NormalizeBlock: kind({ input: any }, { output: any }, ({ context, inputs: { input = context.normal } }) => ({
		output: context.isNumber(input) ? input.sign() : input.normalize(),
	})),
	LengthBlock: kind({ input: any }, { output: number }, ({ context, inputs: { input } }) => ({ output: input?.length() ?? zero(context) })),
	/** Transforms a position or a direction through a matrix. */
	TransformBlock: kind(
		{ vector: vector3, matrix },
		{ xyz: vector3, xyzw: vector4 },
		({ context, inputs: { vector, matrix: through }, option }) => {
			const { vec4 } = context.tsl;
			const start = vec4(vector ?? context.localPosition, option === "Direction" ? 0 : 1);
			const output = (through ? through.mul(start) : start).toVar();
			return { xyz: output.xyz, xyzw: output };
		},
		["Place", "Direction"],
	),
	MathFunctionBlock: kind(
		{ input: any },
		{ output: any },
		({ context, inputs: { input }, option }) => ({
			output: (functions[option] ?? functions["Saturate"]!)(input ?? zero(context), context),
		}),
		Object.keys(functions),
	),
	ClampBlock: kind({ value: any, minimum: any, maximum: any }, { output: any }, ({ context, inputs: { value, minimum, maximum } }) => ({
		output: (value ?? zero(context)).clamp(minimum ?? 0, maximum ?? 1),
	})),
	LerpBlock: kind({ left: any, right: any, gradient: any }, { output: any }, ({ context, inputs: { left, right, gradient } }) => ({
		output: context.tsl.mix(left ?? zero(context), right ?? context.tsl.float(1), gradient ?? 0.5),
	})),
	SmoothStepBlock: kind({ value: any, edge0: any, edge1: any }, { output: any }, ({ context, inputs: { value, edge0, edge1 } }) => ({
		output: context.tsl.smoothstep(edge0 ?? 0, edge1 ?? 1, value ?? zero(context)),
	})),
	ConditionalBlock: kind(
		{ a: number, b: number, true: any, false: any },
		{ output: any },
		({ context, inputs, option }) => {
			const compare = comparisons[option] ?? comparisons["LessThan"]!;
			const { float } = context.tsl;
			return {
				output: compare(inputs["a"] ?? float(0), inputs["b"] ?? float(0)).select(inputs["true"] ?? float(1), inputs["false"] ?? float(0)),
			};
		},
		Object.keys(comparisons),
	),
	VectorSplitterBlock: kind(
		{ input: vector4 },
		{ xyz: vector3, xy: vector2, x: number, y: number, z: number, w: number },
		({ context, inputs: { input } }) => {
			const value = (input ?? context.tsl.vec4(0, 0, 0, 0)).toVar();
			return { xyz: value.xyz, xy: value.xy, x: value.x, y: value.y, z: value.z, w: value.w };
		},
	),
	VectorMergerBlock: kind(
		{ x: number, y: number, z: number, w: number },
		{ xyzw: vector4, xyz: vector3, xy: vector2 },
		({ context, inputs: { x, y, z, w } }) => {
			const { vec2, vec3, vec4 } = context.tsl;
			const [a, b, c] = [x ?? 0, y ?? 0, z ?? 0];
			return { xyzw: vec4(a, b, c, w ?? 1), xyz: vec3(a, b, c), xy: vec2(a, b) };
		},
	),
	NoiseBlock: kind({ seed: vector3 }, { output: number }, ({ context, inputs: { seed } }) => ({
		output: context.noise(seed ?? context.localPosition),
	})),
	NormalMapBlock: kind({ color: vector3, strength: number }, { output: vector3 }, ({ context, inputs: { color, strength } }) => ({
		output: color ? context.applyNormalMap(color, strength ?? context.tsl.float(1)) : context.normal,
	})),
	/** Samples the scene's environment map in a direction; without one, as in a mirror. */
	ReflectionBlock: kind({ direction: vector3, roughness: number }, { rgb: vector3 }, ({ context, inputs: { direction, roughness } }) => {
		const { float, reflect } = context.tsl;
		return { rgb: context.sampleEnvironment(direction ?? reflect(context.viewDirection.negate(), context.normal), roughness ?? float(0)) };
	}),
	/** Samples what lies behind the surface (transmission) and, where nothing does, the environment map; without a direction, as through glass. */
	RefractionBlock: kind({ direction: vector3, roughness: number }, { rgb: vector3 }, ({ context, inputs: { direction, roughness } }) => {
		const { float, refract, mix } = context.tsl;
		const bent = (direction ?? refract(context.viewDirection.negate(), context.normal, 1 / 1.5)).toVar();
		const blur = roughness ?? float(0);
		const behind = context.sampleTransmission(bent, blur);
		return { rgb: mix(context.sampleEnvironment(bent, blur), behind.rgb, behind.a.clamp(0, 1)) };
	}),
	/** Puts the scene's fog over a colour. A surface with this block gets no other fog. */
	FogBlock: kind({ color: vector3 }, { output: vector3 }, ({ context, inputs: { color } }) => ({
		output: context.fog(color ?? context.tsl.vec3(0, 0, 0)),
	})),
	DiscardBlock: kind({ value: number, cutoff: number }, { output: number }, ({ context, inputs: { value, cutoff } }) => {
		const shown = (value ?? context.tsl.float(1)).toVar();
		shown.lessThan(cutoff ?? 0.5).discard();
		return { output: shown };
	}),
};

const texture = plugs({ uv: vector2 }, { rgba: vector4, rgb: vector3, r: number, g: number, b: number, a: number });

/** Blocks with a part in the material itself: what it is given, and what it gives. */
export const ownKinds: Readonly<Record<string, BlockPlugs<PlugType>>> = {
	/** Its own `type` or `source` says which of these it gives. */
	InputBlock: plugs({}, { output: [...any, "matrix"] }),
	TextureBlock: texture,
	ImageSourceBlock: texture,
	/** Diffuse lighting of a colour by the scene's lights. */
	LightBlock: plugs({ color: vector3, normal: vector3 }, { output: vector3 }),
	/** Physically based lighting of a surface by the scene's lights and environment map. */
	PBRLightBlock: plugs({ color: vector3, normal: vector3, metallic: number, roughness: number }, { output: vector3 }),
	/** World position of a vertex. */
	VertexOutputBlock: plugs({ position: vector3 }, {}),
	FragmentOutputBlock: {
		...plugs({ rgba: vector4, rgb: vector3, a: number }, {}),
		hints: { rgba: 'Drawn opaque: only a wire to "a" makes the surface see-through', a: "0: can't be seen, 1: opaque" },
	},
};

interface Source {
	type: PlugType;
	read(context: ShaderContext): ShaderNode;
}

const source = (type: PlugType, read: Source["read"]): Source => ({ type, read });

/** What the mesh, the camera and the clock give to an input block. */
export const sources: Readonly<Record<string, Source>> = {
	position: source("vector3", (context) => context.position),
	meshPosition: source("vector3", (context) => context.localPosition),
	normal: source("vector3", (context) => context.normal),
	meshNormal: source("vector3", (context) => context.localNormal),
	tangent: source("vector3", (context) => context.tangent),
	uv: source("vector2", (context) => context.uv),
	uv2: source("vector2", (context) => context.uv2),
	color: source("vector4", (context) => context.vertexColor),
	/** From the mesh's own space into the world, from there into the camera's, and onto the screen. */
	world: source("matrix", (context) => context.world),
	view: source("matrix", (context) => context.view),
	projection: source("matrix", (context) => context.projection),
	cameraPosition: source("vector3", (context) => context.cameraPosition),
	toCamera: source("vector3", (context) => context.viewDirection),
	time: source("number", (context) => context.value("time")),
};

/** All blocks that a material can have, by their class names. */
export const nodeMaterialBlockKinds: Readonly<Record<string, BlockPlugs<PlugType> & { readonly options?: readonly string[] }>> = {
	...ownKinds,
	...blockKinds,
};

/** What an input block can give instead of a value. */
export const nodeMaterialSources: readonly string[] = Object.keys(sources);
