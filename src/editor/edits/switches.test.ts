import { MeshBuilder } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import { expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { hasUnsavedEdits, onEditedObservable } from "../../tools/undoredo.ts";
import { toggleEnabled, toggleMenu } from "./switches.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("a menu that is switched off for the view leaves nothing to save, a mesh does", () => {
	const { editor, scene } = createSelectingEditor();
	const { layer } = AdvancedDynamicTexture.CreateFullscreenUI("menu", true, scene);
	const hear = vi.fn();
	onEditedObservable.add(hear);
	toggleMenu(layer);
	expect([layer.isEnabled, hasUnsavedEdits(), hear.mock.calls.length], "the tree is to show it").toEqual([false, false, 1]);
	toggleEnabled(editor, MeshBuilder.CreateBox("box", {}, scene));
	expect(hasUnsavedEdits()).toBe(true);
});
