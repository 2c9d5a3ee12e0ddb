import type { Animation, AnimationKey } from "korvale";
import { Trash2 } from "lucide-react";
import { useEffect, useRef } from "react";
import { Button } from "../../../ui/button.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { removeOne } from "../../../ui/stray-click.ts";
import { type AnimatedObject, removeTrack } from "../../edits/animation-tracks.ts";
import { fitsTrack } from "../../timeline/animated-value.ts";
import { type RowPosition, timelineMargin } from "../../timeline/timeline.tsx";

interface RowProps {
	track: Animation;
	position: RowPosition;
	height: number;
	scale: number;
	animatable: AnimatedObject;
	canRemove: boolean;
	/** Keys that are being dragged. */
	moved: ReadonlySet<AnimationKey> | null;
	editedKey: AnimationKey | undefined;
}

/** With more keys than this, they would overlap anyway. */
const maxKeys = 150;

/** The visible keys. In recordings, whose keys form a continuous strip, only as many as are needed to show that. */
function listKeys(track: Animation, scale: number, { from, to }: RowPosition["view"]) {
	const seen = track
		.getKeys()
		.map((key) => ({ key, x: key.frame * scale }))
		.filter(({ x }) => x >= from && x <= to);
	if (seen.length <= maxKeys) {
		return seen;
	}
	const gap = (to - from) / maxKeys;
	let last = Number.NEGATIVE_INFINITY;
	return seen.filter(({ x }) => {
		const isTaken = Math.abs(x - last) >= gap;
		last = isTaken ? x : last;
		return isTaken;
	});
}

/** Pixels. Keys are background images: as rotated boxes, thousands of them would slow down each frame. */
const keySize = 14;

const drawDiamond = (color: string) =>
	`url("data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 14 14' fill='%23${color}' stroke='%23${color}' stroke-width='2' stroke-linejoin='round'%3E%3Cpath d='m7 2 5 5-5 5-5-5Z'/%3E%3C/svg%3E")`;
// Seen on light and dark.
const diamond = drawDiamond("8b8f98");
const chosenDiamond = drawDiamond("3f86f5");

const getKeyRect = (x: number, height: number) => ({ left: x - keySize / 2, top: (height - keySize) / 2, width: keySize, height: keySize });

export function EditorAnimationTimelineItem(props: RowProps) {
	const { track, position, height, scale, animatable, canRemove, moved, editedKey } = props;
	const { targetProperty } = track;
	const fits = fitsTrack(animatable, track);
	// After an undo, keys slide to their new positions. They follow the ruler and the pointer without delay, though. Only these
	// keys get another style, so that the browser needn't check each key.
	const lastScale = useRef(scale);
	const slides = lastScale.current === scale;
	useEffect(() => {
		lastScale.current = scale;
	});
	return (
		<div
			role="row"
			aria-label={targetProperty}
			tabIndex={-1}
			data-track={position.index}
			data-shown={getObjectKey(track)}
			className="group absolute flex w-full border-b outline-none hover:bg-accent/50"
			style={{ top: position.top, height }}
		>
			<div
				data-names
				className="sticky left-0 z-20 flex w-60 shrink-0 items-center border-r bg-card px-2 group-hover:bg-accent"
				title={fits ? targetProperty : `${targetProperty}: this object has no such property, so the track has no effect.`}
			>
				{/* The end of a long path is more informative than its beginning. */}
				<span className={`min-w-0 grow truncate text-left [direction:rtl] ${fits ? "" : "text-muted-foreground line-through"}`}>
					<bdi>{targetProperty}</bdi>
				</span>
				<Button
					variant="ghost"
					size="icon-sm"
					title="Remove Track"
					disabled={!canRemove}
					className="invisible absolute right-1 bg-accent group-hover:visible"
					onClick={removeOne(() => removeTrack(animatable, track))}
				>
					<Trash2 />
				</Button>
			</div>
			<div className={`relative ${fits ? "" : "opacity-40"}`} style={{ left: timelineMargin }}>
				{listKeys(track, scale, position.view).map(({ key, x }) => (
					<div
						key={getObjectKey(key)}
						role="button"
						aria-label={`${targetProperty}, frame ${key.frame}`}
						data-key
						data-shown={getObjectKey(key)}
						className={`absolute cursor-pointer touch-none hover:scale-130 ${slides && !moved?.has(key) ? "transition-[left] duration-150" : ""}`}
						style={{ ...getKeyRect(x, height), backgroundImage: key === editedKey ? chosenDiamond : diamond }}
					/>
				))}
				{position.asked !== undefined && (
					<div className="absolute opacity-40" style={{ ...getKeyRect(position.asked * scale, height), backgroundImage: diamond }} />
				)}
			</div>
		</div>
	);
}
