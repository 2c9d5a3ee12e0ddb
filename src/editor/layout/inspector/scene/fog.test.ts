/*
 * Checks the density that `Fog` picks against a real scene, on an engine that draws nothing. In
 * each case `before` is the starting density and `after` the expected one: 0.1 becomes 0.0005,
 * while 0.02 is kept.
 */
import { NullEngine, Scene } from "korvale";
import { expect, test } from "vitest";
import { Fog } from "./fog.ts";

test.each([
	["from none", Scene.FOGMODE_NONE, 0.1, 0.0005],
	["from linear", Scene.FOGMODE_LINEAR, 0.1, 0.0005],
	["with a density of its own", Scene.FOGMODE_NONE, 0.02, 0.02],
	["from the other exponential one", Scene.FOGMODE_EXP2, 0.1, 0.0005],
])("exponential fog lets the scene be seen when it is chosen, and undo restores the former density: %s", (_, fogMode, before, after) => {
	const scene = Object.assign(new Scene(new NullEngine()), { fogMode, fogDensity: before });
	const fog = new Fog(scene);
	// A copy rather than a view of the scene, so it still holds the former pair after the change.
	const first = fog.look;
	fog.look = fog.withMode(Scene.FOGMODE_EXP);
	expect([scene.fogMode, scene.fogDensity]).toEqual([Scene.FOGMODE_EXP, after]);
	fog.look = first;
	expect([scene.fogMode, scene.fogDensity]).toEqual([fogMode, before]);
});
