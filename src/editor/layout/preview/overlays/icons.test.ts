/*
 * Runs the icons' frame callback by hand, with a clock that only rays advance, to check how the
 * search is split over frames.
 */
import { PointLight, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../../tests/support/scene-editor.ts";
import type { Editor } from "../../../main.tsx";
import { EditorPreviewIcons } from "./icons.tsx";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

test("a frame waits for a few rays to objects with icons, and the next ones for the others", () => {
	const { editor, scene } = createSceneEditor();
	const lamps = Array.from({ length: 5 }, (_, index) => new PointLight(`lamp ${index}`, new Vector3(index, 0, 500), scene));
	let draw = () => {};
	const engine = { isInMainView: true, getRenderWidth: () => 100, runRenderLoop: (frame: () => void) => (draw = frame), wake: vi.fn() };
	Object.assign(editor.layout.preview, { engine, renderScene: true });
	const icons = new EditorPreviewIcons({ editor: editor as Editor, hidden: false });
	// The component is never mounted, so its state is written directly.
	Object.assign(icons, { setState: (state: object) => Object.assign(icons.state, state) });

	let now = 0;
	vi.spyOn(performance, "now").mockImplementation(() => now);
	const ray = vi.spyOn(scene, "pickWithRay").mockImplementation(() => {
		now += 3;
		return { hit: false } as never; // nothing is in the way
	});
	icons.start();
	const rays = [1, 2, 3, 4].map(() => {
		ray.mockClear();
		draw();
		return ray.mock.calls.length;
	});
	// Each ray takes 3 of the 4 milliseconds: a second one starts at 3, a third would start at 6.
	// Five lamps thus need three frames, the first two of which wake the engine for the rest.
	expect(rays).toEqual([2, 2, 1, 0]);
	expect(engine.wake).toHaveBeenCalledTimes(2);
	expect(icons.state.nodes).toEqual(lamps);
});
