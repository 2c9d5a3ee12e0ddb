import type { Observable } from "korvale";

/** The time that a timeline shows and sets, in frames. */
export interface Clock {
	readonly currentTime: number;
	/** Where the cursor is: while something plays, it may run on from the current time. */
	readonly shownTime: number;
	/** The frame at which playback will end; null while nothing plays. */
	readonly playingUntil: number | null;
	readonly onTimeChanged: Observable<number>;
	/** Stops playback first. */
	setCurrentTime(frame: number): void;
	stop(): void;
}
