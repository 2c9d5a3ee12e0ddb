/** The frame rate of all timelines, whatever the rates of the tracks on them. */
export const framesPerSecond = 60;

/** A position on a timeline as a frame to put something on: whole, halves upwards, and never before the start. */
export const toWholeFrame = (frame: number): number => Math.round(Math.max(0, frame));

interface TimeFormat {
	/** Decimals of the seconds. */
	digits?: number;
	/** Between numbers and units. */
	gap?: string;
}

/** A frame as a time: "1 min 30.5 s". */
export function describeTime(frame: number, { digits = 1, gap = " " }: TimeFormat = {}): string {
	const seconds = frame / framesPerSecond;
	const minutes = Math.floor(seconds / 60);
	const rest = [(seconds - minutes * 60).toFixed(digits), "s"];
	return (minutes >= 1 ? [minutes, "min", ...rest] : rest).join(gap);
}

/** The width in pixels that the number of a frame needs, with some space around it. */
const labelWidth = 56;

/** Frames from one numbered mark of a ruler to the next: 1, 2, 5, 10, 20, … so that their numbers don't touch. `scale`: pixels per frame. */
export function getTickStep(scale: number): number {
	const smallest = labelWidth / scale;
	const power = 10 ** Math.max(0, Math.floor(Math.log10(smallest)));
	return [1, 2, 5, 10].map((factor) => factor * power).find((step) => step >= smallest)!; // the last one always is
}
