type Numbers = Float32Array | Int32Array;

/** A typed array to append to. Plain lists of millions of numbers take several times the memory, and the time. */
export class GrowingArray<T extends Numbers> {
	length = 0;

	constructor(public data: T) {}

	/** Grows the capacity by so many more; the caller writes them into `data` and counts `length` up. */
	reserve(count: number): void {
		if (this.length + count > this.data.length) {
			const larger = new (this.data.constructor as new (length: number) => T)(Math.max(this.length + count, this.data.length * 2));
			larger.set(this.data);
			this.data = larger;
		}
	}

	push(value: number): void {
		this.reserve(1);
		this.data[this.length++] = value;
	}
}

export const growingFloats = () => new GrowingArray(new Float32Array(1024));
export const growingInts = () => new GrowingArray(new Int32Array(1024));
