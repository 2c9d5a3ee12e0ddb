let cameAt = Number.NEGATIVE_INFINITY;

/** In milliseconds. */
const doubleClickTime = 300;

/** Something else has come under the pointer: a question, or the next row in place of one that was removed. */
export function noteArrival(): void {
	cameAt = performance.now();
}

/** Whether this is the second click of a double click that was meant for what was there before. */
export const isStrayClick = ({ detail, timeStamp }: Pick<MouseEvent, "detail" | "timeStamp">): boolean =>
	detail > 1 && timeStamp - cameAt < doubleClickTime;

/** For the button of a row that removes it: a double click removes only this row, not the next one as well. */
export const removeOne =
	(remove: () => void) =>
	(event: Pick<MouseEvent, "detail" | "timeStamp">): void => {
		if (!isStrayClick(event)) {
			noteArrival();
			remove();
		}
	};
