import type { Observable } from "korvale";

/** The time that a timeline shows and sets, in frames. */
export interface Clock {
	readonly currentTime: number;
	/** Where the cursor is: while something plays, it may run on from the current time. */
	readonly shownTime: number;
	/** The frame at which the time will rest; null while nothing plays. */
	readonly playingUntil: number | null;
	readonly onTimeChanged: Observable<number>;
	/** What plays ends first. */
	setCurrentTime(frame: number): void;
	stop(): void;
}
