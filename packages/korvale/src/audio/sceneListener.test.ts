/*
 * Checks the fallback of `place` for a listener without `positionX`: one call for the position,
 * one for both directions.
 */
import { expect, test, vi } from "vitest";
import { NullEngine } from "../engine/nullEngine.ts";
import { Scene } from "../scene/scene.ts";
import { TransformNode } from "../scene/transformNode.ts";
import { SceneListener } from "./sceneListener.ts";

test("sounds are also heard from the camera in browsers whose listener has no values for each axis", () => {
	const ear = new TransformNode("ear", new Scene(new NullEngine()));
	ear.position.set(1, 2, 3);
	const listener = new SceneListener();
	listener.attach(ear);
	const own = { setPosition: vi.fn(), setOrientation: vi.fn() };
	listener.place(own as unknown as AudioListener); // all that Firefox has of one
	expect(own.setPosition).toHaveBeenCalledWith(1, 2, -3);
	// Ahead (0, 0, 1) turns into (0, 0, -1). Negating the 0 in up gives -0, which the matcher
	// distinguishes from 0.
	expect(own.setOrientation).toHaveBeenCalledWith(0, 0, -1, 0, 1, -0);
});
