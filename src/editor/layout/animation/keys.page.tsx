import { Animation, type AnimationKey, Color3, Color4, Quaternion, Vector2, Vector3 } from "korvale";
import { getAnimationTypeForObject } from "korvale-editor-tools";
import { createSceneEditor } from "../../../../tests/support/scene-editor.ts";
import type { FieldRow } from "../../fields/row-kinds.ts";
import { editTable } from "../inspector/rows.page.tsx";
import { getKeyRows } from "./key-inspector.tsx";

const values = {
	Number: 1,
	Vector2: new Vector2(1, 2),
	Vector3: new Vector3(1, 2, 3),
	Quaternion: new Quaternion(0, 0, 0, 1),
	Color3: new Color3(0.5, 0.5, 0.5),
	Color4: new Color4(0.5, 0.5, 0.5, 1),
};

/** Edits all that can be edited of a key, for each type of value. Returns the fields, and what went wrong with them. */
export async function editEveryKey(): Promise<{ fields: Record<string, string[]>; faults: string[] }> {
	const { editor } = createSceneEditor();
	const fields: Record<string, string[]> = {};
	const faults: string[] = [];
	for (const [type, value] of Object.entries(values)) {
		const key: AnimationKey = { frame: 30, value };
		const track = new Animation("kite", "kite", 60, getAnimationTypeForObject(value)!);
		track.setKeys([key]);
		let followed = 0;
		const shown = new Set<object>();
		const rows = getKeyRows({ track, key }, () => followed++);
		faults.push(...(await editTable(rows as never, [key], editor, shown)).map((fault) => `${type}: ${fault}`));
		fields[type] = ([...shown] as FieldRow<AnimationKey>[]).map(({ kind, property }) => `${property} (${kind})`);
		// Each edit is made, undone and done again.
		if (followed < fields[type].length * 3) {
			faults.push(`${type}: the scene followed ${followed} times`);
		}
	}
	return { fields, faults };
}
