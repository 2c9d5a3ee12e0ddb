import type { Value } from "../../draw/shaderWords.ts";
import type { Brush, Painting, PaintTextureKind, PaintValueKind } from "../../draw/surface/painting.ts";
import { refuseCycles } from "../../graphs/graphBlock.ts";
import { blockKinds, sources } from "./blockKinds.ts";
import { type NodeMaterialBlock, NodeMaterialBlockConnectionPointTypes as types } from "./nodeMaterialBlock.ts";

const valueKinds: Record<number, PaintValueKind> = {
	[types.Float]: "number",
	[types.Int]: "number",
	[types.Vector2]: "vector2",
	[types.Vector3]: "vector3",
	[types.Vector4]: "vector4",
	[types.Color3]: "color",
	[types.Color4]: "color4",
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
	const light = parts.find(({ kind }) => lights.includes(kind));
	if (!output) {
		throw new Error("it has no block that gives the colour of a pixel");
	}
	const color = (reader: GraphReader, { words }: Brush) => {
		const whole = words.vec4(reader.input(output, "rgba") ?? words.vec4(reader.input(output, "rgb") ?? words.vec3(0, 0, 0), 1)).toVar();
		return words.vec4(whole.rgb, reader.input(output, "a") ?? whole.a);
	};
	const painting: Painting = {
		values,
		textures,
		paint(brush) {
			const reader = new GraphReader(parts, brush, brush.words.vec3(1, 1, 1));
			return light ? brush.words.vec4(brush.words.vec3(reader.input(light, "color") ?? 1), color(reader, brush).a) : color(reader, brush);
		},
		...(light && {
			finish: (shone: Value, brush: Brush) => color(new GraphReader(parts, brush, shone), brush).rgb,
		}),
		...(light?.inputs["normal"] && {
			bend: (brush: Brush) => brush.words.vec3(new GraphReader(parts, brush).input(light, "normal")!).normalize(),
		}),
		...(light?.kind === "PBRLightBlock" && {
			substance(brush: Brush) {
				const reader = new GraphReader(parts, brush);
				const read = (name: string, missing: number) => brush.words.float(reader.input(light, name) ?? missing);
				return { metallic: read("metallic", 0), roughness: read("roughness", 1) };
			},
		}),
		...(corner?.inputs["position"] && {
			move: (brush: Brush) => brush.words.vec3(new GraphReader(parts, brush).input(corner, "position")!),
		}),
	};
	return painting;
}

const feeds = (parts: readonly Part[], index: number, kind: string) =>
	parts.some((part) => part.kind === kind && Object.values(part.inputs).some(([from]) => from === index));

/** Works out the values of a graph, each block once. */
class GraphReader {
	private readonly known = new Map<number, Record<string, Value>>();

	constructor(
		private readonly parts: readonly Part[],
		private readonly brush: Brush,
		/** What comes back from the surface; black where no light is asked for. */
		private readonly light: Value = brush.words.vec3(0, 0, 0),
	) {}

	input({ inputs }: Part, name: string): Value | undefined {
		const from = inputs[name];
		return from && this.outputs(from[0])[from[1]];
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
			const read = source === null ? null : (sources[source] ?? sources["uv"]!);
			return { output: read ? read(brush) : brush.value(String(index)) };
		}
		if (kind === "TextureBlock" || kind === "ImageSourceBlock") {
			const at = this.input(part, "uv");
			const color = brush.picture(String(index), at && brush.words.vec2(at)).toVar();
			return { rgba: color, rgb: color.rgb, r: color.r, g: color.g, b: color.b, a: color.a };
		}
		if (lights.includes(kind)) {
			return { output: this.light };
		}
		const known = blockKinds[kind]!; // blocks of other kinds can't be made
		const inputs = Object.fromEntries(known.inputs.map((name) => [name, this.input(part, name)]));
		return known.make({ brush, inputs, option });
	}
}
