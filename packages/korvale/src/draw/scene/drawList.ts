import { DataTexture, FloatType, RGBAFormat } from "three/webgpu";
import { noteChange } from "../changes.ts";
import { listWidth } from "../valueTable.ts";

/** Triangles that lie one after the other in their geometry. */
export interface DrawnRange {
	/** The first index; the first vertex where there are no indices. */
	first: number;
	count: number;
}

/**
 * The contents of a multi-draw call: ranges of one geometry in drawing order, each with one or more instances. It can be written
 * as often as needed, since only differences are uploaded.
 */
export class DrawList {
	/** For each range: where it begins in bytes (in vertices without indices), its length, and how many instances follow. */
	starts = new Int32Array(16);
	counts = new Int32Array(16);
	instances = new Int32Array(16);
	rangeCount = 0;
	/** Of all instances. */
	length = 0;
	/** Bytes of an index, 1 without indices. */
	indexSize = 4;
	private vertexCount = 1;
	private previousLength = 0;
	private numbers = new Float32Array(listWidth * 4);
	private texture: DataTexture | null = null;
	/** The list differs from the previous one. */
	private isDifferent = false;
	/** The list hasn't been uploaded yet. */
	private hasChanged = true;

	/** `indexSize`: bytes of an index, 1 without indices. `vertexCount`: indices for each one of the geometry; two for wireframes. */
	begin(indexSize: number, vertexCount: number): void {
		this.rangeCount = this.length = 0;
		this.isDifferent = false;
		this.indexSize = indexSize;
		this.vertexCount = vertexCount;
	}

	/** The entries are those in the tables of the shaders. `side`: -1 draws back faces only, 1 front faces, 0 both. */
	add({ first, count }: DrawnRange, transformEntry: number, surfaceEntry: number, meshEntry: number, side: number): void {
		// As a fraction it leaves the entry what it is; see `discardOtherSide`.
		const surface = surfaceEntry + side / 4;
		const at = this.length * 4;
		if (at === this.numbers.length) {
			this.numbers = enlarge(this.numbers);
			this.texture?.dispose();
			this.texture = null;
		}
		this.addInstance(first * this.vertexCount * this.indexSize, count * this.vertexCount);
		this.length++;
		const { numbers } = this;
		if (numbers[at] !== transformEntry || numbers[at + 1] !== surface || numbers[at + 2] !== meshEntry) {
			numbers[at] = transformEntry;
			numbers[at + 1] = surface;
			numbers[at + 2] = meshEntry;
			this.isDifferent = true;
		}
	}

	/** To be called when all are in the list. */
	end(): void {
		if (this.length !== this.previousLength) {
			this.previousLength = this.length;
			this.isDifferent = true;
		}
		if (this.isDifferent) {
			this.hasChanged = true;
			noteChange();
		}
	}

	private addInstance(start: number, count: number): void {
		const last = this.rangeCount - 1;
		if (last >= 0 && this.starts[last] === start && this.counts[last] === count) {
			this.instances[last]!++;
			return;
		}
		const range = this.rangeCount++;
		if (range === this.starts.length) {
			this.starts = enlarge(this.starts);
			this.counts = enlarge(this.counts);
			this.instances = enlarge(this.instances);
		}
		this.starts[range] = start;
		this.counts[range] = count;
		this.instances[range] = 1;
		if (this.numbers[range * 4 + 3] !== this.length) {
			this.numbers[range * 4 + 3] = this.length;
			this.isDifferent = true;
		}
	}

	/** The entries of all instances, for shaders. The last number of entry N says where range N begins. */
	get entries(): DataTexture {
		if (!this.texture) {
			this.texture = new DataTexture(this.numbers, listWidth, this.numbers.length / 4 / listWidth, RGBAFormat, FloatType);
			this.hasChanged = true;
		}
		if (this.hasChanged) {
			this.hasChanged = false;
			this.texture.needsUpdate = true;
		}
		return this.texture;
	}

	dispose(): void {
		this.texture?.dispose();
		this.texture = null;
	}
}

function enlarge<T extends Int32Array | Float32Array>(numbers: T): T {
	const larger = new (numbers.constructor as new (length: number) => T)(numbers.length * 2); // of the same kind
	larger.set(numbers);
	return larger;
}
