// The renderer's dirty state. While nothing visible has changed, frames are idle: none is drawn. The renderer sees for itself
// which objects are drawn, with which transform, geometry and material; tables of values report what is written into them.
// Whatever else decides how something looks must be noted here when it changes.

let count = 0;

/** The next frame will look different. */
export function noteChange(): void {
	count++;
}

/** How often something was noted so far. */
export function countChanges(): number {
	return count;
}
