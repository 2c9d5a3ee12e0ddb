/*
 * Checks the interface scale during a drawing without helpers, and its reset afterwards.
 */
import { NullEngine, Scene } from "korvale";
import { expect, test, vi } from "vitest";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

const { drawWithoutHelpers } = await import("./screenshot.ts");

test("captions have the same share of all large pictures, and their own size in small ones", () => {
	const scene = new Scene(new NullEngine());
	const engine = scene.getEngine();
	const scales = [360, 1080, 2160].map((height) => drawWithoutHelpers(scene, { width: 100, height }, () => engine.interfaceScale));
	// 360 / 1080 is below 1 and is raised to 1; 2160 / 1080 gives 2. The last value is read after
	// the drawings, hence null.
	expect([...scales, engine.interfaceScale]).toEqual([1, 1, 2, null]);
});
