/*
 * Compares a cinematic's position with that of its audible music inside a page, after disturbances
 * or a late permission to sound; each test opens its own game.
 */
import { expect, test } from "vitest";
import { listen, makeRise } from "../../../../tests/support/ears.ts";
import { openTestPage } from "../../../../tests/support/test-page.ts";

async function openGame(isSoundAllowed: boolean) {
	const game = await openTestPage<typeof import("./music.page.ts")>("packages/korvale-editor-tools/src/cinematic/music.page.ts");
	await listen(game.page);
	// The 60 must equal `seconds` in the page, which multiplies loudness by it: 0.5 means second
	// 30.
	await game.call("openGame", `data:audio/wav;base64,${makeRise(60).toString("base64")}`, isSoundAllowed);
	// One answer is false below 0.1 s or if any of ten frames is over 50 ms off, hence the
	// polling.
	const isInStep = (when: string) => expect.poll(() => game.call("isInStep"), { message: when, timeout: 15_000 }).toBe(true);
	return { ...game, isInStep };
}

test("the music of a cinematic stays in sync with it, and isn't started anew while it does", async () => {
	const game = await openGame(true);
	await game.isInStep("at its start");
	await game.call("pause", 500);
	await game.isInStep("after a pause");
	await game.call("keepBusy", 2500);
	await game.isInStep("after the page was busy");
	await game.call("hide", 2500);
	await game.isInStep("after the page was hidden");
	// Four times by what has happened here, and perhaps when the machine was busy.
	expect(await game.call("countStarts")).toBeLessThan(10);
	await game.close();
});

test("music that may sound only after a click joins the cinematic where it has come by then", async () => {
	const game = await openGame(false);
	// Past 1 s, music begun from its start would miss the 50 ms tolerance.
	await expect.poll(() => game.call("getCinematicTime"), { timeout: 15_000 }).toBeGreaterThan(1);
	// The page's replaced `resume` only works during a `pointerdown`.
	await game.page.mouse.click(5, 5);
	await game.isInStep("after the click");
	await game.close();
});
