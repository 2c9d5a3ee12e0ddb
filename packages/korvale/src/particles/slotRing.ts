/** Particles that were spawned one after the other, in neighbouring slots. */
interface Batch {
	first: number;
	end: number;
	/** When the oldest was spawned, and when the youngest. */
	opened: number;
	born: number;
	minLife: number;
	maxLife: number;
}

/** Slots that get new particles: two stretches, since the ring may close within them. */
export type SpawnedSlots = [first: number, end: number, secondFirst: number, secondEnd: number];

/**
 * Assigns particles to slots in buffers that can't be read back. New particles get the slots after the newest one, or start again
 * at the beginning once all particles there must have died. This keeps the used part of the buffers small.
 */
export class SlotRing {
	/** Slots from here on were never used. */
	used = 0;
	private _batches: Batch[] = [];
	private _next = 0;
	private _time = 0;
	readonly capacity: number;

	constructor(capacity: number) {
		this.capacity = capacity;
	}

	advance(seconds: number): void {
		this._time += seconds;
		const isAlive = ({ born, maxLife }: Batch) => this._time - born < maxLife;
		if (!this._batches.every(isAlive)) {
			this._batches = this._batches.filter(isAlive);
		}
		if (this._batches.length === 0) {
			this.clear();
		}
	}

	clear(): void {
		this._batches.length = this.used = this._next = this._time = 0;
	}

	/** Gives fewer slots when the ring is full. */
	take(wanted: number, minLife: number, maxLife: number): SpawnedSlots {
		const spawned: SpawnedSlots = [0, 0, 0, 0];
		const lives = [minLife, maxLife] as const;
		let [lowest, following, top] = [this.capacity, this.capacity, 0];
		for (const { first, end } of this._batches) {
			lowest = Math.min(lowest, first);
			top = Math.max(top, end);
			if (first >= this._next) {
				following = Math.min(following, first);
			}
		}
		// Back to the beginning in good time: half of the ring is free for new particles.
		if (following === this.capacity && lowest >= Math.max(wanted, this._next / 2)) {
			[this._next, following] = [0, lowest];
		}
		const first = this._next;
		this._fill(spawned, 0, following, wanted, lives);
		const left = wanted - (spawned[1] - spawned[0]);
		if (left > 0 && first > 0 && lowest >= Math.min(left, this.capacity - top)) {
			this._next = 0;
			this._fill(spawned, 2, lowest, left, lives);
		} else if (left > 0 && this._next < top) {
			this._next = top;
			this._fill(spawned, 2, this.capacity, left, lives);
		}
		return spawned;
	}

	private _fill(spawned: SpawnedSlots, at: 0 | 2, limit: number, wanted: number, [minLife, maxLife]: readonly [number, number]): void {
		const first = this._next;
		const end = Math.min(first + wanted, limit);
		if (end <= first) {
			return;
		}
		spawned[at] = first;
		spawned[at + 1] = end;
		this._next = end;
		this.used = Math.max(this.used, end);
		const last = this._batches.at(-1);
		const isLike = last?.end === first && last.minLife === minLife && last.maxLife === maxLife;
		// However long they live, some hundred batches are enough.
		if (isLike && this._time - last.opened < maxLife / 256) {
			last.end = end;
			last.born = this._time;
		} else {
			this._batches.push({ first, end, opened: this._time, born: this._time, minLife, maxLife });
		}
	}

	/** How many are alive: of those whose lives differ, as many as can be expected. */
	count(): number {
		let count = 0;
		for (const { first, end, born, minLife, maxLife } of this._batches) {
			const age = this._time - born;
			count += (end - first) * (age <= minLife ? 1 : (maxLife - age) / (maxLife - minLife));
		}
		return Math.round(count);
	}
}
