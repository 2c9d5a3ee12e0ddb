/*
 * Lists the named animations of a sprite, and edits and plays the picked one. They are plain
 * objects in an array in the sprite's metadata: adding and removing change that array through
 * edits that can be undone, while the fields write to the objects directly. Playing goes through
 * the shared animation previews, which are told that `cellIndex` and `cellRef` will move.
 */
import type { Sprite } from "korvale";
import { Play, Square } from "lucide-react";
import { ensureNodeMetadata } from "../../../../tools/node/metadata.ts";
import { previewMovement, stopPreviewsOf } from "../../../../tools/scene/animation-preview.ts";
import { Button } from "../../../../ui/button.tsx";
import type { EditorWindow } from "../../../editor-window.ts";
import { runListedEdit } from "../../../edits/edit.ts";
import type { RowsOf } from "../../../fields/row-kinds.ts";
import { Rows } from "../../../fields/rows.tsx";
import { Searched } from "../../../fields/search.ts";
import { useAnimationPreviews } from "../use-animation-previews.ts";
import { listFrames } from "./frames.ts";
import { PickedList } from "./picked-list.tsx";

/** As it is saved with the sprite. Frames are counted over all cells of the sheet. */
interface SpriteAnimationConfiguration {
	name: string;
	/**
	 * Both ends are positions in the result of `listFrames`. For an atlas they count its frame
	 * names, so 0 is the first name.
	 */
	from: number;
	to: number;
	loop: boolean;
	/** Milliseconds for each frame. */
	delay: number;
}

/**
 * Without a stored list this returns a new array that belongs to nobody, and anything pushed to it
 * would be lost. Code that adds must create the entry first.
 */
const getAnimations = (sprite: Sprite): SpriteAnimationConfiguration[] => sprite.metadata?.["spriteAnimations"] ?? [];

/**
 * The metadata entry is created before the edit and isn't part of it: undoing the first addition
 * leaves an empty list.
 */
function addAnimation(sprite: Sprite): SpriteAnimationConfiguration {
	const metadata = ensureNodeMetadata(sprite);
	metadata["spriteAnimations"] ??= [];
	const list = getAnimations(sprite);
	// The number comes from the length: after two animations comes "Animation 3". Names can
	// repeat, so code that looks for an animation compares objects.
	const added = { name: `Animation ${list.length + 1}`, from: 0, to: 1, loop: true, delay: 100 };
	// Undo looks the object up again instead of keeping an index, and redo pushes the same object,
	// so references to it stay valid.
	runListedEdit({ objects: [sprite], redo: () => list.push(added), undo: () => list.splice(list.indexOf(added), 1) });
	return added;
}

/**
 * `removed` must be in the list. For any other object `place` would be -1, and `splice` would take
 * out the last animation.
 */
function removeAnimation(sprite: Sprite, removed: SpriteAnimationConfiguration) {
	const list = getAnimations(sprite);
	const place = list.indexOf(removed);
	// The place is kept from before the removal: the second of three animations has index 1, and
	// undo inserts it at 1 again.
	runListedEdit({ objects: [sprite], redo: () => list.splice(place, 1), undo: () => list.splice(place, 0, removed) });
}

/** Runs through cells of the sheet that games play by their names. */
export function SpriteAnimations({ editor, object: sprite }: { editor: EditorWindow; object: Sprite }) {
	const redraw = useAnimationPreviews();
	const stop = () => stopPreviewsOf(sprite.getScene(), [sprite]);
	const play = ({ from, to, loop, delay }: SpriteAnimationConfiguration) =>
		previewMovement(sprite.getScene(), sprite, {
			moved: [
				[sprite, "cellIndex"],
				[sprite, "cellRef"],
			],
			// The `stop` passed here is the function above, which ends the preview. The `stop`
			// entry below only halts the sprite.
			start: () => sprite.playAnimation(from, to, loop, delay, stop),
			stop: () => sprite.stopAnimation(),
		});
	const getRows = (animation: SpriteAnimationConfiguration): RowsOf<SpriteAnimationConfiguration> => {
		// Only a playback that is under way starts again, with the values just edited; otherwise
		// an edit would set the sprite in motion.
		const restart = () => sprite.animationStarted && play(animation);
		// For 12 frames the last index is 11. A sheet without frames would give -1, so the limit
		// stays at 0.
		const last = Math.max(0, listFrames(sprite).length - 1);
		return [
			{ kind: "text", label: "Name", property: "name", follow: redraw },
			{ kind: "number", label: "From Frame", property: "from", min: 0, max: last, step: 1, follow: restart },
			{ kind: "number", label: "To Frame", property: "to", min: 0, max: last, step: 1, follow: restart },
			{ kind: "number", label: "Delay (ms)", property: "delay", min: 0, step: 1, follow: restart },
			{ kind: "switch", label: "Loop", property: "loop" },
		];
	};
	return (
		<PickedList
			owner={sprite}
			title="Sprite Animations"
			items={getAnimations(sprite)}
			onAdd={() => {
				redraw();
				// `PickedList` selects the returned object, so the fields of a new animation open
				// at once.
				return addAnimation(sprite);
			}}
			onRemove={(animation) => {
				removeAnimation(sprite, animation);
				redraw();
			}}
		>
			{(animation) => (
				<>
					<Searched label="Play Stop">
						<Button
							variant={sprite.animationStarted ? "default" : "secondary"}
							onClick={() => (sprite.animationStarted ? stop() : play(animation))}
						>
							{sprite.animationStarted ? <Square className="fill-current" /> : <Play className="fill-current" />}
							{sprite.animationStarted ? "Stop" : "Play"}
						</Button>
					</Searched>
					<Rows rows={getRows(animation)} object={animation} editor={editor} />
				</>
			)}
		</PickedList>
	);
}
