import { MeshBuilder, PointLight, ShadowGenerator, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { followEdits } from "./followers.ts";
import { renameObject } from "./rename.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("shadows of a light that has come keep to its range, and no map is drawn anew for a new name", () => {
	const frames: (() => void)[] = [];
	vi.stubGlobal("requestAnimationFrame", (frame: () => void) => frames.push(frame));
	const { editor, scene } = createSelectingEditor();
	Object.assign(editor.layout.graph, { refresh() {} });
	Object.assign(editor.layout.inspector, { state: { editedObject: null } });
	Object.assign(editor.layout, { animations: { refresh() {} } });
	followEdits(editor);
	const [near, far] = [5, 50].map((distance) => {
		const box = MeshBuilder.CreateBox("box", {}, scene);
		box.position.x = distance;
		return box;
	});
	const light = new PointLight("lamp", Vector3.Zero(), scene);
	light.range = 10;
	const map = new ShadowGenerator(64, light).getShadowMap()!;
	map.refreshRate = 0;
	const { refreshVersion } = map;

	renameObject(near!, "crate");
	expect(frames).toHaveLength(1);
	frames[0]!();
	expect([near, far].map((mesh) => map.renderListPredicate?.(mesh!))).toEqual([true, false]);
	expect(map.refreshVersion).toBe(refreshVersion);
});
