/*
 * Checks the averages of PerfCounter against fixed times, and that SceneInstrumentation counts
 * only what is switched on and stops when disposed.
 */
import { expect, test } from "vitest";
import { FreeCamera } from "../cameras/freeCamera.ts";
import { NullEngine } from "../engine/nullEngine.ts";
import { Vector3 } from "../maths/vector3.ts";
import { Scene } from "../scene/scene.ts";
import { PerfCounter, SceneInstrumentation } from "./index.ts";

test("a counter gives the last value, the last second's mean and the whole mean", () => {
	const counter = new PerfCounter();
	for (const [time, value] of [
		[0, 4],
		[500, 10],
		[1000, 20],
		[1100, 50],
	] as const) {
		// The first value closes a window at once, at time 0. At 1000 the next one closes with 10
		// and 20, mean 15; 50 waits in an open window. The whole mean is 84 / 4 = 21.
		counter.add(value, time);
	}
	expect([counter.current, counter.lastSecAverage, counter.average]).toEqual([50, 15, 21]);
});

test("only what is switched on is timed", () => {
	const scene = new Scene(new NullEngine());
	new FreeCamera("camera", Vector3.Zero(), scene);
	const instrumentation = new SceneInstrumentation(scene);
	instrumentation.captureFrameTime = true;
	instrumentation.captureInterFrameTime = true;
	scene.onBeforeRenderObservable.add(() => {
		// Keeps the frame busy for 2 ms, so that its measured time has a known lower bound.
		for (const end = performance.now() + 2; performance.now() < end; );
	});
	scene.render();
	scene.render();
	expect(instrumentation.frameTimeCounter.count).toBe(2);
	expect(instrumentation.frameTimeCounter.current).toBeGreaterThanOrEqual(2);
	// Two frames have one gap between them.
	expect(instrumentation.interFrameTimeCounter.count).toBe(1);
	expect(instrumentation.renderTimeCounter.count).toBe(0);
	instrumentation.dispose();
	scene.render();
	expect(instrumentation.frameTimeCounter.count).toBe(2);
});
