// Values for shaders, in data textures. Whatever is drawn has an entry in a table, with rows of four numbers that the shader
// reads by name. So a change of any value is a write into an array, and objects that differ only in their values are drawn
// together.

import { DataTexture, FloatType, RGBAFormat } from "three/webgpu";
import { noteChange } from "./changes.ts";
import { detailsOf } from "./threeInternals/internals.ts";
import { sendPart } from "./threeInternals/partialUploads.ts";
import { textureInput } from "./threeInternals/textureInput.ts";
import { tsl, type Value } from "./tsl.ts";

/** The names of an entry's rows, and the shader code that reads them. */
export class Rows<Name extends string> {
	readonly names: readonly Name[];
	/** Offset of each row within an entry. */
	private readonly offsets = {} as Record<Name, number>;
	private readonly node: Value;
	/** The entry of what is being drawn. */
	readonly entry: () => Value;
	/** Entries side by side: textures may only be so high. */
	private readonly entriesInLine: number;

	constructor(names: readonly Name[], entry: () => Value, entriesInLine = 8) {
		this.names = names;
		this.entry = entry;
		this.entriesInLine = entriesInLine;
		for (const [index, name] of names.entries()) {
			this.offsets[name] = index * 4;
		}
		this.node = textureInput(makeTexture(new Float32Array(this.numbersInLine), this.numbersInLine / 4));
	}

	get numbersInLine(): number {
		return this.names.length * this.entriesInLine * 4;
	}

	/** Offset of a row within an entry. */
	at(name: Name): number {
		return this.offsets[name];
	}

	row(name: Name, entry = this.entry()): Value {
		const line = entry.div(tsl.int(this.entriesInLine));
		const column = entry.sub(line.mul(tsl.int(this.entriesInLine))).mul(tsl.int(this.names.length));
		return this.node.load(tsl.ivec2(column.add(tsl.int(this.offsets[name] / 4)), line));
	}

	/** Binds this texture for what is drawn from now on. */
	bind(texture: DataTexture): void {
		this.node.value = texture;
	}

	get bound(): DataTexture {
		return this.node.value as DataTexture; // only `bind` puts one there
	}

	/** Rows of the same kind, for a second table of the same entries. */
	again(): Rows<Name> {
		return new Rows(this.names, this.entry, this.entriesInLine);
	}
}

function makeTexture(numbers: Float32Array, width: number): DataTexture {
	const texture = new DataTexture(numbers, width, numbers.length / width / 4, RGBAFormat, FloatType);
	texture.needsUpdate = true;
	return texture;
}

/** Writes four numbers into a table; tells whether they are others than before. */
export function writeNumbers(numbers: Float32Array, at: number, x: number, y: number, z: number, w: number): boolean {
	const areNew =
		numbers[at] !== Math.fround(x) ||
		numbers[at + 1] !== Math.fround(y) ||
		numbers[at + 2] !== Math.fround(z) ||
		numbers[at + 3] !== Math.fround(w);
	if (areNew) {
		numbers[at] = x;
		numbers[at + 1] = y;
		numbers[at + 2] = z;
		numbers[at + 3] = w;
	}
	return areNew;
}

/** The entries of one scene. */
export class ValueTable<Name extends string> {
	private readonly rows: Rows<Name>;
	private numbers: Float32Array;
	private texture: DataTexture | null = null;
	private readonly free: number[] = [];
	private count = 0;
	/** All numbers that have changed since the last upload lie between these offsets. */
	private changedFrom = Number.POSITIVE_INFINITY;
	private changedTo = 0;
	private readonly remembered: Float32Array;

	constructor(rows: Rows<Name>) {
		this.rows = rows;
		this.remembered = new Float32Array(rows.names.length * 4);
		this.numbers = new Float32Array(rows.numbersInLine);
	}

	/** Returns the index of a free entry. */
	take(): number {
		const entry = this.free.pop() ?? this.count++;
		const size = this.rows.names.length * 4;
		if ((entry + 1) * size > this.numbers.length) {
			const larger = new Float32Array(this.numbers.length * 2);
			larger.set(this.numbers);
			this.numbers = larger;
			this.texture?.dispose();
			this.texture = null;
		}
		return entry;
	}

	giveBack(entry: number): void {
		this.free.push(entry);
	}

	write(entry: number, name: Name, x: number, y: number, z: number, w: number): void {
		this.writeAt(entry * this.rows.names.length * 4 + this.rows.at(name), x, y, z, w);
	}

	/** Keeps an entry's numbers for `restore`. */
	remember(entry: number): void {
		const size = this.remembered.length;
		for (let index = 0; index < size; index++) {
			this.remembered[index] = this.numbers[entry * size + index]!;
		}
	}

	/** Takes back what was written since `remember`. */
	restore(entry: number): void {
		const { remembered } = this;
		for (let at = 0; at < remembered.length; at += 4) {
			this.writeAt(entry * remembered.length + at, remembered[at]!, remembered[at + 1]!, remembered[at + 2]!, remembered[at + 3]!);
		}
	}

	private writeAt(at: number, x: number, y: number, z: number, w: number): void {
		if (writeNumbers(this.numbers, at, x, y, z, w)) {
			this.changedFrom = Math.min(this.changedFrom, at);
			this.changedTo = Math.max(this.changedTo, at + 4);
			noteChange();
		}
	}

	/** Uploads what has changed, and binds this table for what is drawn from now on. */
	bind(): void {
		if (!this.texture) {
			this.texture = makeTexture(this.numbers, this.rows.numbersInLine / 4);
		} else if (this.changedTo > 0) {
			sendPart(this.texture, this.changedFrom, this.changedTo);
		}
		this.changedFrom = Number.POSITIVE_INFINITY;
		this.changedTo = 0;
		this.rows.bind(this.texture);
	}

	dispose(): void {
		this.texture?.dispose();
		this.texture = null;
	}
}

const onlyEntry = () => tsl.int(0);

/** Values of a whole scene as one camera sees it. */
export const sceneRows = new Rows(
	[
		/** Colour, mode. */
		"fog",
		/** Start, end, density. */
		"fogRange",
		/** Colour. */
		"ambient",
		/** Normal and distance; nothing is drawn in front of it. */
		"clipPlane",
	],
	onlyEntry,
);

/** Entries in one row of the texture that holds the draw list. */
export const listWidth = 1024;

const list = textureInput(makeTexture(new Float32Array(listWidth * 4), listWidth));

function readList(index: Value): Value {
	const line = index.div(tsl.int(listWidth));
	return list.load(tsl.ivec2(index.sub(line.mul(tsl.int(listWidth))), line));
}

/** Binds the draw list for what is drawn from now on; see `DrawList`. */
export function bindList(texture: DataTexture): void {
	list.value = texture;
}

/** The entries of what is drawn, in the tables of transforms, surfaces and meshes. Read once for each vertex. */
const entries = tsl
	.Fn((_inputs, builder) => {
		// On WebGPU instances are counted over a whole multi-draw; on WebGL anew for each draw, so the list says where that one begins.
		const isCounted = detailsOf(builder).getDrawIndex() === null;
		const copy = tsl.int(tsl.instanceIndex);
		return readList(isCounted ? copy : copy.add(tsl.int(readList(tsl.int(tsl.drawIndex)).w.add(0.5))));
	})()
	.toVarying()
	.setInterpolation("flat");

/** World transforms. */
export const transformRows = new Rows(
	[
		/** Rows of a matrix. */
		"x",
		"y",
		"z",
		/** First bone of its skeleton, number of the mesh. */
		"bones",
	],
	() => tsl.int(entries.x.add(0.5)),
	256,
);

/** Those of the previous frame; see `gbuffer/velocity.ts`. */
export const previousTransformRows = transformRows.again();

export const surfaceEntry = () => tsl.int(entries.y.add(0.5));

/** Below zero only back faces are drawn, above it only front faces. See `DrawList.add`. */
export const drawnSide = () => entries.y.sub(entries.y.add(0.5).floor());

/** Values of a mesh that its material doesn't have. */
export const meshRows = new Rows(
	[
		/** Visibility, receives shadows, strength of the overlay. */
		"look",
		/** Colour drawn over it. */
		"overlay",
		/** Colour of lines. */
		"line",
		/** Which lights count: bits, 24 in each number. */
		"lights",
		/** Those beyond the first 96. */
		"moreLights",
		/** Number of vertices, number of morph targets, index of the first vertex. */
		"morphTargets",
	],
	() => tsl.int(entries.z.add(0.5)),
);
