/** A button goes down or up. */
export type PointerMoment = Pick<MouseEvent, "clientX" | "clientY" | "timeStamp">;

/** How far a hand slips that only wants to click, in pixels of the page, within so many milliseconds. */
const slips = {
	press: { pixels: 5, time: 300 },
	/** The browser has taken the press for a drag already. It does so after 3 pixels, and the next moves come late. */
	drag: { pixels: 11, time: 500 },
};

/** No hand is quite still, however long it presses. */
const stillSlip = 2;

const getDistance = (press: PointerMoment, now: PointerMoment) => Math.hypot(now.clientX - press.clientX, now.clientY - press.clientY);

/** Whether the pointer has hardly moved, so that nothing follows it yet. */
export const isStill = (press: PointerMoment, now: PointerMoment): boolean => getDistance(press, now) <= stillSlip;

/** Whether a press that is released now is a click. Otherwise it was a drag. */
export function isClick(press: PointerMoment, release: PointerMoment, kind: keyof typeof slips = "press"): boolean {
	const { pixels, time } = slips[kind];
	return isStill(press, release) || (getDistance(press, release) <= pixels && release.timeStamp - press.timeStamp <= time);
}
