// The renderer's dirty state. While nothing visible has changed, no frame is drawn. The renderer itself notices which objects are
// drawn, and changes of their transform, geometry and material; tables of values report what is written to them. Any other change
// that affects the image must be noted here.

let count = 0;

/** The next frame will look different. */
export function noteChange(): void {
	count++;
}

/** The number of changes noted so far. */
export function countChanges(): number {
	return count;
}
