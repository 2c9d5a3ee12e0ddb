import { MeshBuilder, PreparePicking, StandardMaterial } from "korvale";
import { expect, onTestFinished, test, vi } from "vitest";
import { createSceneEditor } from "../../../../../tests/support/scene-editor.ts";
import { clearUndoRedo, undo } from "../../../../tools/undoredo.ts";
import type { Editor } from "../../../main.tsx";
import { DecalPainter } from "./painter.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

test("the decal that follows the pointer goes with the release of the key, so that undo shows what it has removed", async () => {
	clearUndoRedo();
	vi.stubGlobal("window", new EventTarget());
	onTestFinished(() => void vi.unstubAllGlobals());
	const { editor, scene } = createSceneEditor();
	scene.activeCamera!.position.z = -500;
	await PreparePicking([MeshBuilder.CreatePlane("wall", { size: 2000 }, scene)]);
	const canvas = new EventTarget();
	Object.assign(editor.layout.preview, { canvas, claimPointer: () => () => {} });
	const painter = new DecalPainter(editor as Editor); // the members that it uses
	painter.material = new StandardMaterial("paint", scene);
	const send = (target: EventTarget, type: string, ctrlKey: boolean) =>
		target.dispatchEvent(Object.assign(new Event(type), { ctrlKey, button: 0, clientX: 10, clientY: 10 }));
	const count = () => scene.meshes.length - 1;

	send(window, "keydown", true);
	send(canvas, "pointermove", true);
	expect(count()).toBe(1);
	send(canvas, "pointerdown", true);
	send(canvas, "pointerup", true);
	send(canvas, "pointermove", true);
	expect(count()).toBe(2);
	send(window, "keyup", false);
	expect(count()).toBe(1);
	undo();
	expect(count()).toBe(0);
});
