/*
 * Draws the track area of the animation panel and turns pointer input on it into changes of the
 * time or the keys. The panel shows a notice without an object, an offer to add a track if there
 * are none, and the timeline otherwise. There, a press either drags keys through a KeysMove or
 * scrubs the time, while the menu adds and removes keys. Time, scale and edited key belong to the
 * animation editor; only the hinted key and the set of dragged keys are state of this view.
 */
import type { Animation, AnimationKey } from "korvale";
import { Diamond, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { Button } from "../../../ui/button.tsx";
import { cn } from "../../../ui/class-names.ts";
import type { MenuEntry } from "../../../ui/menu-groups.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { type AnimatedObject, addKeys, KeysMove, removeKey } from "../../edits/animation-tracks.ts";
import { followDrag } from "../../timeline/drag.ts";
import { toWholeFrame } from "../../timeline/frames.ts";
import { KeyHint } from "../../timeline/key-hint.tsx";
import { scrub } from "../../timeline/scrub.ts";
import { Timeline } from "../../timeline/timeline.tsx";
import { askForTrack } from "./add-track.tsx";
import type { EditorAnimation, TrackKey } from "./animation.tsx";
import { getLastFrame } from "./playback.ts";
import { EditorAnimationTracker, TimeLine } from "./time-cursor.tsx";
import { EditorAnimationTimelineItem } from "./track-row.tsx";

interface TimelineProps {
	animationEditor: EditorAnimation;
	animatable: AnimatedObject | null;
	scale: number;
	/**
	 * Here it only keeps keys from being dragged; scrubbing still works, and adding and removing
	 * follow canAdd.
	 */
	isLocked: boolean;
	/** Tracks and keys may come and go. */
	canAdd: boolean;
}

/** Pixels: of the tracks' names, and of a row or the ruler above them. */
export const namesWidth = 240;
const rowHeight = 26;

export function EditorAnimationTimelinePanel(props: TimelineProps) {
	const { animatable, canAdd } = props;
	if (!animatable) {
		return <div className="grid h-full place-content-center text-muted-foreground">No object selected.</div>;
	}
	if (animatable.animations.length === 0) {
		return (
			<div className="flex h-full">
				<div className="shrink-0 border-r" style={{ width: namesWidth }}>
					<TracksHeader animatable={animatable} canAdd={canAdd} className="border-b" />
				</div>
				<div className="flex grow flex-col items-center justify-center gap-3 text-muted-foreground">
					No animations found on this object.
					<Button variant="secondary" disabled={!canAdd} onClick={() => askForTrack(animatable)}>
						<Plus /> Add Track
					</Button>
				</div>
			</div>
		);
	}
	// The state hooks are in a component of their own, since React doesn't allow them behind the
	// early returns above.
	return <Tracks {...props} animatable={animatable} />;
}

function TracksHeader({ animatable, canAdd, className }: { animatable: AnimatedObject; canAdd: boolean; className?: string }) {
	return (
		<div
			className={cn("flex items-center justify-between bg-muted pr-1 pl-2 text-muted-foreground", className)}
			style={{ height: rowHeight }}
		>
			({animatable.animations.length} tracks)
			<Button variant="ghost" size="icon-sm" title="Add Track" disabled={!canAdd} onClick={() => askForTrack(animatable)}>
				<Plus />
			</Button>
		</div>
	);
}

function Tracks({ animationEditor, animatable, scale, isLocked, canAdd }: TimelineProps & { animatable: AnimatedObject }) {
	const [hinted, setHinted] = useState<TrackKey | null>(null);
	// Null while no keys are dragged. Until it is null again, rows don't let these keys slide, and
	// the hint doesn't change.
	const [moved, setMoved] = useState<ReadonlySet<AnimationKey> | null>(null);
	const tracks = animatable.animations;

	const press = (event: PointerEvent, pressed: TrackKey | null, frame: number) => {
		// Within 1.5 pixels, half the width of the drawn line, a press counts as on it and starts
		// no scrub: at scale 4 and time 30, frame 30.25 is 1 pixel away, frame 31 is 4.
		const isOnTimeLine = Math.abs(frame - animationEditor.currentTime) * scale <= 1.5;
		// Frame 0 is where a track begins.
		if (pressed && pressed.key.frame > 0 && !isLocked) {
			moveKeys(event, pressed);
		} else if (!pressed && !isOnTimeLine) {
			// A press on a key at frame 0, or on any key while locked, doesn't get here: it has no
			// effect.
			scrub(animationEditor, event, frame, scale);
		}
	};

	/** Drags a key; with Shift, also all later keys of the object. */
	const moveKeys = (event: PointerEvent, pressed: TrackKey) => {
		const { frame } = pressed.key;
		// The keys are picked once, at the press. If one at 30 is pressed, those at 30 and 45 come
		// along from every track, while one at 10 stays.
		const keys = event.shiftKey ? tracks.flatMap((track) => track.getKeys().filter((key) => key.frame >= frame)) : [pressed.key];
		const move = new KeysMove(animatable, keys);
		setMoved(new Set(keys));
		followDrag(event, {
			move(pixels) {
				// The scale is in pixels per frame: at 4, a drag of 20 pixels takes a key from
				// frame 30 to 35.
				move.move((start) => toWholeFrame(start + pixels / scale));
				// The move sets no React state, so a new drawing has to be asked for.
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
	};

	const getEntries = (track: Animation, key: AnimationKey | undefined, frame: number): MenuEntry[] => {
		if (key) {
			return [{ text: "Remove", icon: Trash2, isDestructive: true, isDisabled: !canAdd, run: () => removeKey(animatable, track, key) }];
		}
		// The frame is taken when the entries are made, not when one is chosen; it becomes a whole
		// one as the key is added.
		const addAt = (frame: number) => () => addKeys(animatable, [track], toWholeFrame(frame));
		return [
			{ text: "Add Key Here", icon: Diamond, isDisabled: !canAdd, run: addAt(frame) },
			{ text: "Add Key at Tracker Position", isDisabled: !canAdd, run: addAt(animationEditor.currentTime) },
		];
	};

	// The hint is placed by the same measures as the keys: at scale 4, frame 30 of the third track
	// gives left 120 and top 26 * 2 + 4 = 56. Its track may have been removed since the last
	// hover, so it is looked up first.
	return (
		<Timeline
			editor={animationEditor.props.editor}
			clock={animationEditor}
			label="Tracks"
			scale={scale}
			lastFrame={getLastFrame(animatable)}
			scrolled={animationEditor.scrolled}
			namesWidth={namesWidth}
			rowHeight={rowHeight}
			tracks={tracks}
			getKeys={(track) => track.getKeys()}
			getKeyFrame={({ frame }) => frame}
			header={<TracksHeader animatable={animatable} canAdd={canAdd} />}
			cursorHead={<EditorAnimationTracker animationEditor={animationEditor} scale={scale} />}
			drawRow={(track, position) => (
				<EditorAnimationTimelineItem
					key={getObjectKey(track)}
					track={track}
					position={position}
					height={rowHeight}
					scale={scale}
					animatable={animatable}
					canRemove={canAdd}
					moved={moved}
					editedKey={animationEditor.state.editedKey?.key}
				/>
			)}
			press={press}
			choose={(chosen) => animationEditor.setEditedKey(chosen)}
			getEntries={(...cell) => [getEntries(...cell)]}
			hover={(found) => !moved && found?.key !== hinted?.key && setHinted(found)}
			zoom={(scale) => animationEditor.setState({ scale })}
		>
			<TimeLine animationEditor={animationEditor} scale={scale} />
			{hinted && tracks.includes(hinted.track) && (
				<KeyHint left={hinted.key.frame * scale} top={rowHeight * tracks.indexOf(hinted.track) + 4}>
					{hinted.key.frame}
				</KeyHint>
			)}
		</Timeline>
	);
}
