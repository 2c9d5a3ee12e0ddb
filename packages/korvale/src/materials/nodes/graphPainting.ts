import type { Value } from "../../draw/shaderWords.ts";
import type { Brush, Painting, PaintTextureKind, PaintValueKind } from "../../draw/surface/painting.ts";
import { refuseCycles } from "../../graphs/graphBlock.ts";
import { blockKinds, ownKinds, type PlugType, sources } from "./blockKinds.ts";
import { type NodeMaterialBlock, NodeMaterialBlockConnectionPointTypes as types } from "./nodeMaterialBlock.ts";

const valueKinds: Record<number, PaintValueKind> = {
	[types.Float]: "number",
	[types.Int]: "number",
	[types.Vector2]: "vector2",
	[types.Vector3]: "vector3",
	[types.Vector4]: "vector4",
	[types.Color3]: "color",
	[types.Color4]: "color4",
	[types.Matrix]: "matrix",
};

/** Equal graphs have one painting, so that their materials share a compiled shader. */
const paintings = new Map<string, Painting>();

const lights = ["LightBlock", "PBRLightBlock"];

/** A copy of what decides about the shader: the blocks themselves may change, and belong to one material. */
interface Part {
	kind: string;
	type: number;
	source: string | null;
	option: string;
	inputs: Record<string, [block: number, output: string]>;
}

/** The painting of a graph; fails where none is possible. */
export function paintGraph(blocks: readonly NodeMaterialBlock[]): Painting {
	const parts = blocks.map((block): Part => {
		const inputs: Part["inputs"] = {};
		for (const [input, { block: from, output }] of block.connections) {
			inputs[input] = [blocks.indexOf(from), output];
		}
		return { kind: block.getClassName(), type: block.type, source: block.source, option: block.option, inputs };
	});
	refuseCycles(blocks);
	const key = JSON.stringify(parts);
	let painting = paintings.get(key);
	if (!painting) {
		painting = makePainting(parts);
		paintings.set(key, painting);
	}
	return painting;
}

/** The blocks that have a part in what comes out at these ones. */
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

function makePainting(parts: readonly Part[]): Painting {
	const values: Record<string, PaintValueKind> = {};
	const textures: Record<string, PaintTextureKind> = {};
	for (const [index, { kind, type, source }] of parts.entries()) {
		if (kind === "TextureBlock" || kind === "ImageSourceBlock") {
			textures[index] = feeds(parts, index, "NormalMapBlock") ? "bumps" : "color";
		} else if (kind === "InputBlock" && source === "time") {
			values["time"] = "number";
		} else if (kind === "InputBlock" && source === null) {
			values[index] = valueKinds[type] ?? "number";
		}
	}
	const output = parts.find(({ kind }) => kind === "FragmentOutputBlock");
	const corner = parts.find(({ kind }) => kind === "VertexOutputBlock");
	if (!output) {
		throw new Error("it has no block that gives the colour of a pixel");
	}
	// Blocks that lie about unconnected change nothing.
	const used = [...findUsed(parts, [output])];
	const uses = (...kinds: string[]) => used.some(({ kind }) => kinds.includes(kind));
	const lit = used.filter(({ kind }) => lights.includes(kind));
	const [light] = lit;
	// The lamps shine on a surface once. What comes back from a matt white one tells what would come from any matt colour.
	const isShared = lit.length > 1 && lit.every(({ kind }) => kind === "LightBlock");
	const color = (reader: GraphReader, { words }: Brush) => {
		const whole = (reader.input(output, "rgba") ?? words.vec4(reader.input(output, "rgb") ?? words.vec3(0, 0, 0), 1)).toVar();
		return words.vec4(whole.rgb, reader.input(output, "a") ?? whole.a);
	};
	const painting: Painting = {
		values,
		textures,
		bringsFog: uses("FogBlock"),
		seesSurroundings: uses("ReflectionBlock", "RefractionBlock"),
		seesBehind: uses("RefractionBlock"),
		paint(brush) {
			const white = brush.words.vec3(1, 1, 1);
			const reader = new GraphReader(parts, brush, white);
			const ground = (light && !isShared && reader.input(light, "color")) || white;
			return light ? brush.words.vec4(ground, color(reader, brush).a) : color(reader, brush);
		},
		...(light && {
			finish: (shone: Value, brush: Brush) => color(new GraphReader(parts, brush, shone, isShared), brush).rgb,
		}),
		...(light?.inputs["normal"] && {
			bend: (brush: Brush) => new GraphReader(parts, brush).input(light, "normal")!.normalize(),
		}),
		...(light?.kind === "PBRLightBlock" && {
			substance(brush: Brush) {
				const reader = new GraphReader(parts, brush);
				const read = (name: string, missing: number) => reader.input(light, name) ?? brush.words.float(missing);
				return { metallic: read("metallic", 0), roughness: read("roughness", 1) };
			},
		}),
		...(corner?.inputs["position"] && {
			move: (brush: Brush) => new GraphReader(parts, brush).input(corner, "position")!,
		}),
	};
	return painting;
}

const feeds = (parts: readonly Part[], index: number, kind: string) =>
	parts.some((part) => part.kind === kind && Object.values(part.inputs).some(([from]) => from === index));

function resize(value: Value, size: PlugType, { words: { float, vec2, vec3, vec4 } }: Brush): Value {
	const make = { number: float, vector2: vec2, vector3: vec3, vector4: vec4, any: null, matrix: null }[size];
	return make ? make(value) : value;
}

/** Works out the values of a graph, each block once. */
class GraphReader {
	private readonly known = new Map<number, Record<string, Value>>();

	constructor(
		private readonly parts: readonly Part[],
		private readonly brush: Brush,
		/** What comes back from the surface; black where no light is asked for. */
		private readonly light: Value = brush.words.vec3(0, 0, 0),
		/** It comes from a white surface, and each block of lights still has to give it its colour. */
		private readonly isWhite = false,
	) {}

	/** With the size that the block wants. */
	input({ kind, inputs }: Part, name: string): Value | undefined {
		const from = inputs[name];
		const value = from && this.outputs(from[0])[from[1]];
		const size = (blockKinds[kind] ?? ownKinds[kind]!).types[name]![0]!; // every input has a type
		return value && resize(value, size, this.brush);
	}

	private outputs(index: number): Record<string, Value> {
		let outputs = this.known.get(index);
		if (!outputs) {
			outputs = this.make(index);
			this.known.set(index, outputs);
		}
		return outputs;
	}

	private make(index: number): Record<string, Value> {
		const part = this.parts[index]!;
		const { brush } = this;
		const { kind, source, option } = part;
		if (kind === "InputBlock") {
			return { output: source === null ? brush.value(String(index)) : (sources[source] ?? sources["uv"]!).read(brush) };
		}
		if (kind === "TextureBlock" || kind === "ImageSourceBlock") {
			const at = this.input(part, "uv");
			const color = brush.picture(String(index), at).toVar();
			return { rgba: color, rgb: color.rgb, r: color.r, g: color.g, b: color.b, a: color.a };
		}
		if (lights.includes(kind)) {
			const color = this.isWhite && this.input(part, "color");
			return { output: color ? this.light.mul(color) : this.light };
		}
		const known = blockKinds[kind]!; // blocks of other kinds can't be made
		const inputs = Object.fromEntries(known.inputs.map((name) => [name, this.input(part, name)]));
		return known.make({ brush, inputs, option });
	}
}
