import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";

test("one dialog generates the whole project, says what is missing, and only its buttons close it", async () => {
	const editor = await openFixture("every-kind");
	const { page, projectFolder } = editor;
	await Viewport.of(editor);
	await editor.page.getByTestId("graph").getByRole("treeitem").nth(3).waitFor();
	const exported = join(projectFolder, "public/scene");
	mkdirSync(join(projectFolder, "src"), { recursive: true });
	writeFileSync(join(projectFolder, "src/turn.ts"), "export function onUpdate() {}");

	await editor.click("File", "Generate All Scenes and Assets...");
	await editor.click("Merge geometries");
	await editor.sees(/unique geometry file/);
	await editor.keys("Escape");
	await editor.click("Next");
	await editor.sees("Completed");
	await editor.screenshot("generate");
	expect(readdirSync(exported)).toEqual(expect.arrayContaining(["assets", "main", "main.korvale"]));
	expect(existsSync(join(exported, "assets/wood.png"))).toBe(true);
	await editor.click("Close");

	// Without credentials nothing is uploaded, and nobody is told that it was.
	await editor.click("File", "Generate All Scenes and Assets...");
	expect(await page.getByRole("checkbox", { name: "Merge geometries" }).isChecked()).toBe(true);
	await editor.click("Upload to S3", "Next");
	await editor.sees("Failed");
	await editor.sees("The project has no .env file with the credentials of the storage.");
	await editor.click("Close");
	await expect.poll(() => page.getByRole("dialog").count()).toBe(0);
});
