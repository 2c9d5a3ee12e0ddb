import type { GrowingArray } from "../growingArray.ts";
import { TextReader } from "../textReader.ts";
import { KnownVertices, nothing, ObjNumbers, type ObjPart, PartBuilder, type Shape } from "./objParts.ts";
import { triangulatePolygon } from "./polygon.ts";

export interface ObjModel {
	parts: ObjPart[];
	libraries: string[];
	/** That of its names, if it isn't UTF-8. */
	encoding?: string;
	/** Where all parts stand. */
	place: number[];
}

/** Beyond it, 32 bits are too few for a hundredth of a unit. */
const maxCoordinate = 100_000;

const isUnknown = (name: string | null) => name?.includes("\ufffd");

/** `otherEncoding`: for the names of a model in which some can't be UTF-8. */
export function readObj(bytes: Uint8Array, otherEncoding?: string): ObjModel {
	const model = readAs(bytes);
	const { parts, libraries } = model;
	const isForeign = otherEncoding && [...libraries, ...parts.flatMap(({ name, material }) => [name, material])].some(isUnknown);
	return isForeign ? { ...readAs(bytes, otherEncoding), encoding: otherEncoding } : model;
}

function readAs(bytes: Uint8Array, encoding?: string): ObjModel {
	const reader = new TextReader(bytes, encoding);
	const reading = new ObjReading(reader);
	do {
		if (reader.hasMore()) {
			reading.readLine();
		}
	} while (reader.nextLine());
	return reading.finish();
}

/** What the lines so far have given, and what they have set for those to come. */
class ObjReading {
	private readonly _source = new ObjNumbers();
	private readonly _known = new KnownVertices();
	private readonly _libraries: string[] = [];
	private readonly _parts = new Map<string, PartBuilder>();
	private _object = "object";
	private _material: string | null = null;
	private _isSmooth = false;
	/** What the present object and material have so far, by shape. */
	private _present: Partial<Record<Shape, PartBuilder>> = {};
	private readonly _entries = new Int32Array(3);
	/** Those of the present line, and where they stand. */
	private readonly _vertices: number[] = [];
	private readonly _positions: number[] = [];
	/** Site plans may have the coordinates of a survey, thousands of kilometres long. In 32 bits, corners would jump by half a metre. */
	private readonly _place = new Float64Array(3);
	private readonly _read = new Float64Array(3);

	constructor(private readonly _reader: TextReader) {}

	readLine(): void {
		const { _reader: reader, _source: source } = this;
		switch (reader.readWord()) {
			case "v":
				this._readPosition();
				readColor(reader, source);
				break;
			case "vt":
				this._readNumbers(source.uvs, 2);
				break;
			case "vn":
				this._readNumbers(source.normals, 3);
				break;
			case "f":
				this._readFace();
				break;
			case "l":
				this._readLines();
				break;
			case "p":
				this._readPoints();
				break;
			case "o":
			case "g":
				this._object = reader.readRest() || "object";
				this._present = {};
				break;
			case "usemtl":
				this._material = reader.readRest() || null;
				this._present = {};
				break;
			case "mtllib":
				this._libraries.push(reader.readRest());
				break;
			case "s":
				this._isSmooth = reader.hasMore() && !["off", "0"].includes(reader.readWord());
				break;
		}
	}

	finish(): ObjModel {
		if (![...this._parts.values()].some((part) => part.hasContent)) {
			addCloud(this._partFor("points"), this._known, this._source);
		}
		const parts = [...this._parts.values()].filter((part) => part.hasContent);
		return { parts: parts.map((part) => part.finish(this._source)), libraries: this._libraries, place: [...this._place] };
	}

	private _readPosition(): void {
		const { _read: read, _place: place, _source: source } = this;
		const list = source.positions;
		for (let axis = 0; axis < 3; axis++) {
			read[axis] = axis > 0 && !this._reader.hasMore() ? 0 : this._reader.readNumber();
		}
		if (list.length === 0 && read.some((value) => Math.abs(value) > maxCoordinate)) {
			place.set(read);
		}
		list.reserve(3);
		for (let axis = 0; axis < 3; axis++) {
			list.data[list.length++] = read[axis]! - place[axis]!;
		}
	}

	private _readNumbers(list: GrowingArray<Float32Array>, count: number): void {
		list.reserve(count);
		for (let value = 0; value < count; value++) {
			// The last ones may be missing: a texture needs no second coordinate.
			list.data[list.length++] = value > 0 && !this._reader.hasMore() ? 0 : this._reader.readNumber();
		}
	}

	private _readFace(): void {
		const part = this._partFor("faces");
		part.isSmooth ||= this._isSmooth;
		this._readVertices(part);
		for (const index of triangulatePolygon(this._positions, this._vertices.length)) {
			part.addIndex(this._vertices[index]!);
		}
	}

	private _readLines(): void {
		const part = this._partFor("lines");
		this._readVertices(part);
		for (let index = 1; index < this._vertices.length; index++) {
			part.addIndex(this._vertices[index - 1]!);
			part.addIndex(this._vertices[index]!);
		}
	}

	private _readPoints(): void {
		const part = this._partFor("points");
		this._readVertices(part);
		for (const vertex of this._vertices) {
			part.addIndex(vertex);
		}
	}

	private _partFor(shape: Shape): PartBuilder {
		const present = this._present[shape];
		if (present) {
			return present;
		}
		const key = JSON.stringify([this._object, this._material, shape]);
		const part = this._parts.get(key) ?? new PartBuilder(this._parts.size, this._object, this._material, shape);
		this._parts.set(key, part);
		this._present[shape] = part;
		return part;
	}

	private _readVertices(part: PartBuilder): void {
		const { _reader: reader, _source: source, _entries: entries, _vertices: vertices, _positions: positions } = this;
		vertices.length = positions.length = 0;
		while (reader.hasMore()) {
			reader.readEntries(entries);
			const position = source.find("positions", entries[0]!, reader.line);
			const uv = entries[1] === 0 ? nothing : source.find("uvs", entries[1]!, reader.line);
			const normal = entries[2] === 0 ? nothing : source.find("normals", entries[2]!, reader.line);
			vertices.push(part.addVertex(this._known, position, uv, normal));
			const { data } = source.positions;
			positions.push(data[position * 3]!, data[position * 3 + 1]!, data[position * 3 + 2]!);
		}
	}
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

/** Programs write sRGB colours; vertices have linear ones. */
const toLinear = (value: number) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4);
