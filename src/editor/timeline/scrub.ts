import type { Clock } from "./clock.ts";
import { followDrag } from "./drag.ts";
import { toWholeFrame } from "./frames.ts";

/** Sets the time to the pressed frame at once, and then follows the pointer. `scale`: pixels per frame. */
export function scrub(clock: Clock, press: PointerEvent, frame: number, scale: number): void {
	clock.stop();
	const before = clock.currentTime;
	const start = Math.max(0, frame);
	clock.setCurrentTime(start);
	followDrag(press, {
		move: (pixels) => clock.setCurrentTime(toWholeFrame(start + pixels / scale)),
		finish() {},
		cancel: () => clock.setCurrentTime(before),
	});
}
