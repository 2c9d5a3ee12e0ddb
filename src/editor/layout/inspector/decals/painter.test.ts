/*
 * Drives a `DecalPainter` with made-up key and pointer events and checks which meshes the scene
 * then holds. Plain event targets take the place of the canvas and the window, so the painter's
 * own listeners run without a browser. The decal that follows the pointer is in `scene.meshes`
 * just like a placed one, and the counts include both.
 */
import { MeshBuilder, PreparePicking, StandardMaterial } from "korvale";
import { expect, onTestFinished, test, vi } from "vitest";
import { createSceneEditor } from "../../../../../tests/support/scene-editor.ts";
import { clearUndoRedo, undo } from "../../../../tools/undoredo.ts";
import type { Editor } from "../../../main.tsx";
import { DecalPainter } from "./painter.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

/** In front of a wall. */
async function startPainting() {
	clearUndoRedo();
	vi.stubGlobal("window", new EventTarget());
	onTestFinished(() => void vi.unstubAllGlobals());
	const { editor, scene } = createSceneEditor();
	scene.activeCamera!.position.z = -500;
	const wall = MeshBuilder.CreatePlane("wall", { size: 2000 }, scene);
	// Prepared in advance, so that the painter needn't wait and the decal exists as soon as the
	// event returns.
	await PreparePicking([wall]);
	const canvas = new EventTarget();
	Object.assign(editor.layout.preview, { canvas, claimPointer: () => () => {} });
	const painter = new DecalPainter(editor as Editor); // the members that it uses
	painter.material = new StandardMaterial("paint", scene);
	const send = (target: EventTarget, type: string, ctrlKey: boolean) =>
		target.dispatchEvent(Object.assign(new Event(type), { ctrlKey, button: 0, clientX: 10, clientY: 10 }));
	return { scene, canvas, wall, send };
}

test("the decal that follows the pointer goes with the release of the key, so that undo shows what it has removed", async () => {
	const { scene, canvas, send } = await startPainting();
	// Leaves out the wall.
	const count = () => scene.meshes.length - 1;

	send(window, "keydown", true);
	send(canvas, "pointermove", true);
	expect(count()).toBe(1);
	send(canvas, "pointerdown", true);
	send(canvas, "pointerup", true);
	send(canvas, "pointermove", true);
	// One decal is placed and a new one follows the pointer.
	expect(count()).toBe(2);
	send(window, "keyup", false);
	expect(count()).toBe(1);
	undo();
	expect(count()).toBe(0);
});

test("decals lie on what is seen, and not on a coarser mesh that is drawn from afar", async () => {
	const { scene, canvas, wall, send } = await startPainting();
	const coarse = MeshBuilder.CreatePlane("coarse wall", { size: 2000 }, scene);
	coarse.position.z = -100;
	await PreparePicking([coarse]);
	wall.addLODLevel(10_000, coarse);
	send(canvas, "pointermove", true);
	// The wall is at z = 0 and the coarse mesh at -100, nearer to the camera at -500. A decal on
	// the wrong one would be centred near -100.
	expect(scene.meshes.at(-1)!.getBoundingInfo().boundingSphere.centerWorld.z).toBeCloseTo(0, 0);
});
