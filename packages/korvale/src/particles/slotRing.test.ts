/*
 * Checks how slots are handed out to particles whose exact lives aren't known, only their shortest
 * and longest. `advance` moves the time, `take` reserves slots and returns two ranges as four
 * numbers, with ends that are excluded. The first test keeps its own record of when slots become
 * free; the second works out counts by hand.
 */
import { expect, test } from "vitest";
import { SlotRing } from "./slotRing.ts";

test.each([
	{ name: "room enough", capacity: 1000, perFrame: 5, lives: [0.5, 1] },
	{ name: "too little room", capacity: 64, perFrame: 10, lives: [0.5, 1] },
	{ name: "one slot", capacity: 1, perFrame: 3, lives: [0.1, 0.1] },
	{ name: "lives that change", capacity: 300, perFrame: 7, lives: [0.2, 1.5], changes: true },
])("no particle loses its slot while it may live: $name", ({ capacity, perFrame, lives, changes }) => {
	const ring = new SlotRing(capacity);
	// For each slot, the time until which its last particle may live; 0 means never used.
	const deaths = new Float64Array(capacity);
	let [time, born] = [0, 0];
	for (let frame = 0; frame < 2000; frame++) {
		time += 1 / 60;
		ring.advance(1 / 60);
		const [shortest, longest] = [lives[0]!, changes && frame % 100 < 50 ? lives[0]! : lives[1]!];
		const spawned = ring.take(frame % 3 === 0 ? 0 : perFrame, shortest, longest);
		for (const [first, end] of [spawned.slice(0, 2), spawned.slice(2)] as [number, number][]) {
			for (let slot = first; slot < end; slot++, born++) {
				expect(deaths[slot]).toBeLessThanOrEqual(time + 1e-9);
				deaths[slot] = time + longest;
			}
		}
	}
	// Guards against a ring that passes by refusing slots. The one with 64 slots must give at
	// least 64 * 25 = 1600.
	expect(born).toBeGreaterThan(Math.min(perFrame * 1300, (capacity / lives[1]!) * 25));
	// Only as many slots are used as are needed.
	expect(ring.used).toBeLessThanOrEqual(Math.min(capacity, perFrame * 60 * lives[1]! * 3));
	ring.advance(10);
	expect([ring.count(), ring.used]).toEqual([0, 0]);
});

test("the count tells who is alive, of different lives as many as can be expected", () => {
	const ring = new SlotRing(100);
	ring.take(60, 1, 1);
	ring.take(40, 1, 3);
	expect(ring.count()).toBe(100);
	ring.advance(2);
	// Lives from 1 to 3 seconds: after 2 seconds, half of the 40 are expected to remain.
	expect(ring.count()).toBe(20);
	// The slots of those 60 are free.
	expect(ring.take(100, 1, 1).toSorted((a, b) => a - b)).toEqual([0, 0, 0, 60]);
	// The 40 slots stay taken until the longest life is over, whatever the count says.
	expect(ring.take(1, 1, 1)).toEqual([0, 0, 0, 0]);
	ring.advance(0.5);
	// The 60 new ones, and a quarter of the 40.
	expect(ring.count()).toBe(70);
});
