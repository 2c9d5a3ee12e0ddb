import type { CameraEffect, PlainRecord, Scene } from "korvale";
import type { EditedEffect, EffectSlot } from "../../../../../tools/rendering/camera-effects.ts";
import { on, type PartRow, type RowsOf } from "../../../../fields/row-kinds.ts";
import { SwitchedOff } from "../../../../fields/switched-off.ts";

type ShownSlot<E extends CameraEffect> = EffectSlot<E> & { isPlaying: boolean };

/**
 * Rows for one effect of the viewport's camera: the switch "Enabled", and all others while the effect exists. While a game runs,
 * they edit the effect of its camera, and the switch is disabled.
 *
 *     { kind: "section", title: "SSAO2", rows: [effectRows(ssao2, [{ kind: "number", … }])] }
 */
export function effectRows<E extends CameraEffect>(edited: Pick<EditedEffect<E>, "slotOf">, rows: RowsOf<E>): PartRow<Scene> {
	const switchedOff = new SwitchedOff<PlainRecord>();
	return on<Scene, ShownSlot<E>>(
		({ activeCamera }, editor) =>
			activeCamera && Object.assign(edited.slotOf(activeCamera), { isPlaying: activeCamera.getScene() !== editor.layout.preview.scene }),
		[
			{
				kind: "switch",
				label: "Enabled",
				property: "effect",
				disabled: ({ isPlaying }) => isPlaying,
				// The switch edits the effect object itself, so that undo restores the same one.
				convert: (slot) => switchedOff.convert({ owner: slot.owner, find: () => slot.effect, read: slot.serialize, make: slot.make }),
			},
			on(({ effect }) => effect, rows),
		],
	);
}

/** Whole sections that only show while the effect is there. */
export function effectSections<E extends CameraEffect>(edited: Pick<EditedEffect<E>, "slotOf">, sections: RowsOf<E>): PartRow<Scene> {
	return on(({ activeCamera }: Scene) => activeCamera && edited.slotOf(activeCamera).effect, sections);
}
