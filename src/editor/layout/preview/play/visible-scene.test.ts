/*
 * Draws scenes on an engine that needs no display and checks which ones followVisibleScene
 * reports, and in what order.
 */
import { FreeCamera, NullEngine, Scene, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { followVisibleScene } from "./visible-scene.ts";

test("of all scenes of a game, the one that its player sees is followed", () => {
	const engine = new NullEngine();
	const open = () => {
		const scene = new Scene(engine);
		new FreeCamera("camera", Vector3.Zero(), scene);
		return scene;
	};
	const [first, hasty] = [open(), open()];
	const seen: Scene[] = [];
	const end = followVisibleScene(first, (scene) => seen.push(scene));
	const draw = (...scenes: Scene[]) => {
		// A new scene is only watched from the end of its first frame, so the second one reports
		// it.
		for (const _ of ["noticed", "seen"]) {
			engine.beginFrame();
			for (const scene of scenes) {
				scene.render();
			}
			engine.endFrame();
		}
	};
	draw(first);
	const menu = open();
	// A scene that doesn't clear counts as an overlay, even when drawn last.
	menu.autoClear = false;
	draw(first, menu);
	expect(seen).toEqual([]);
	const second = open();
	draw(first, second, menu);
	first.dispose();
	draw(first, second, menu);
	expect(seen).toEqual([second]);
	// Open since before the following began, but reported only once drawn.
	draw(hasty);
	expect(seen).toEqual([second, hasty]);
	end();
	draw(open());
	expect(seen).toEqual([second, hasty]);
});
