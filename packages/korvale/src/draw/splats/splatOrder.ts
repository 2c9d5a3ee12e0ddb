// The order in which splats are drawn: the farthest first, over all parts. A counting sort, since the camera moves with every
// frame.

const levels = 1 << 16;

export class SplatOrder {
	/** Indices of splats, as the shader reads them; below zero where there is none. */
	order = new Float32Array(0);
	private depths = new Float32Array(0);
	private readonly counts = new Uint32Array(levels + 1);

	reserve(count: number, capacity: number): void {
		this.order = new Float32Array(capacity).fill(-1);
		this.depths = new Float32Array(count);
	}

	/** Measures the splats of one part: `plane` gives the depth of a position, as factors of x, y, z and 1. */
	measure(positions: Float32Array, stride: number, first: number, count: number, plane: readonly [number, number, number, number]): void {
		const [x, y, z, w] = plane;
		const { depths } = this;
		for (let index = first, at = first * stride; index < first + count; index++, at += stride) {
			depths[index] = positions[at]! * x + positions[at + 1]! * y + positions[at + 2]! * z + w;
		}
	}

	sort(): void {
		const { depths, counts, order } = this;
		const count = depths.length;
		let [nearest, farthest] = [Infinity, -Infinity];
		for (let index = 0; index < count; index++) {
			const depth = depths[index]!;
			nearest = Math.min(nearest, depth);
			farthest = Math.max(farthest, depth);
		}
		const scale = (levels - 1) / Math.max(farthest - nearest, 1e-9);
		counts.fill(0);
		for (let index = 0; index < count; index++) {
			counts[1 + Math.trunc((farthest - depths[index]!) * scale)]!++;
		}
		for (let level = 1; level <= levels; level++) {
			counts[level]! += counts[level - 1]!;
		}
		for (let index = 0; index < count; index++) {
			order[counts[Math.trunc((farthest - depths[index]!) * scale)]!++] = index;
		}
	}
}
