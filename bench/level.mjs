/**
 * A tower of six floors with stairs, a wall with a door on each floor, 100 lamps and 200 crates. `metre`: its length in units of the
 * scene. The boxes are floors, steps and walls.
 */
export function planLevel(metre) {
	const scale = (values) => values.map((value) => value * metre);
	const box = (size, place) => ({ size: scale(size), place: scale(place) });
	const floors = [0, 1, 2, 3, 4, 5];
	// Stairs change sides from floor to floor, and come up through a gap in the next one.
	const sideOf = (floor) => (floor % 2 === 0 ? 1 : -1);
	const boxes = floors.flatMap((floor) => {
		const y = floor * 3;
		const gap = floor === 0 ? 0 : sideOf(floor - 1);
		const steps = floor === 5 ? [] : Array.from({ length: 15 }, (_, step) => step);
		return [
			box([30, 0.2, 26], [0, y - 0.1, 2]),
			gap === 0 ? box([30, 0.2, 4], [0, y - 0.1, -13]) : box([16, 0.2, 4], [-7 * gap, y - 0.1, -13]),
			box([4, 2.5, 0.2], [-13, y + 1.25, 2]),
			box([24, 2.5, 0.2], [3, y + 1.25, 2]),
			...steps.map((step) => box([0.95, 0.2, 3], [sideOf(floor) * (14.5 - step * 0.93), y + 0.1 + step * 0.2, -13])),
		];
	});
	return {
		boxes,
		doors: floors.map((floor) => box([2, 2.4, 0.1], [-10, floor * 3 + 1.2, 2])),
		crates: Array.from({ length: 200 }, (_, index) => {
			const [floor, place] = [index % 6, Math.floor(index / 6)];
			return box([0.8, 0.8, 0.8], [(place % 9) * 3 - 12, floor * 3 + 1, 4.5 + Math.floor(place / 9) * 2.5]);
		}),
		lamps: Array.from({ length: 100 }, (_, index) => {
			const [floor, place] = [index % 6, Math.floor(index / 6)];
			return scale([(place % 5) * 6 - 12, floor * 3 + 2.5, Math.floor(place / 5) * 7 - 11]);
		}),
	};
}
