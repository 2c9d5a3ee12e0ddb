import type { CustomShader, ShaderTextureType, ShaderUniformType } from "../../draw/surface/customShader.ts";
import type { ShaderContext } from "../../draw/surface/shaderContext.ts";
import { layoutOf, NoRoomError } from "../../draw/surface/shaderLayout.ts";
import type { Value } from "../../draw/tsl.ts";
import { GraphError, GraphRisk, refuseCycles } from "../../graphs/graphBlock.ts";
import { blockKinds, ownKinds, type PlugType, sources } from "./blockKinds.ts";
import { type NodeMaterialBlock, NodeMaterialBlockConnectionPointTypes as types } from "./nodeMaterialBlock.ts";

const valueKinds: Record<number, ShaderUniformType> = {
	[types.Float]: "number",
	[types.Int]: "number",
	[types.Vector2]: "vector2",
	[types.Vector3]: "vector3",
	[types.Vector4]: "vector4",
	[types.Color3]: "color",
	[types.Color4]: "color4",
	[types.Matrix]: "matrix",
};

/** Physically based lighting needs linear colours, like PBR materials. */
const physicalKinds: typeof valueKinds = { ...valueKinds, [types.Color3]: "vector3", [types.Color4]: "vector4" };

/** Materials with equal graphs share one custom shader, so that it is only compiled once. */
const customShaders = new Map<string, CustomShader>();

const lights = ["LightBlock", "PBRLightBlock"];

/** A copy of everything that affects the shader, because the blocks themselves may change, and belong to one material. */
interface Part {
	kind: string;
	type: number;
	source: string | null;
	option: string;
	inputs: Record<string, [block: number, output: string]>;
}

/** The number of texture units that are available on every GPU for a surface lit by one light. */
const maxTextures = 13;
/** The same for WebGPU, with a shadow of one light and an environment map. Each further shadow needs some more. */
const maxTexturesEverywhere = 9;

/** They have an effect without any wire that leads on. */
const ends = ["FragmentOutputBlock", "VertexOutputBlock", "DiscardBlock"];

/** The blocks that affect an output. All others have no effect on performance. */
function findUsedBlocks(blocks: readonly NodeMaterialBlock[]): NodeMaterialBlock[] {
	const found = new Set<NodeMaterialBlock>();
	const visit = (block: NodeMaterialBlock | undefined) => {
		if (block && !found.has(block)) {
			found.add(block);
			for (const { block: from } of block.connections.values()) {
				visit(from);
			}
		}
	};
	for (const block of blocks.filter((block) => ends.includes(block.getClassName()))) {
		visit(block);
	}
	return blocks.filter((block) => found.has(block));
}

export interface CompiledGraph {
	customShader: CustomShader;
	/** The blocks to which the custom shader refers by index. */
	blocks: readonly NodeMaterialBlock[];
	/** Null: every GPU can draw it in every scene. */
	risk: GraphRisk | null;
}

/** Creates the custom shader of a graph. Fails when that is impossible. */
export function compileGraph(all: readonly NodeMaterialBlock[]): CompiledGraph {
	refuseCycles(all);
	const blocks = findUsedBlocks(all);
	const textures = blocks.filter(({ isTexture }) => isTexture);
	if (textures.length > maxTextures) {
		throw new GraphError(`it has ${textures.length} textures, and graphics cards take ${maxTextures}`, textures[maxTextures]);
	}
	const parts = blocks.map((block): Part => {
		const inputs: Part["inputs"] = {};
		for (const [input, { block: from, output }] of block.connections) {
			inputs[input] = [blocks.indexOf(from), output];
		}
		return { kind: block.getClassName(), type: block.type, source: block.source, option: block.option, inputs };
	});
	const key = JSON.stringify(parts);
	let customShader = customShaders.get(key);
	if (!customShader) {
		customShader = makeCustomShader(parts);
		customShaders.set(key, customShader);
	}
	try {
		// Checked here, so that errors are shown while the graph is built, and not in the console in some later frame.
		layoutOf(customShader);
	} catch (error) {
		throw error instanceof NoRoomError ? new GraphError(error.message, blocks[Number(error.property)]) : error;
	}
	const isSure = textures.length <= maxTexturesEverywhere || !customShader.layers;
	const reason = `it has ${textures.length} textures, and WebGPU takes ${maxTexturesEverywhere} on a surface with shadows and a sky`;
	return { customShader, blocks, risk: isSure ? null : new GraphRisk(reason, textures[maxTexturesEverywhere]) };
}

/** The blocks that affect the values of these blocks. */
function findUsed(parts: readonly Part[], ends: readonly Part[]): Set<Part> {
	const used = new Set<Part>();
	const visit = (part: Part) => {
		if (!used.has(part)) {
			used.add(part);
			for (const [from] of Object.values(part.inputs)) {
				visit(parts[from]!);
			}
		}
	};
	for (const end of ends) {
		visit(end);
	}
	return used;
}

function makeCustomShader(parts: readonly Part[]): CustomShader {
	const values: Record<string, ShaderUniformType> = {};
	const textures: Record<string, ShaderTextureType> = {};
	const kinds = parts.some(({ kind }) => kind === "PBRLightBlock") ? physicalKinds : valueKinds;
	for (const [index, { kind, type, source }] of parts.entries()) {
		if (kind === "TextureBlock" || kind === "ImageSourceBlock") {
			textures[index] = findContent(parts, index);
		} else if (kind === "InputBlock" && source === "time") {
			values["time"] = "number";
		} else if (kind === "InputBlock" && source === null) {
			values[index] = kinds[type] ?? "number";
		}
	}
	const output = parts.find(({ kind }) => kind === "FragmentOutputBlock");
	const vertexOutput = parts.find(({ kind }) => kind === "VertexOutputBlock");
	if (!output) {
		throw new GraphError("it has no block that gives the colour of a pixel");
	}
	// Unconnected blocks have no effect.
	const discards = parts.filter(({ kind }) => kind === "DiscardBlock");
	const used = [...findUsed(parts, [output, ...discards])];
	const uses = (...kinds: string[]) => used.some(({ kind }) => kinds.includes(kind));
	const lit = used.filter(({ kind }) => lights.includes(kind));
	const alpha = (reader: GraphReader, { tsl }: ShaderContext) =>
		reader.input(output, "a") ?? reader.input(output, "rgba")?.a ?? tsl.float(1);
	const color = (reader: GraphReader, { tsl }: ShaderContext) =>
		tsl.vec3(reader.input(output, "rgba")?.rgb ?? reader.input(output, "rgb") ?? tsl.vec3(0, 0, 0));
	const customShader: CustomShader = {
		values,
		textures,
		appliesFog: uses("FogBlock"),
		usesEnvironment: uses("ReflectionBlock", "RefractionBlock"),
		usesTransmission: uses("RefractionBlock"),
		color(context) {
			const reader = new GraphReader(parts, context);
			for (const discard of discards) {
				reader.run(discard);
			}
			return context.tsl.vec4(lit.length > 0 ? context.tsl.vec3(1, 1, 1) : color(reader, context), alpha(reader, context));
		},
		...(lit.length > 0 && lightUp(parts, lit, color)),
		...(discards.length > 0 && { discards: true }),
		...(vertexOutput?.inputs["position"] && {
			movesShadows: true,
			position: (context: ShaderContext) => new GraphReader(parts, context).input(vertexOutput, "position")!,
		}),
	};
	return customShader;
}

/** Diffuse lighting is computed for white, and then multiplied by each colour. So blocks with the same normal share one computation. */
const layerOf = (part: Part): unknown => (part.kind === "LightBlock" ? String(part.inputs["normal"]) : part);

function lightUp(
	parts: readonly Part[],
	lit: readonly Part[],
	color: (reader: GraphReader, context: ShaderContext) => Value,
): Pick<CustomShader, "isPhysical" | "layers" | "output"> {
	const layers = new Map(lit.map((part) => [layerOf(part), part]));
	return {
		isPhysical: lit.some(({ kind }) => kind === "PBRLightBlock"),
		layers(context) {
			const { float, vec3 } = context.tsl;
			const reader = new GraphReader(parts, context);
			return [...layers.values()].map((part) => {
				const isDiffuse = part.kind === "LightBlock";
				const read = (name: string, missing: Value) => ((isDiffuse ? undefined : reader.input(part, name)) ?? missing).toVar();
				return {
					color: read("color", vec3(1, 1, 1)),
					normal: (reader.input(part, "normal") ?? context.normal).normalize().toVar(),
					metallic: read("metallic", float(0)),
					roughness: read("roughness", float(1)),
					gloss: float(isDiffuse ? 0 : 1),
				};
			});
		},
		output(_light, context, lights) {
			const keys = [...layers.keys()];
			return color(new GraphReader(parts, context, (part) => lights[keys.indexOf(layerOf(part))]!), context);
		},
	};
}

/** Inputs that take numbers, though a colour could be connected. */
const numberInputs: Record<string, readonly string[]> = {
	FragmentOutputBlock: ["a"],
	VertexOutputBlock: ["position"],
	LightBlock: ["normal"],
	PBRLightBlock: ["normal", "metallic", "roughness"],
	TextureBlock: ["uv"],
	ImageSourceBlock: ["uv"],
	ReflectionBlock: ["direction", "roughness"],
	RefractionBlock: ["direction", "roughness"],
};

/** What a texture holds, by where its wires end. One that leads to a colour, too, such as a mask that mixes two, holds colours. */
function findContent(parts: readonly Part[], texture: number): ShaderTextureType {
	const found = new Set<ShaderTextureType>();
	const visited = new Set<number>();
	const visit = (index: number) => {
		for (const [next, { kind, inputs }] of visited.has(index) ? [] : parts.entries()) {
			for (const [name] of Object.entries(inputs).filter(([, [from]]) => from === index)) {
				if (kind === "NormalMapBlock") {
					found.add("normalMap");
				} else if (numberInputs[kind]?.includes(name)) {
					found.add("numbers");
				} else if (kind === "FragmentOutputBlock") {
					found.add("color");
				} else {
					visit(next);
				}
			}
		}
		visited.add(index);
	};
	visit(texture);
	return (["color", "normalMap"] as const).find((content) => found.has(content)) ?? "numbers";
}

function resize(value: Value, size: PlugType, { tsl: { float, vec2, vec3, vec4 } }: ShaderContext): Value {
	const make = { number: float, vector2: vec2, vector3: vec3, vector4: vec4, any: null, matrix: null }[size];
	return make ? make(value) : value;
}

/** Evaluates a graph, each block once. */
class GraphReader {
	private readonly _known = new Map<number, Record<string, Value>>();

	constructor(
		private readonly _parts: readonly Part[],
		private readonly _context: ShaderContext,
		/** The reflected light of a light block's layer. White before any light is evaluated. */
		private readonly _lightOf: (part: Part) => Value = () => _context.tsl.vec3(1, 1, 1),
	) {}

	/** For what a block does, not what it gives. */
	run(part: Part): void {
		this._outputs(this._parts.indexOf(part));
	}

	/** Converted to the size that the block expects. */
	input({ kind, inputs }: Part, name: string): Value | undefined {
		const from = inputs[name];
		const value = from && this._outputs(from[0])[from[1]];
		const size = (blockKinds[kind] ?? ownKinds[kind]!).types[name]![0]!; // every input has a type
		return value && resize(value, size, this._context);
	}

	private _outputs(index: number): Record<string, Value> {
		let outputs = this._known.get(index);
		if (!outputs) {
			outputs = this._make(index);
			this._known.set(index, outputs);
		}
		return outputs;
	}

	private _make(index: number): Record<string, Value> {
		const part = this._parts[index]!;
		const { _context: context } = this;
		const { kind, source, option } = part;
		if (kind === "InputBlock") {
			return { output: source === null ? context.value(String(index)) : (sources[source] ?? sources["uv"]!).read(context) };
		}
		if (kind === "TextureBlock" || kind === "ImageSourceBlock") {
			const at = this.input(part, "uv");
			const color = context.sampleTexture(String(index), at).toVar();
			return { rgba: color, rgb: color.rgb, r: color.r, g: color.g, b: color.b, a: color.a };
		}
		if (lights.includes(kind)) {
			const light = this._lightOf(part);
			const color = kind === "LightBlock" && this.input(part, "color");
			return { output: color ? light.mul(color) : light };
		}
		const known = blockKinds[kind]!; // blocks of other kinds can't be made
		const inputs = Object.fromEntries(known.inputs.map((name) => [name, this.input(part, name)]));
		return known.make({ context, inputs, option });
	}
}
