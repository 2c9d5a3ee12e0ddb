// While nothing that shows has changed, no picture is drawn. The frame sees for itself which objects are drawn, where, and
// with which geometry and material; tables of values report what is written into them. Whatever else decides how
// something looks must be noted here when it changes.

let count = 0;

/** The next picture will look different. */
export function noteChange(): void {
	count++;
}

/** How often something was noted so far. */
export function countChanges(): number {
	return count;
}
