import type { Sprite } from "korvale";
import { Play, Plus, Square, Trash2 } from "lucide-react";
import { isSprite } from "../../../../tools/guards/sprites.ts";
import { ensureNodeMetadata } from "../../../../tools/node/metadata.ts";
import { onSpriteModifiedObservable } from "../../../../tools/observables.ts";
import { runEdit } from "../../../edits/edit.ts";
import { on, type Row, type RowsOf } from "../../../fields/row-kinds.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { CellPicture } from "./cells.tsx";

/** As it is saved with the sprite. Frames are counted over all cells of the sheet. */
interface SpriteAnimationConfiguration {
	name: string;
	from: number;
	to: number;
	loop: boolean;
	/** Milliseconds for each frame. */
	delay: number;
}

function listFrames({ manager }: Sprite): { cellIndex: number; cellRef: string }[] {
	if (manager.frameNames) {
		return manager.frameNames.map((cellRef, cellIndex) => ({ cellIndex, cellRef }));
	}
	const { width, height } = manager.texture?.getSize() ?? { width: 0, height: 0 };
	const count = Math.floor(width / manager.cellWidth) * Math.floor(height / manager.cellHeight);
	return Array.from({ length: count }, (_, cellIndex) => ({ cellIndex, cellRef: "" }));
}

function listItems(sprite: Sprite) {
	return listFrames(sprite).map((frame) => {
		const cell = sprite.manager.getCell(frame);
		return {
			text: frame.cellRef || `Frame ${frame.cellIndex}`,
			value: frame.cellRef || frame.cellIndex,
			icon: cell && <CellPicture manager={sprite.manager} cell={cell} size={16} />,
		};
	});
}

const hasAtlas = ({ manager }: Sprite) => manager.atlas !== null;

const getAnimations = (sprite: Sprite): SpriteAnimationConfiguration[] => sprite.metadata?.spriteAnimations ?? [];

const play = (sprite: Sprite, { from, to, loop, delay }: SpriteAnimationConfiguration) => sprite.playAnimation(from, to, loop, delay);

function addAnimation(sprite: Sprite) {
	const metadata = ensureNodeMetadata(sprite);
	metadata.spriteAnimations ??= [];
	const list = getAnimations(sprite);
	const added = { name: `Animation ${list.length + 1}`, from: 0, to: 1, loop: true, delay: 100 };
	runEdit({ objects: [sprite], redo: () => list.push(added), undo: () => list.splice(list.indexOf(added), 1) });
}

function removeAnimation(sprite: Sprite, removed: SpriteAnimationConfiguration) {
	const list = getAnimations(sprite);
	const place = list.indexOf(removed);
	runEdit({ objects: [sprite], redo: () => list.splice(place, 1), undo: () => list.splice(place, 0, removed) });
}

/** The same rows for as long as the animation lives: a field that is being edited keeps its place. */
const animationRows = new WeakMap<SpriteAnimationConfiguration, Row<Sprite>>();

function getAnimationRow(sprite: Sprite, animation: SpriteAnimationConfiguration): Row<Sprite> {
	const known = animationRows.get(animation);
	if (known) {
		return known;
	}
	const restart = () => sprite.animationStarted && play(sprite, animation);
	const getLast = () => Math.max(0, listFrames(sprite).length - 1);
	const fields: RowsOf<SpriteAnimationConfiguration> = [
		{ kind: "text", label: "Name", property: "name" },
		{ kind: "number", label: "From Frame", property: "from", min: 0, max: getLast, step: 1, follow: restart },
		{ kind: "number", label: "To Frame", property: "to", min: 0, max: getLast, step: 1, follow: restart },
		{ kind: "number", label: "Delay (ms)", property: "delay", min: 0, step: 1, follow: restart },
		{ kind: "switch", label: "Loop", property: "loop" },
	];
	const row: Row<Sprite> = {
		kind: "block",
		rows: [
			on(() => animation, fields),
			{
				kind: "buttons",
				buttons: [
					{ title: "Play", icon: Play, run: () => play(sprite, animation) },
					{ title: "Stop", icon: Square, run: () => sprite.stopAnimation() },
					{ title: "Remove", icon: Trash2, run: () => removeAnimation(sprite, animation) },
				],
			},
		],
	};
	animationRows.set(animation, row);
	return row;
}

const addRow: Row<Sprite> = { kind: "buttons", buttons: [{ title: "Add", icon: Plus, run: addAnimation }] };

function resetSize(sprite: Sprite) {
	const size = sprite.manager.atlas?.frames[sprite.cellRef]?.sourceSize;
	if (size) {
		const { width, height } = sprite;
		const take = (w: number, h: number) => () => void Object.assign(sprite, { width: w, height: h });
		runEdit({ objects: [sprite], redo: take(size.w, size.h), undo: take(width, height) });
	}
}

export const inspector: ObjectInspector<Sprite> = {
	accepts: (object): object is Sprite => isSprite(object),
	rows: [
		{
			kind: "section",
			title: "Common",
			rows: [{ kind: "text", label: "Name", property: "name", follow: (sprite) => onSpriteModifiedObservable.notify(sprite) }],
		},
		{ kind: "section", title: "Transforms", rows: [{ kind: "vector", label: "Position", property: "position" }] },
		{
			kind: "section",
			title: "Dimensions",
			rows: [
				{ kind: "number", label: "Width", property: "width" },
				{ kind: "number", label: "Height", property: "height" },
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
				{ kind: "switch", label: "Is Visible", property: "isVisible" },
				{ kind: "list", label: "Texture", property: "cellRef", search: true, items: listItems, when: hasAtlas },
				{ kind: "list", label: "Texture", property: "cellIndex", search: true, items: listItems, when: (sprite) => !hasAtlas(sprite) },
				{ kind: "color", label: "Color", property: "color" },
			],
		},
		{
			kind: "section",
			title: "Animations",
			rows: (sprite) => [...getAnimations(sprite).map((animation) => getAnimationRow(sprite, animation)), addRow],
		},
	],
};
