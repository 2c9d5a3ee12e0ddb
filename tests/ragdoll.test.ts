import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { makeCharacter } from "./support/make-character.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let browser: AssetsBrowser;

beforeAll(async () => {
	editor = await openFixture("empty");
	browser = new AssetsBrowser(editor);
	await (await Viewport.of(editor)).editor.evaluate((editor) => editor.setState({ enableExperimentalFeatures: true }));
	await browser.cell("assets").waitFor();
	writeFileSync(join(editor.projectFolder, "assets/human.glb"), makeCharacter({ armsDown: 90, hasArmature: true, prefix: "mixamorig:" }));
	writeFileSync(join(editor.projectFolder, "assets/stone.glb"), "no model");
}, 120_000);

const entries = () => editor.page.getByRole("listbox", { name: "Configuration" }).getByRole("option");

const picture = async () => (await editor.page.locator("canvas").last().screenshot()).toString("base64");
const toggleFall = () => editor.click("Apply and preview Ragdoll");

async function whenStill(): Promise<string> {
	let last = "";
	await expect.poll(async () => last === (last = await picture()), { interval: 1000 }).toBe(true);
	return last;
}

test("a character gets bodies, falls, stands up again, and is saved", async () => {
	await browser.browse("assets");
	await browser.choose("Add", "Ragdoll");
	await browser.cell("New Ragdoll.ragdoll").dblclick();
	const zone = editor.page.getByText("No asset assigned.");
	await editor.drop(zone, "assets", join(editor.projectFolder, "assets/stone.glb"));
	await editor.sees("An error occurred while loading the asset");
	await editor.click("Continue");
	await editor.drop(zone, "assets", join(editor.projectFolder, "assets/human.glb"));
	await editor.click("Mixamo template");
	await expect.poll(() => entries().allTextContents()).toEqual(["Pelvis", "Torso", "Head", "Arms", "Forearms", "Up Legs", "Legs", "Feet"]);
	await toggleFall();
	await toggleFall();
	const standing = await whenStill();
	await toggleFall();
	await expect.poll(picture).not.toBe(standing);
	await toggleFall();
	await expect.poll(picture).toBe(standing);
	await entries().nth(4).click();
	await editor.screenshot("ragdoll");
	await editor.click(editor.page.getByRole("menuitem", { name: "File" }).last(), "Save");
	await editor.sees("Ragdoll saved successfully.");
	const saved = editor.readJson<{ runtimeConfiguration: object[] }>("assets/New Ragdoll.ragdoll");
	expect(saved).toMatchObject({ assetRelativePath: "assets/human.glb", scalingFactor: 100, skeletonName: "Skeleton" });
	expect(saved.runtimeConfiguration).toHaveLength(8);
});
