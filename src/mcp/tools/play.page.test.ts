/*
 * Calls the functions of play.page.ts in one page shared by the tests, and compares what they
 * return.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../tests/support/test-page.ts";

let game: TestPage<typeof import("./play.page.ts")>;

beforeAll(async () => {
	game = await openTestPage<typeof import("./play.page.ts")>("src/mcp/tools/play.page.ts");
});

afterAll(() => game.close());

test("a game in which nothing moves gives its picture, as it shows or in exactly the size asked for", async () => {
	const pixel = [255, 0, 0, 255];
	expect(await game.call("takeScreenshots")).toEqual([
		{ size: [200, 100], pixel },
		{ size: [320, 90], pixel },
	]);
});

test("a picture shows the lights that have just come", async () => {
	// Both are the red channel, 0 to 255, of the top left pixel.
	const [dark, bright] = await game.call("lightUp");
	expect(dark).toBeLessThan(10);
	expect(bright).toBeGreaterThan(100);
});

test("keys and moves carry what scripts of games read", async () => {
	// The last entry is the first move: 10 pixels, with the left button held.
	expect(await game.call("pressKeys")).toEqual([
		["w", "KeyW", 87, 87],
		["Shift", "ShiftLeft", 16, 16],
		[10, 1],
	]);
});
