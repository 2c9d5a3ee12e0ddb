/*
 * Describes the inspector of a single sprite. Its frame is picked from a list with small images,
 * which writes `cellRef` for an atlas and `cellIndex` for other sheets. Width and height are
 * edited together through a holder object, and with an atlas they can be reset to the size that it
 * records for the frame.
 */
import type { Sprite } from "korvale";
import { isSprite } from "../../../../tools/guards/sprites.ts";
import { onSpriteModifiedObservable } from "../../../../tools/observables.ts";
import { runEdit } from "../../../edits/edit.ts";
import { on } from "../../../fields/row-kinds.ts";
import { lengthStep } from "../common-rows.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { SpriteAnimations } from "./animations.tsx";
import { CellImage } from "./cells.tsx";
import { listFrames } from "./frames.ts";

/**
 * The value has the type of the property that the list writes: a named frame gives its name, while
 * cell 4 of a plain image gives the number 4 and the text "Frame 4".
 */
function listItems(sprite: Sprite) {
	return listFrames(sprite).map((frame) => {
		// If no cell is found, the item stays in the list without an icon.
		const cell = sprite.manager.getCell(frame);
		return {
			text: frame.cellRef || `Frame ${frame.cellIndex}`,
			value: frame.cellRef || frame.cellIndex,
			icon: cell && <CellImage texture={sprite.manager.texture} cell={cell} size={16} />,
		};
	});
}

/**
 * Chooses between the two rows labelled "Texture" below, so that exactly one of them shows.
 */
const hasAtlas = ({ manager }: Sprite) => manager.atlas !== null;

function resetSize(sprite: Sprite) {
	// Nothing is found without an atlas, or if it has no frame of this name or no source size for
	// it. The button then does nothing, and no undo step is made.
	const size = sprite.manager.atlas?.frames[sprite.cellRef]?.sourceSize;
	if (size) {
		// Read before the edit runs, since redo overwrites both. For a sprite of 100 by 50 with a
		// source size of 64 by 64, redo sets 64 by 64 and undo 100 by 50.
		const { width, height } = sprite;
		const take = (w: number, h: number) => () => void Object.assign(sprite, { width: w, height: h });
		runEdit({ objects: [sprite], redo: take(size.w, size.h), undo: take(width, height) });
	}
}

/**
 * Each holder refers to its sprite, but a weak map doesn't keep a key alive through its own value,
 * so sprites can still be collected.
 */
const holders = new WeakMap<Sprite, { sprite: Sprite }>();

/** The field for width and height needs a property that holds an object with both: here, the sprite itself. */
function getHolder(sprite: Sprite): { sprite: Sprite } {
	// Repeated calls return the same holder, so comparisons by identity hold from one drawing to
	// the next.
	const holder = holders.get(sprite) ?? { sprite };
	holders.set(sprite, holder);
	return holder;
}

export const inspector: ObjectInspector<Sprite> = {
	accepts: (object): object is Sprite => isSprite(object),
	rows: [
		{
			kind: "section",
			title: "Common",
			rows: [{ kind: "text", label: "Name", property: "name", follow: (sprite) => onSpriteModifiedObservable.notify(sprite) }],
		},
		{ kind: "section", title: "Transforms", rows: [{ kind: "vector", label: "position", property: "position", step: lengthStep }] },
		{
			kind: "section",
			title: "Dimensions",
			rows: [
				on(getHolder, [{ kind: "dimensions", label: "Size", property: "sprite" }]),
				{ kind: "buttons", when: hasAtlas, buttons: [{ text: "Reset to source size", run: resetSize }] },
			],
		},
		scriptsRow,
		{
			kind: "section",
			title: "Sprite",
			rows: [
				{ kind: "number", label: "Angle", property: "angle", asDegrees: true },
				{ kind: "switch", label: "Invert U", property: "invertU" },
				{ kind: "switch", label: "Invert V", property: "invertV" },
				{ kind: "switch", label: "is Visible", property: "isVisible" },
				{ kind: "list", label: "Texture", property: "cellRef", search: true, items: listItems, when: hasAtlas },
				{ kind: "list", label: "Texture", property: "cellIndex", search: true, items: listItems, when: (sprite) => !hasAtlas(sprite) },
				{ kind: "color", label: "Color", property: "color" },
			],
		},
		{ kind: "section", title: "Animations", rows: [{ kind: "component", component: SpriteAnimations }] },
	],
};
