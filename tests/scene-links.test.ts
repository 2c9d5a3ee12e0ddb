/*
 * Links one scene into another and follows the link through deletion, undo, moving and saving, and
 * then through edits in a second window. The linked scene is a copy of the main one. The first
 * window shows the main scene throughout, and its meshes are asked for again after each save in
 * the second, which shows that the link follows the file. The lamp's icon serves as a sign that
 * the linked scene keeps its place.
 */
import { cpSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { Viewport } from "./support/viewport.ts";
import { TestWindow } from "./support/window.ts";

test("a scene is dropped into another as one thing, edited in a window of its own, and followed", async () => {
	const editor = await openFixture("every-kind");
	const { application, projectFolder } = editor;
	const scene = join(projectFolder, "assets/main.scene");
	const part = join(projectFolder, "assets/part.scene");
	cpSync(scene, part, { recursive: true });
	const viewport = await Viewport.of(editor);
	// The fourth row shows that the scene has been loaded; a count taken earlier would be too low
	// to compare with.
	await editor.page.getByTestId("graph").getByRole("treeitem").nth(3).waitFor();
	const countMeshes = () => viewport.editor.evaluate(({ layout }) => layout.preview.scene!.meshes.length);
	const before = await countMeshes();

	await viewport.dropAssets([0, 0, 0], part);
	const row = editor.page.getByRole("treeitem", { name: "part.scene", exact: true });
	await row.waitFor();
	expect(await countMeshes()).toBeGreaterThan(before);
	await editor.screenshot("scene-link");
	await row.click();
	await editor.keys("Delete");
	// Deleting the one row takes all the linked meshes with it, back to the exact count from
	// before.
	await expect.poll(countMeshes).toBe(before);
	await editor.keys("Control+Z");
	await row.click();
	await editor.type("Position x", "200");
	const listIconsAtLamp = async () => {
		// The link was moved by 200 along x, so its lamp is looked for there. All elements at that
		// point of the page are listed, because others may lie above the icon.
		const place = await viewport.toPage([200, 200, 0]);
		return editor.page.evaluate(({ x, y }) => document.elementsFromPoint(x, y).map(({ ariaLabel }) => ariaLabel), place);
	};
	await expect.poll(listIconsAtLamp).toContain("Lamp");
	await editor.save();
	expect(readdirSync(join(scene, "sceneLinks"))).toHaveLength(1);

	// Kept to show further down that a save in the scene's own window leaves the project file as
	// it is, byte for byte.
	const projectFile = readFileSync(editor.projectFile);
	const browser = new AssetsBrowser(editor);
	await browser.browse("assets");
	await editor.choose(browser.cell("part.scene"), "Edit...");
	const { page } = await application.window("secondary");
	const other = new TestWindow(application, page);
	await Viewport.of(other);
	await page.getByTestId("graph").getByRole("treeitem").nth(3).waitFor();
	await other.click("File");
	// This window belongs to a single scene, so its menu has no entry for opening a project.
	expect(await page.getByRole("menuitem", { name: "Open Project" }).count()).toBe(0);
	await other.keys("Escape");
	await other.click("Add", "Box Mesh");
	await other.screenshot("scene-window");
	await expect.poll(() => page.title()).toMatch(/^●/);
	await editor.click("File", "Generate All Scenes and Assets...");
	// The box isn't saved yet, so the game would get the older state of the linked scene. The
	// first window has to say so about a change made in the other one.
	await editor.sees(/^Not saved, and as last saved in the game: .*part\.scene/);
	await editor.click("Cancel");
	await other.save();
	const hasLinked = (name: string) =>
		viewport.editor.evaluate(
			({ layout }, name) => layout.preview.scene!.meshes.some((mesh) => mesh.name === name && mesh.parent?.name === "part.scene"),
			name,
		);
	await expect.poll(() => hasLinked("New Box")).toBe(true);
	await expect.poll(listIconsAtLamp).toContain("Lamp");
	expect(readFileSync(editor.projectFile)).toEqual(projectFile);

	// Closed at once, the window still saves to the end.
	await other.click("Add", "Sphere Mesh");
	// Listened for before the window is closed, as the event could otherwise pass unseen.
	const closed = page.waitForEvent("close");
	await other.keys("Control+S");
	await other.close();
	await closed;
	const meshes = readdirSync(join(part, "meshes")).map((name) => readFileSync(join(part, "meshes", name), "utf8"));
	// Exactly one file holds the sphere: the save wasn't cut off by the closing, nor done twice
	// under two names.
	expect(meshes.filter((mesh) => mesh.includes("New Sphere"))).toHaveLength(1);
	await expect.poll(() => hasLinked("New Sphere")).toBe(true);
	await expect.poll(listIconsAtLamp).toContain("Lamp");

	// That window didn't offer to open projects; this one goes on doing so.
	const question = application.dialogs.answerNext(null);
	await editor.keys("Control+O");
	expect(await question).toContain("--title=Open Project");
});
