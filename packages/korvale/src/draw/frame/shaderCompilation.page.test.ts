import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

test("new meshes appear as they are, and whatever gets the same shader meanwhile stays visible", async () => {
	const page = await openTestPage<typeof import("./shaderCompilation.page.ts")>(
		"packages/korvale/src/draw/frame/shaderCompilation.page.ts",
	);
	for (const [withEffect, isSlow] of [
		[false, false],
		[true, false],
		[false, true],
	] as const) {
		const colors = await page.call("addWhileRunning", withEffect, isSlow);
		expect(colors).toEqual({ previous: ["255,0,0", "0,0,255"], come: ["0,0,0", "0,255,0"] });
	}
	await page.close();
});

test("a scene that was waited for is whole in its first frame", async () => {
	const page = await openTestPage<typeof import("./shaderCompilation.page.ts")>(
		"packages/korvale/src/draw/frame/shaderCompilation.page.ts",
	);
	for (const [withEffect, isRunning] of [
		[false, false],
		[true, false],
		[false, true],
	] as const) {
		expect([withEffect, isRunning, await page.call("waitForScene", withEffect, isRunning)]).toEqual([
			withEffect,
			isRunning,
			"1".repeat(12),
		]);
	}
	await page.close();
});

test("lamps and effects that a game switches on are there in the next frame, without a new shader", async () => {
	const page = await openTestPage<typeof import("./shaderCompilation.page.ts")>(
		"packages/korvale/src/draw/frame/shaderCompilation.page.ts",
	);
	const seen = await page.call("switchInGame");
	expect(Object.entries(seen).filter(([, { built }]) => built > 0)).toEqual([]);
	const { brightness } = seen["nothing"]!;
	for (const [name, look] of Object.entries(seen)) {
		expect(look.brightness > brightness, name).toBe(!/^no/.test(name));
	}
	await page.close();
});
