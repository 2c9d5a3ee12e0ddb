import { computeNormals } from "korvale/normals";
import { type GrowingArray, growingFloats, growingInts } from "../growingArray.ts";
import { mirrorZ } from "../mirrorZ.ts";
import { TextReader } from "../textReader.ts";
import { cutPolygon } from "./polygon.ts";

type Shape = "faces" | "lines" | "points";

/** What one object shows with one material, ready for the engine. */
export interface ObjPart {
	name: string;
	material: string | null;
	shape: Shape;
	isFlat: boolean;
	positions: Float32Array;
	uvs: Float32Array | null;
	normals: Float32Array | null;
	colors: Float32Array | null;
	indices: Uint32Array;
}

export interface ObjModel {
	parts: ObjPart[];
	libraries: string[];
}

/** The file's own lists of numbers, which corners refer to. */
class ObjNumbers {
	readonly positions = growingFloats();
	readonly uvs = growingFloats();
	readonly normals = growingFloats();
	/** Three for each position, once one of them has a colour. */
	readonly colors = growingFloats();

	/** Entries count from 1, or back from the last with negative numbers. Answers the place in the list, from 0. */
	find(kind: "positions" | "uvs" | "normals", entry: number, line: number): number {
		const count = this[kind].length / (kind === "uvs" ? 2 : 3);
		const index = entry < 0 ? count + entry : entry - 1;
		if (index < 0 || index >= count) {
			throw new Error(`line ${line} refers to entry ${entry} of its ${kind}, of which there are ${count}`);
		}
		return index;
	}
}

const nothing = -1;
/** Numbers of an entry in the list of known vertices: the next one at the same position, part, uv, normal, vertex. */
const knownSize = 5;

/** Corners of one part that agree in all their numbers become one vertex. */
class KnownVertices {
	/** For each position, its latest entry. */
	private readonly _first = growingInts();
	private readonly _entries = growingInts();

	/** The vertex that is known for these numbers; `vertex` itself when there is none. */
	find(part: number, position: number, uv: number, normal: number, vertex: number): number {
		while (this._first.length <= position) {
			this._first.push(nothing);
		}
		const entries = this._entries;
		for (let at = this._first.data[position]!; at !== nothing; at = entries.data[at]!) {
			if (entries.data[at + 1] === part && entries.data[at + 2] === uv && entries.data[at + 3] === normal) {
				return entries.data[at + 4]!;
			}
		}
		entries.reserve(knownSize);
		const at = entries.length;
		entries.data[at] = this._first.data[position]!;
		entries.data[at + 1] = part;
		entries.data[at + 2] = uv;
		entries.data[at + 3] = normal;
		entries.data[at + 4] = vertex;
		entries.length += knownSize;
		this._first.data[position] = at;
		return vertex;
	}
}

class PartBuilder {
	isSmooth = false;
	/** Position, uv and normal of each vertex. */
	private readonly _vertices = growingInts();
	private readonly _indices = growingInts();
	private _hasUvs = false;
	private _hasAllNormals = true;

	constructor(
		readonly number: number,
		readonly name: string,
		readonly material: string | null,
		readonly shape: Shape,
	) {}

	addVertex(known: KnownVertices, position: number, uv: number, normal: number): number {
		const count = this._vertices.length / 3;
		const vertex = known.find(this.number, position, uv, normal, count);
		if (vertex === count) {
			this._vertices.push(position);
			this._vertices.push(uv);
			this._vertices.push(normal);
			this._hasUvs ||= uv !== nothing;
			this._hasAllNormals &&= normal !== nothing;
		}
		return vertex;
	}

	get hasContent(): boolean {
		return this._indices.length > 0;
	}

	addIndex(vertex: number): void {
		this._indices.push(vertex);
	}

	private _gather(source: GrowingArray<Float32Array>, place: 0 | 1 | 2, size: number): Float32Array {
		const count = this._vertices.length / 3;
		const [vertices, from, values] = [this._vertices.data, source.data, new Float32Array(count * size)];
		for (let vertex = 0; vertex < count; vertex++) {
			const at = vertices[vertex * 3 + place]! * size;
			for (let value = 0; at >= 0 && value < size; value++) {
				values[vertex * size + value] = from[at + value]!;
			}
		}
		return values;
	}

	/** Positions that came without a colour are white. */
	private _gatherColors(source: ObjNumbers): Float32Array {
		const values = this._gather(source.colors, 0, 3);
		const colors = new Float32Array((values.length / 3) * 4).fill(1);
		for (let vertex = 0; vertex < values.length / 3; vertex++) {
			colors.set(values.subarray(vertex * 3, vertex * 3 + 3), vertex * 4);
		}
		return colors;
	}

	finish(source: ObjNumbers): ObjPart {
		const { name, material, shape } = this;
		const positions = mirrorZ(this._gather(source.positions, 0, 3));
		const indices = Uint32Array.from(this._indices.data.subarray(0, this._indices.length));
		let normals: Float32Array | null = null;
		if (this._hasAllNormals) {
			normals = mirrorZ(this._gather(source.normals, 2, 3));
		} else if (shape === "faces") {
			normals = new Float32Array(positions.length);
			computeNormals(positions, indices, normals);
		}
		return {
			name,
			material,
			shape,
			isFlat: !this._hasAllNormals && !this.isSmooth,
			positions,
			uvs: this._hasUvs ? this._gather(source.uvs, 1, 2) : null,
			normals,
			colors: source.colors.length > 0 ? this._gatherColors(source) : null,
			indices,
		};
	}
}

export function readObj(bytes: Uint8Array): ObjModel {
	const reader = new TextReader(bytes);
	const source = new ObjNumbers();
	const known = new KnownVertices();
	const libraries: string[] = [];
	const parts = new Map<string, PartBuilder>();
	let [object, material, isSmooth] = ["object", null as string | null, false];
	/** What the present object and material have so far, by shape. */
	let present: Partial<Record<Shape, PartBuilder>> = {};

	const partFor = (shape: Shape): PartBuilder => {
		const key = JSON.stringify([object, material, shape]);
		const part = present[shape] ?? parts.get(key) ?? new PartBuilder(parts.size, object, material, shape);
		parts.set(key, part);
		present[shape] = part;
		return part;
	};

	const readNumbers = (list: GrowingArray<Float32Array>, count: number) => {
		list.reserve(count);
		for (let value = 0; value < count; value++) {
			// The last ones may be missing: a texture needs no second coordinate.
			list.data[list.length++] = value > 0 && !reader.hasMore() ? 0 : reader.readNumber();
		}
	};

	const entries = new Int32Array(3);
	let vertices: number[] = [];
	const corners: number[] = [];
	const readCorners = (part: PartBuilder) => {
		vertices = [];
		corners.length = 0;
		while (reader.hasMore()) {
			reader.readEntries(entries);
			const position = source.find("positions", entries[0]!, reader.line);
			const uv = entries[1] === 0 ? nothing : source.find("uvs", entries[1]!, reader.line);
			const normal = entries[2] === 0 ? nothing : source.find("normals", entries[2]!, reader.line);
			vertices.push(part.addVertex(known, position, uv, normal));
			const { data } = source.positions;
			corners.push(data[position * 3]!, data[position * 3 + 1]!, data[position * 3 + 2]!);
		}
	};

	do {
		if (!reader.hasMore()) {
			continue;
		}
		switch (reader.readWord()) {
			case "v":
				readNumbers(source.positions, 3);
				readColor(reader, source);
				break;
			case "vt":
				readNumbers(source.uvs, 2);
				break;
			case "vn":
				readNumbers(source.normals, 3);
				break;
			case "f": {
				const part = partFor("faces");
				part.isSmooth ||= isSmooth;
				readCorners(part);
				for (const corner of cutPolygon(corners, vertices.length)) {
					part.addIndex(vertices[corner]!);
				}
				break;
			}
			case "l": {
				const part = partFor("lines");
				readCorners(part);
				for (let corner = 1; corner < vertices.length; corner++) {
					part.addIndex(vertices[corner - 1]!);
					part.addIndex(vertices[corner]!);
				}
				break;
			}
			case "p": {
				const part = partFor("points");
				readCorners(part);
				for (const vertex of vertices) {
					part.addIndex(vertex);
				}
				break;
			}
			case "o":
			case "g":
				object = reader.readRest() || "object";
				present = {};
				break;
			case "usemtl":
				material = reader.readRest() || null;
				present = {};
				break;
			case "mtllib":
				libraries.push(reader.readRest());
				break;
			case "s":
				isSmooth = reader.hasMore() && !["off", "0"].includes(reader.readWord());
				break;
		}
	} while (reader.nextLine());
	if (![...parts.values()].some((part) => part.hasContent)) {
		addCloud(partFor("points"), known, source);
	}
	return { parts: [...parts.values()].filter((part) => part.hasContent).map((part) => part.finish(source)), libraries };
}

/** Scanners write positions and nothing that refers to them: all of them are points. */
function addCloud(part: PartBuilder, known: KnownVertices, { positions, normals }: ObjNumbers): void {
	const hasNormals = normals.length === positions.length;
	for (let position = 0; position < positions.length / 3; position++) {
		part.addIndex(part.addVertex(known, position, nothing, hasNormals ? position : nothing));
	}
}

/** Behind the three numbers of a position, three of a colour may stand; a single one is a weight, which nothing here uses. */
function readColor(reader: TextReader, { colors, positions }: ObjNumbers): void {
	if (colors.length === 0 && !reader.hasMore()) {
		return;
	}
	const values: number[] = [];
	while (values.length < 3 && reader.hasMore()) {
		values.push(reader.readNumber());
	}
	if (values.length < 3 && colors.length === 0) {
		return;
	}
	colors.reserve(positions.length - colors.length);
	colors.data.fill(1, colors.length, positions.length);
	colors.length = positions.length;
	if (values.length === 3) {
		colors.data.set(values.map(toLinear), positions.length - 3);
	}
}

/** Programs write the colours that a screen shows; vertices have amounts of light. */
const toLinear = (value: number) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4);
