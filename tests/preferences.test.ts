/*
 * Walks one window through its preferences, then reopens it to see which of them lasted. The
 * page's root class shows the theme and a localStorage entry the camera settings, so the look and
 * the stored values are checked apart. The second half needs the key and switch set in the first.
 */
import { expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";

test("the user's preferences hold at once and after a restart", async () => {
	const editor = await openFixture("empty");
	const { page } = editor;
	const isDark = () => page.evaluate(() => document.documentElement.classList.contains("dark"));
	const stored = () => page.evaluate(() => JSON.parse(localStorage.getItem("editor-camera-controls") ?? "{}"));
	await Viewport.of(editor);

	await editor.click("Edit", "Preferences...");
	await page.getByRole("combobox", { name: "Theme" }).click();
	await editor.click("Light");
	await expect.poll(isDark).toBe(false);

	await editor.click("Forward: W");
	// Escape ends the wait for a key without binding it, so the button still reads "Forward: W"
	// for the next click.
	await editor.keys("Escape");
	await editor.click("Forward: W");
	await editor.keys("i");
	await editor.sees("I");
	const sensitivity = page.getByLabel("Pan Sensitivity");
	await editor.type(sensitivity, "20");
	// 73 is the key code of I, 83 that of S, which was left alone.
	expect(await stored()).toMatchObject({ keysUp: [73], keysDown: [83], panSensitivityMultiplier: 20 });
	await editor.type(sensitivity, "60");
	// A typed 60 isn't taken over: the stored value stays 20.
	expect((await stored()).panSensitivityMultiplier).toBe(20);
	await editor.click("Enable experimental features");
	await editor.screenshot("preferences");
	await editor.click("Close");
	await editor.keys("Control+Z");
	await expect.poll(async () => (await stored()).panSensitivityMultiplier).toBe(10);

	const again = await editor.reopen();
	const viewport = await Viewport.of(again);
	expect(await again.page.evaluate(() => document.documentElement.classList.contains("dark"))).toBe(false);
	expect(await viewport.editor.evaluate(({ state }) => state.enableExperimentalFeatures)).toBe(true);
	const before = (await viewport.view()).position;
	await again.click(await viewport.toPage([0, 0, 0]));
	await again.page.keyboard.down("i");
	await expect.poll(async () => (await viewport.view()).position).not.toEqual(before);
	await again.page.keyboard.up("i");
});
