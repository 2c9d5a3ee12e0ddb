/*
 * Drives one editor window through removing, replacing, exporting and dropping the material of the
 * mesh "Sphere", and checks both what the inspector shows and what lands in the project's files.
 * The tests share the window opened in `beforeAll`, so they work on the same scene in turn. The
 * second exports the standard material that the undos at the end of the first bring back.
 */
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;

beforeAll(async () => {
	editor = await openFixture("every-kind");
	await editor.sees("Orbit");
});

/**
 * A function, since `editor` has no value until `beforeAll` has run.
 */
const inspector = () => editor.page.getByTestId("inspector");

test("a mesh loses its material, gets one of the library, and has the first one back after undo", async () => {
	await editor.select("Sphere");
	await inspector().getByRole("button", { name: "Remove", exact: true }).click();
	await editor.page.getByRole("button", { name: "Continue" }).click();
	await inspector().getByRole("button", { name: "Create Material" }).click();
	await editor.page.getByRole("menuitem", { name: "Materials Library" }).click();
	await editor.page.getByRole("menuitem", { name: "Grid Material" }).click();
	await expect.poll(() => inspector().getByText("GridMaterial").count()).toBe(1);
	await editor.screenshot("materials-grid");
	// One undo for the new material and one for the removal before it.
	await editor.keys("Control+z");
	await editor.keys("Control+z");
	await expect.poll(() => inspector().getByText("StandardMaterial").count()).toBe(1);
	await editor.screenshot("materials-standard");
});

test("a material that was exported dresses a mesh again, also when it is dropped among other files", async () => {
	const assets = join(editor.projectFolder, "assets");
	await editor.select("Sphere");
	const exportTo = async (file: string, answer?: string) => {
		// The reply is set up before the click that opens the dialog. Awaiting it afterwards gives
		// what was asked.
		const asked = editor.application.dialogs.answerNext(join(assets, file));
		await editor.tells("Material exported successfully!", async () => {
			await inspector().getByRole("button", { name: "Export...", exact: true }).click();
			answer && (await editor.page.getByRole("button", { name: answer }).click());
		});
		expect(await asked).toContain("Export Material");
	};
	await exportTo("paint.material");
	const { uniqueId, name } = editor.readJson("assets/paint.material");
	expect([uniqueId, name]).toEqual([expect.any(Number), "Paint"]);

	// Another file is another material, and the first one goes on following the scene if the user wants it.
	await editor.type(inspector().getByLabel("Alpha", { exact: true }), "0.5");
	await exportTo("other.material", 'Still "paint.material"');
	await editor.save();
	// Saving the scene wrote the new alpha here, although the last export went to the other file.
	expect(editor.readJson("assets/paint.material")).toMatchObject({ uniqueId, alpha: 0.5 });
	const other = editor.readJson("assets/other.material");
	expect([other.name, other.alpha, other.uniqueId === uniqueId]).toEqual(["Paint", 0.5, false]);
	await exportTo("paint.material");
	expect(editor.readJson("assets/paint.material").uniqueId).toBe(uniqueId);
	await inspector().getByRole("button", { name: "Remove", exact: true }).click();
	await editor.page.getByRole("button", { name: "Continue" }).click();
	// The image comes first, so the drop has to pick the material out.
	await editor.drop(editor.page.getByTestId("material-drop"), "assets", join(assets, "wood.png"), join(assets, "paint.material"));
	await expect.poll(() => inspector().getByText("StandardMaterial").count()).toBe(1);
});
