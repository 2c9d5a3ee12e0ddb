export interface ObjPart {
	name: string;
	material: string | null;
	isSmooth: boolean;
	data: {
		positions: Float32Array;
		uvs: Float32Array | null;
		normals: Float32Array | null;
		colors: Float32Array | null;
		indices: Uint32Array;
	};
}

/** What was collected for one object and material. Corners that agree in all numbers become one vertex. */
class PartBuilder {
	isSmooth = false;
	private readonly _vertices = new Map<string, number>();
	private readonly _positions: number[] = [];
	private readonly _uvs: number[] = [];
	private readonly _normals: number[] = [];
	private readonly _colors: number[] = [];
	private readonly _indices: number[] = [];
	private _hasUvs = false;
	private _hasColors = false;
	private _hasAllNormals = true;

	constructor(
		readonly name: string,
		readonly material: string | null,
	) {}

	/** A polygon, as a fan of triangles. */
	addFace(corners: string[], source: ObjNumbers, line: number): void {
		const vertices = corners.map((corner) => this._addVertex(corner, source, line));
		for (let corner = 2; corner < vertices.length; corner++) {
			this._indices.push(vertices[0]!, vertices[corner - 1]!, vertices[corner]!);
		}
	}

	private _addVertex(corner: string, source: ObjNumbers, line: number): number {
		const known = this._vertices.get(corner);
		// Negative numbers count back from the line they stand in, so the same text may mean another vertex.
		if (known !== undefined && !corner.includes("-")) {
			return known;
		}
		const [position = "", uv = "", normal = ""] = corner.split("/");
		const at = source.find("positions", position, 3, line);
		this._positions.push(source.positions[at]!, source.positions[at + 1]!, source.positions[at + 2]!);
		this._hasColors ||= source.colors.length > 0;
		this._colors.push(source.colors[at] ?? 1, source.colors[at + 1] ?? 1, source.colors[at + 2] ?? 1, 1);
		const uvAt = uv ? source.find("uvs", uv, 2, line) : -1;
		this._hasUvs ||= uvAt >= 0;
		this._uvs.push(source.uvs[uvAt] ?? 0, source.uvs[uvAt + 1] ?? 0);
		const normalAt = normal ? source.find("normals", normal, 3, line) : -1;
		this._hasAllNormals &&= normalAt >= 0;
		this._normals.push(source.normals[normalAt] ?? 0, source.normals[normalAt + 1] ?? 0, source.normals[normalAt + 2] ?? 0);
		const index = this._positions.length / 3 - 1;
		this._vertices.set(corner, index);
		return index;
	}

	finish(): ObjPart | null {
		if (this._indices.length === 0) {
			return null;
		}
		return {
			name: this.name,
			material: this.material,
			isSmooth: this.isSmooth,
			data: {
				positions: Float32Array.from(this._positions),
				uvs: this._hasUvs ? Float32Array.from(this._uvs) : null,
				normals: this._hasAllNormals ? Float32Array.from(this._normals) : null,
				colors: this._hasColors ? Float32Array.from(this._colors) : null,
				indices: Uint32Array.from(this._indices),
			},
		};
	}
}

class ObjNumbers {
	positions: number[] = [];
	uvs: number[] = [];
	normals: number[] = [];
	colors: number[] = [];

	/** Where the numbers begin. Entries count from 1, or back from the last with negative numbers. */
	find(kind: "positions" | "uvs" | "normals", text: string, size: number, line: number): number {
		const count = this[kind].length / size;
		const entry = Number(text);
		const index = entry < 0 ? count + entry : entry - 1;
		if (!Number.isInteger(index) || index < 0 || index >= count) {
			throw new Error(`line ${line} refers to entry ${text} of its ${kind}, of which there are ${count}`);
		}
		return index * size;
	}
}

export function readObj(text: string): { parts: ObjPart[]; libraries: string[] } {
	const source = new ObjNumbers();
	const libraries: string[] = [];
	const parts = new Map<string, PartBuilder>();
	let object = "object";
	let material: string | null = null;
	let isSmooth = false;
	let part: PartBuilder | null = null;

	const addNumbers = (list: number[], words: string[], count: number, line: number) => {
		for (let word = 1; word <= count; word++) {
			const value = Number(words[word] ?? 0);
			if (Number.isNaN(value)) {
				throw new Error(`line ${line} has "${words[word]}" where a number belongs`);
			}
			list.push(value);
		}
	};

	// A backslash at its end continues a line.
	for (const [index, raw] of text
		.replace(/\\\r?\n/g, " ")
		.split("\n")
		.entries()) {
		const line = raw.trim();
		// Names are read from the whole line, since they may have a "#" in them.
		const words = (line.includes("#") ? line.replace(/\s*#.*/, "") : line).split(/\s+/);
		switch (words[0]) {
			case "v":
				addNumbers(source.positions, words, 3, index + 1);
				if (words.length >= 7) {
					source.colors.length = source.positions.length - 3;
					addNumbers(source.colors, words.slice(3), 3, index + 1);
				}
				break;
			case "vt":
				addNumbers(source.uvs, words, 2, index + 1);
				break;
			case "vn":
				addNumbers(source.normals, words, 3, index + 1);
				break;
			case "o":
			case "g":
				object = line.slice(2).trim() || "object";
				part = null;
				break;
			case "usemtl":
				material = line.slice(7).trim() || null;
				part = null;
				break;
			case "mtllib":
				libraries.push(line.slice(7).trim());
				break;
			case "s":
				isSmooth = words[1] !== "off" && words[1] !== "0";
				break;
			case "f": {
				if (!part) {
					const key = JSON.stringify([object, material]);
					part = parts.get(key) ?? new PartBuilder(object, material);
					parts.set(key, part);
				}
				part.isSmooth ||= isSmooth;
				part.addFace(words.slice(1), source, index + 1);
				break;
			}
		}
	}
	return { parts: [...parts.values()].flatMap((builder) => builder.finish() ?? []), libraries };
}
