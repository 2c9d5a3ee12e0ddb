/*
 * Draws one key of a cinematic on its timeline, as a bar if it lasts for a while and as a diamond
 * if it only stands on a frame. Position and width are frames multiplied by the scale, so the same
 * scale must be used for whatever is lined up with the marks.
 */
import {
	type AnyCinematicKey,
	getCinematicGroupLength,
	getCinematicSoundLength,
	isCinematicGroup,
	isCinematicKeyCut,
	isCinematicKeyEvent,
	isCinematicSound,
} from "korvale-editor-tools";
import { cn } from "../../../ui/class-names.ts";
import { getObjectKey } from "../../../ui/object-key.ts";
import { getKeyFrame } from "./keys.ts";

/** How wide a key is on the timelines, in frames. Those that only stand on a frame have no width. */
export const getKeyWidth = (key: AnyCinematicKey): number =>
	isCinematicGroup(key) ? getCinematicGroupLength(key) : isCinematicSound(key) ? getCinematicSoundLength(key) : 0;

interface MarkProps {
	cinematicKey: AnyCinematicKey;
	scale: number;
	isEdited: boolean;
	label: string;
}

/**
 * Only diamonds get these colours, since sounds and groups have returned as bars before.
 */
const getClasses = (key: AnyCinematicKey) =>
	isCinematicKeyCut(key)
		? "border-2 border-orange-400 bg-muted"
		: isCinematicKeyEvent(key)
			? "border border-foreground/60 bg-muted"
			: "bg-muted-foreground hover:bg-foreground";

export function KeyMark({ cinematicKey, scale, isEdited, label }: MarkProps) {
	// In pixels: frame 30 at a scale of 4 stands at 120. A bar begins there, while a diamond has
	// its centre there.
	const left = getKeyFrame(cinematicKey) * scale;
	const isBar = isCinematicGroup(cinematicKey) || isCinematicSound(cinematicKey);
	const common = {
		role: "button",
		"aria-label": `${label}, frame ${getKeyFrame(cinematicKey)}`,
		"data-key": true,
		"data-shown": getObjectKey(cinematicKey),
	};
	// A bar stays at least 2 pixels wide: 90 frames at a scale of 0.01 would be 0.9.
	if (isBar) {
		return (
			<div
				{...common}
				className={cn(
					"absolute top-1/2 h-4 -translate-y-1/2 cursor-pointer touch-none rounded-full ring-inset",
					isCinematicSound(cinematicKey) ? "bg-linear-to-r from-green-700 to-green-500" : "bg-linear-to-r from-orange-700 to-orange-500",
					isEdited && "z-10 ring-2 ring-ring",
				)}
				style={{ left, width: Math.max(2, getKeyWidth(cinematicKey) * scale) }}
			/>
		);
	}
	return (
		<div
			{...common}
			className={cn(
				"absolute top-1/2 z-10 size-4 -translate-1/2 rotate-45 cursor-pointer touch-none rounded-[3px] transition-[scale] hover:scale-125",
				getClasses(cinematicKey),
				isEdited && "z-20 ring-2 ring-ring",
			)}
			style={{ left }}
		/>
	);
}
