import type { AnimationKey } from "korvale";
import { KeysMove } from "../../edits/animation-tracks.ts";
import { followDrag } from "../../timeline/drag.ts";
import { toWholeFrame } from "../../timeline/frames.ts";
import type { EditorAnimation, TrackKey } from "./animation.tsx";

/** The time is at the pressed frame at once, and follows the pointer from there. */
export function scrub(animationEditor: EditorAnimation, press: PointerEvent, start: number): void {
	const { scale } = animationEditor.state;
	animationEditor.stop();
	const before = animationEditor.currentTime;
	animationEditor.setCurrentTime(start);
	followDrag(press, {
		move: (pixels) => animationEditor.setCurrentTime(toWholeFrame(start + pixels / scale)),
		finish() {},
		cancel: () => animationEditor.setCurrentTime(before),
	});
}

/** A key follows the pointer; with Shift, all keys of the object that don't stand before it. */
export function moveKeys(
	animationEditor: EditorAnimation,
	press: PointerEvent,
	pressed: TrackKey,
	setMoved: (keys: ReadonlySet<AnimationKey> | null) => void,
): void {
	const { animatable, scale } = animationEditor.state;
	const { key } = pressed;
	// Frame 0 is where a track begins.
	if (!animatable || key.frame === 0) {
		return;
	}
	const later = () => animatable.animations.flatMap((track) => track.getKeys().filter(({ frame }) => frame >= key.frame));
	const keys = press.shiftKey ? later() : [key];
	const move = new KeysMove(animatable, keys);
	setMoved(new Set(keys));
	followDrag(press, {
		move(pixels) {
			move.move((frame) => toWholeFrame(frame + pixels / scale));
			animationEditor.forceUpdate();
		},
		finish(hasMoved) {
			setMoved(null);
			if (hasMoved) {
				move.finish();
				animationEditor.setEditedKey(pressed);
			}
		},
		cancel() {
			move.cancel();
			setMoved(null);
		},
	});
}
