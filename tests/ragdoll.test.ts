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
	writeFileSync(join(editor.projectFolder, "assets/human.glb"), makeCharacter({ armsDown: 80, hasArmature: true, prefix: "mixamorig:" }));
	writeFileSync(join(editor.projectFolder, "assets/stone.glb"), "no model");
}, 120_000);

const entries = () => editor.page.getByRole("listbox", { name: "Configuration" }).getByRole("option");

test("a character gets bodies, falls, stands up again, and is saved", async () => {
	await browser.browse("assets");
	await browser.choose("Add", "Ragdoll");
	await browser.cell("New Ragdoll.ragdoll").dblclick();
	const zone = editor.page.getByText("No asset assigned.");
	await editor.drop(zone, "assets", join(editor.projectFolder, "assets/stone.glb"));
	await editor.sees("An error occurred while loading the asset");
	await editor.screenshot("ragdoll-0");
	await editor.keys("Escape");
	await editor.drop(zone, "assets", join(editor.projectFolder, "assets/human.glb"));
	await editor.click("Mixamo template");
	await expect.poll(() => entries().allTextContents()).toEqual(["Pelvis", "Torso", "Head", "Arms", "Forearms", "Up Legs", "Legs", "Feet"]);
	await editor.screenshot("ragdoll-1");
	await editor.click("Apply and preview Ragdoll");
	await new Promise((r) => setTimeout(r, 4000));
	await editor.screenshot("ragdoll-2");
	await editor.click("Apply and preview Ragdoll");
	await entries().nth(4).click();
	await editor.screenshot("ragdoll-3");
	await editor.click(editor.page.getByRole("menuitem", { name: "File" }).last(), "Save");
	await editor.sees("Ragdoll saved successfully.");
	const saved = editor.readJson<{ runtimeConfiguration: object[] }>("assets/New Ragdoll.ragdoll");
	expect(saved).toMatchObject({ assetRelativePath: "assets/human.glb", scalingFactor: 100, skeletonName: "Skeleton" });
	expect(saved.runtimeConfiguration).toHaveLength(8);
});
