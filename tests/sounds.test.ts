/*
 * Plays sounds in the editor and judges by the levels of the left and right channels whether
 * position, panning, distance, volume and camera take effect. The two levels become one word, and
 * a check polls until the expected word comes, which gives a change time to be heard. The steps
 * build on one another: the node's place, the chosen models and whether the sound still plays
 * carry over from one to the next, so their order matters.
 */
import { cpSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Locator } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { listen, makeTone } from "./support/ears.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
	}
});

test("a sound is heard from where its node stands, as loud as its settings say", { timeout: 120_000 }, async () => {
	editor = await openFixture("empty");
	const viewport = await Viewport.of(editor);
	const { page } = editor;
	const assets = join(editor.projectFolder, "assets");
	cpSync(fileURLToPath(new URL("support/sounds", import.meta.url)), assets, { recursive: true });
	// Written after the copy, so that the generated tone wins over a copied file of the same name.
	writeFileSync(join(assets, "wind.wav"), makeTone());
	const hear = await listen(page);
	/** "left", "right", "both" or "none". */
	const side = async () => {
		const [left, right] = await hear();
		// Silence is ruled out first, since a ratio of tiny levels says nothing. Levels 0.03 and
		// 0.01 give "left", as 0.03 is above 0.015; 0.012 and 0.01 give "both".
		return left + right < 0.005 ? "none" : left > right * 1.5 ? "left" : right > left * 1.5 ? "right" : "both";
	};
	const inspector = page.getByTestId("inspector");
	const set = (label: string, value: number) => editor.type(inspector.getByLabel(label, { exact: true }), String(value));
	const sounds = (expected: string) => expect.poll(side).toBe(expected);

	const play = () => editor.click(inspector.getByRole("button", { name: "Play" }));
	const playSound = async (file: string) => {
		await editor.press(page.getByRole("treeitem", { name: "Scene", exact: true }), { button: "right" });
		await editor.click(page.getByRole("menu").getByRole("menuitem", { name: "Add" }), "Sound Node");
		await editor.drop(page.getByText("No Sound file assigned yet."), "assets", join(assets, file));
		await play();
	};
	// One who stands where the user does and looks the other way.
	await editor.click("Add", "Free Camera");
	await editor.type("Rotation y", String(Number(await viewport.field("Rotation y")) + 180));
	await playSound("wind.wav");
	await expect.poll(side).not.toBe("none");

	// Right and left as the camera sees them.
	const { ahead } = await viewport.view();
	// A quarter turn of the view's direction on the ground: looking along z, ahead is 0, 0, 1 and
	// right becomes 1, 0, so the sound goes to x 300.
	const right = [ahead[2], -ahead[0]];
	await set("Position x", right[0]! * 300);
	await set("Position z", right[1]! * 300);
	await editor.screenshot("sound");
	await sounds("right");
	await set("Position x", right[0]! * -300);
	await set("Position z", right[1]! * -300);
	await sounds("left");
	const choose = async (list: Locator, item: string) => {
		await list.click();
		await page.getByRole("option", { name: item, exact: true }).click();
	};
	for (const [list, item] of [
		["Panning Model", "HRTF"],
		["Distance Model", "Inverse"],
		["Distance Model", "Exponential"],
		["Panning Model", "Equal Power"],
	] as const) {
		await choose(inspector.getByLabel(list), item);
		await sounds("left");
	}
	const cameras = page.getByRole("combobox", { name: "Camera" });
	// The sound stays where it is; only the listener turns round, which swaps the sides.
	await choose(cameras, "New Free Camera");
	await sounds("right");
	await choose(cameras, "camera");
	await sounds("left");
	await choose(inspector.getByLabel("Distance Model"), "Linear");
	// Without Spatial the place no longer counts and both channels are equally loud. The second
	// click further down turns it on again.
	await editor.click("Spatial");
	await sounds("both");
	await set("Volume", 0);
	await sounds("none");
	await set("Volume", 1);
	await editor.click("Spatial");
	// Needs the Linear model chosen above: it fades to nothing at the maximum distance, while the
	// inverse and exponential ones ignore that value.
	await set("Max Distance", 100);
	await sounds("none");
	// What the history or the gizmo changes ends the listening.
	await editor.keys("Control+z");
	await play();
	await sounds("left");
	await editor.click(page.getByRole("radio", { name: "Toggle position gizmo" }));
	await viewport.drawn();
	const [x, y, z] = (await viewport.handle("yGizmo")).center;
	// Straight up, so the sound is still on the left when it is played again.
	await viewport.drag([x, y, z], [x, y + 50, z]);
	await sounds("none");
	await play();
	await sounds("left");
	await editor.click(inspector.getByRole("button", { name: "Stop" }));
	await sounds("none");

	await editor.click("assets/wind.wav");
	await expect.poll(() => page.getByText("wind.wav", { exact: true }).count()).toBeGreaterThan(0);

	// Scenes come and go, and each has a sound that plays.
	for (const file of ["wind.ogg", "wind.mp3", "wind.wav"]) {
		await viewport.reset();
		await playSound(file);
		await expect.poll(side).not.toBe("none");
	}
	const open = () =>
		page.evaluate(
			() => [...(window as unknown as { outputs: Set<AudioContext> }).outputs].filter(({ state }) => state !== "closed").length,
		);
	// The contexts of the scenes that were left must be closed by now; only that of the last sound
	// may remain.
	await expect.poll(open).toBe(1);
	await editor.keys("Delete");
	await sounds("none");
});
