/*
 * Builds a ragdoll in its editor, saves it, and lets a script use it in a running game. The tests
 * share one window and one project and have to run in order: the first makes and saves the asset,
 * the second changes it and throws the changes away, the third renames its model, and the last
 * plays with the saved file. The models are generated in the setup. What the physics does is
 * judged by screenshots of the canvas in the editor, and in the game by what a script logs.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TransformNode } from "korvale";
import sharp from "sharp";
import { afterEach, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { letterAsGlb } from "./support/letter-f.ts";
import { makeCharacter } from "./support/make-character.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let browser: AssetsBrowser;
let viewport: Viewport;

const asset = (name: string) => join(editor.projectFolder, "assets", name);

beforeAll(async () => {
	editor = await openFixture("every-kind", { trust: true });
	browser = new AssetsBrowser(editor);
	viewport = await Viewport.of(editor);
	await editor.sees("Scene loaded and editor is ready.");
	await viewport.editor.evaluate((editor) => editor.setState({ enableExperimentalFeatures: true }));
	// The bones carry the prefix that the Mixamo template's entries use, as in "mixamorig:Hips".
	writeFileSync(asset("human.glb"), makeCharacter({ armsDown: 90, hasArmature: true, hasSecondSkeleton: true, prefix: "mixamorig:" }));
	// It has a skeleton, so it is accepted as a model, but with the prefix "x" its bones don't
	// match a ragdoll made for the other one.
	writeFileSync(asset("stranger.glb"), makeCharacter({ prefix: "x" }));
	// Three files that must be refused, each for its own reason: this is no model inside, the next
	// is of the wrong type, and the letter is a real model without a skeleton.
	writeFileSync(asset("stone.glb"), "no model");
	writeFileSync(asset("old.txt"), "of another kind");
	const image = { create: { width: 4, height: 4, channels: 3 as const, background: "red" } };
	writeFileSync(asset("letter.glb"), letterAsGlb(await sharp(image).png().toBuffer()));
	await browser.browse("assets");
	await browser.choose("Add", "Ragdoll");
	await browser.cell("New Ragdoll.ragdoll").dblclick();
}, 120_000);

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		// The console's messages and a picture are kept for a failed test, since the window is
		// shared and the next test changes it.
		console.log(await viewport.editor.evaluate(({ layout }) => layout.console.getEntriesSince(0).map(({ message }) => message)));
		await editor.screenshot(task.name);
	}
});

const entries = () => editor.page.getByRole("listbox", { name: "Configuration" }).getByRole("option");
const zone = () => editor.page.getByText("No asset assigned.").filter({ visible: true });
/**
 * The canvas that comes last in the page is taken for the ragdoll's. As base64 text, two pictures
 * can be compared with ===.
 */
const image = async () => (await editor.page.locator("canvas").last().screenshot()).toString("base64");
/** How bright it is where the head of a standing character is. */
async function lookAtHead(): Promise<number> {
	const image = sharp(await editor.page.locator("canvas").last().screenshot());
	const { width, height } = await image.metadata();
	// One pixel is cut out, 49% across and 17% down: in a picture of 1000 by 600 that is 490, 102.
	// The first raw value is its red channel, from 0 to 255, which serves as the brightness.
	const [brightness] = await image
		.extract({ left: Math.round(width * 0.49), top: Math.round(height * 0.17), width: 1, height: 1 })
		.raw()
		.toBuffer();
	return brightness!;
}
const toggleFall = () => editor.click("Apply and preview Ragdoll");
const save = () =>
	editor.tells("Ragdoll saved successfully.", () =>
		editor.click(editor.page.getByRole("toolbar", { name: "Ragdoll" }).getByRole("menuitem", { name: "File" }), "Save"),
	);

/** The light character and the orange lines of its bodies: until their shaders are made neither shows. */
async function isDrawn(): Promise<boolean> {
	// The channels are red, green and blue. Orange has little blue, so lines without the character
	// wouldn't pass the second condition.
	const { channels } = await sharp(await editor.page.locator("canvas").last().screenshot()).stats();
	return channels[0]!.max > 230 && channels[2]!.max > 190;
}

async function whenStill(): Promise<string> {
	// An empty canvas is still, too, so without this wait two blank pictures would count as rest.
	await expect.poll(isDrawn, { timeout: 60_000 }).toBe(true);
	let last = "";
	// The left side is read before the new picture is assigned, so each poll compares the previous
	// picture with the present one. The first compares with "" and fails; rest therefore takes at
	// least two equal pictures, a second apart.
	await expect.poll(async () => last === (last = await image()), { interval: 1000 }).toBe(true);
	return last;
}

test("a character gets bodies, falls, stands up again, and is saved; wrong models say what is wrong", async () => {
	for (const [name, told] of [
		["old.txt", "is not a 3d model"],
		["stone.glb", "An error occurred while loading the asset"],
		["letter.glb", "the model has no skeleton"],
	]) {
		await editor.drop(zone(), "assets", asset(name!));
		await editor.sees(new RegExp(told!));
		await editor.click("Continue");
		// A refused model leaves the drop zone as it was, ready for the next file.
		await zone().waitFor();
	}
	await editor.drop(zone(), "assets", asset("human.glb"));
	await editor.click("Mixamo template");
	await expect.poll(() => entries().allTextContents()).toEqual(["Pelvis", "Torso", "Head", "Arms", "Forearms", "Up Legs", "Legs", "Feet"]);
	const standing = await whenStill();
	// Nothing keeps the CPU busy while it stands, nor a wheel that turns unseen.
	await viewport.rests();
	await expect.poll(() => editor.page.evaluate(() => document.getAnimations().length)).toBe(0);
	// The brightness is taken while the character stands. When the head leaves that spot the
	// background shows there, lighter or darker, hence the absolute difference.
	const head = await lookAtHead();
	await toggleFall();
	await expect.poll(async () => Math.abs((await lookAtHead()) - head), { timeout: 60_000 }).toBeGreaterThan(20);
	await whenStill();
	await editor.screenshot("ragdoll-down");
	await toggleFall();
	// Standing up has to restore the very same picture, not just a similar pose.
	await expect.poll(image).toBe(standing);
	// The fifth entry, "Forearms".
	await entries().nth(4).click();
	await editor.screenshot("ragdoll");
	await save();
	// Read from the disk, so this checks what was written and not what the editor holds. One item
	// is saved for each of the eight entries of the template.
	const saved = editor.readJson<{ runtimeConfiguration: object[] }>("assets/New Ragdoll.ragdoll");
	expect(saved).toMatchObject({ assetRelativePath: "assets/human.glb", scalingFactor: 100, skeletonName: "Skeleton" });
	expect(saved.runtimeConfiguration).toHaveLength(8);
});

test("entries are added, edited, reordered and removed by hand, and the console names bad ones", async () => {
	const standing = await whenStill();
	const dot = editor.page.locator(".flexlayout__tab_button").filter({ hasText: "Ragdoll" }).getByTitle("Unsaved changes");
	// The mark must be gone first; otherwise one left from before would pass for the effect of
	// adding an entry.
	await dot.waitFor({ state: "detached" });
	await editor.click("Add configuration");
	await dot.waitFor();
	expect(await entries().allTextContents()).toContain("Configuration 9");
	await editor.type("Width", "80");
	// The new ninth entry stands for the hips, which already have a body from the template.
	await editor.sees(/"Configuration 9": the bone "mixamorig:Hips" has a body already/);
	// Index 2 is "Head", the name in the warning about mass below. Its new height must show in the
	// picture.
	await entries().nth(2).click();
	await editor.type("Height", "120");
	await expect.poll(image).not.toBe(standing);
	await editor.type("Mass", "0");
	await editor.sees(/"Head": a body without mass can't fall/);
	// Dropped on the first entry, the ninth lands below it and not above, so it is at index 1
	// afterwards and is removed from there.
	await editor.drag(entries().nth(8), entries().nth(0));
	await expect.poll(async () => (await entries().allTextContents()).slice(0, 3)).toEqual(["Pelvis", "Configuration 9", "Torso"]);
	await entries().nth(1).click();
	await editor.click("Remove configuration");
	expect(await entries().count()).toBe(8);
	// Here an undo doesn't mean the scene, whether by key or by menu.
	await editor.click("Add", "Box Mesh");
	const box = editor.page.getByTestId("graph").getByRole("treeitem", { name: "New Box", exact: true });
	await box.waitFor();
	await entries().first().click();
	// With the focus in the ragdoll's list the key mustn't take back the box. Only after the click
	// on the box in the graph does the same key remove it.
	await editor.keys("Control+z");
	await editor.click("Edit");
	expect(await editor.page.getByRole("menuitem", { name: "Undo", exact: true }).isDisabled()).toBe(true);
	await editor.keys("Escape");
	await box.click();
	await editor.keys("Control+z");
	await expect.poll(() => box.count()).toBe(0);
	// Nothing of it is in the file, and its tab asks.
	const tab = editor.page.locator(".flexlayout__tab_button").filter({ hasText: "Ragdoll Editor" });
	// Declining to save keeps the file as the first test left it, with eight entries, and the next
	// test counts on that.
	await editor.click(tab.getByTitle("Close"), "Don't Save");
	await expect.poll(() => tab.count()).toBe(0);
});

test("a model that was renamed is found, and one that is gone makes room for another", async () => {
	await browser.cell("New Ragdoll.ragdoll").dblclick();
	await expect.poll(() => entries().count()).toBe(8);
	await browser.rename("human.glb", "person.glb");
	await browser.cell("person.glb").waitFor();
	// The tab hears of it a moment later.
	const saveAndRead = async () => {
		// Each poll saves anew. A save made before the tab has heard of the rename writes the old
		// path, and reading the file again without saving would never show the new one.
		await save();
		return editor.readJson("assets/New Ragdoll.ragdoll");
	};
	await expect.poll(saveAndRead).toMatchObject({ assetRelativePath: "assets/person.glb" });

	const content = readFileSync(asset("New Ragdoll.ragdoll"), "utf8");
	// A copy of the good ragdoll that points to a model which doesn't exist.
	writeFileSync(asset("lost.ragdoll"), content.replace("person.glb", "gone.glb"));
	await browser.cell("lost.ragdoll").dblclick();
	await editor.sees(/An error occurred while loading the asset/);
	await editor.click("Continue");
	await editor.drop(zone(), "assets", asset("stranger.glb"));
	await expect.poll(() => zone().count()).toBe(0);
	// The stranger is taken, which empties the drop zone's place, but the entries kept from the
	// copy name bones it lacks.
	await editor.sees(/there is no bone "mixamorig:Hips"/);
	// The next test runs a game from this same project, so the broken ragdoll is taken out of it.
	rmSync(asset("lost.ragdoll"));
});

test("in a game a script lets a character fall", async () => {
	mkdirSync(join(editor.projectFolder, "src"), { recursive: true });
	// The script logs the head's height at frame 10 and lets go. It then counts frames in a row in
	// which the head moves by less than 0.5: from 40 to 40.3 adds one, from 40 to 41 starts again
	// at 0. At five such frames below 100 it logs again and rises; the limit of 100 keeps a
	// standing character, which is still as well, from counting as fallen.
	writeFileSync(
		join(editor.projectFolder, "src/falls.ts"),
		`import { createRagdoll, type RagdollConfiguration, visibleAsAsset } from "korvale-editor-tools";
		import type { Ragdoll, TransformNode } from "@korvale/core";
		export default class Falls {
			@visibleAsAsset("ragdoll", "Body") body: RagdollConfiguration = null!;
			private ragdoll: Ragdoll = null!;
			private frames = 0;
			private restsFor = 0;
			private height = 0;
			constructor(private readonly node: TransformNode) {}
			onStart() { this.ragdoll = createRagdoll(this.body, this.node); }
			onUpdate() {
				const head = this.ragdoll.skeleton.bones.find(({ name }) => name.endsWith("Head"))!.getTransformNode()!;
				const { y } = head.getAbsolutePosition();
				this.restsFor = Math.abs(y - this.height) < 0.5 ? this.restsFor + 1 : 0;
				this.height = y;
				if (++this.frames === 10) { console.log("head stands at", Math.round(y)); this.ragdoll.fall(); }
				if (y < 100 && this.restsFor === 5) { console.log("head lies at", Math.round(y)); this.ragdoll.rise(); }
			}
		}`,
	);
	// Another model than the one the ragdoll was made with. It has the same bone names, and the
	// script finds bodies for it by the saved configuration.
	writeFileSync(asset("guard.glb"), makeCharacter({ armsDown: 90, hasArmature: true, prefix: "mixamorig:" }));
	await viewport.dropAssets([0, 0, 0], asset("guard.glb"));
	await editor.page.getByTestId("graph").getByRole("treeitem", { name: "guard.glb", exact: true }).waitFor();
	await viewport.editor.evaluate(({ layout }) => {
		const root = layout.preview.scene!.getNodeByName("guard.glb") as TransformNode;
		// Moved away from the middle of the scene, where it was dropped.
		root.position.set(300, 0, 300);
		// The key is the script's field "body", and the value is the asset's path within the
		// project.
		const values = { body: { type: "asset", value: "assets/New Ragdoll.ragdoll" } };
		root.metadata = { ...root.metadata, scripts: [{ _id: "falls", key: "falls.ts", enabled: true, debugOnly: false, values }] };
	});
	// The ground needs a body of its own that doesn't move, or the character would fall through
	// it.
	await editor.select("Ground");
	await editor.click("Inspector");
	const inspector = editor.page.getByTestId("inspector");
	const physics = editor.page.locator("section").filter({ has: editor.page.getByRole("button", { name: "Physics", exact: true }) });
	await physics.getByRole("switch", { name: "Enabled" }).setChecked(true);
	await editor.click(inspector.getByLabel("Motion Type"), editor.page.getByRole("option", { name: "Static", exact: true }));
	await editor.save();
	const play = editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
	// Play stays disabled until the game can be started, which may take a while after the save.
	await expect.poll(() => play.isEnabled(), { timeout: 60_000 }).toBe(true);
	await play.click();
	// Between 150 and 169.
	await editor.sees(/head stands at 1[56]\d/);
	await editor.screenshot("ragdoll-game");
	// From 0 to 69. The end of the line is part of the pattern, so 690 doesn't match, nor does a
	// negative height, which would mean a fall through the ground.
	await editor.sees(/head lies at [1-6]?\d$/);
	expect(editor.application.output).not.toMatch(/Page error/);
});
