/*
 * Takes the generate dialog through four runs: a plain one, an upload without credentials, an
 * upload to a local private storage, and one that is stopped halfway. The runs depend on their
 * order, because the dialog keeps its ticked options from one to the next. Results are checked in
 * the project folder, in the messages of the editor and in the list of running processes.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { account, startStorage } from "./support/storage.ts";
import { Viewport } from "./support/viewport.ts";

test("one dialog generates the whole project, says what is missing, and only its buttons close it or end its work", async () => {
	const editor = await openFixture("every-kind");
	const { page, projectFolder } = editor;
	const viewport = await Viewport.of(editor);
	// Counted from zero, so this waits for the fourth row as a sign that the scene is loaded.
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
	// Other entries may be there as well; these three must be.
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

	// Many storages keep new files to themselves.
	const url = await startStorage(join(editor.application.folder, "storage"), { isPrivate: true });
	// The names get the prefix SPACE_ when they are written. SPACE_ACL is left out on purpose of
	// the message expected below, which asks for it.
	const values = { REGION: account.region, KEY: account.key, SECRET: account.secret, END_POINT: url, ROOT_KEY: "games/first" };
	writeFileSync(
		join(projectFolder, ".env"),
		Object.entries(values)
			.map(([name, value]) => `SPACE_${name}=${value}\n`)
			.join(""),
	);
	await editor.click("File", "Generate All Scenes and Assets...", "Next");
	await editor.sees("Completed");
	await editor.click("Close");
	await editor.sees(/players may not be able to open the game.*SPACE_ACL=public-read/);

	// An image takes for ever, until the user has had enough.
	const program = join(editor.application.folder, "compress");
	const started = join(editor.application.folder, "compressing");
	// The script notes its process id, and exec lets sleep take over that same id. Without exec,
	// sleep would be a child with an id that the check below does not know. Appending keeps the
	// ids of several programs started side by side.
	writeFileSync(program, `#!/bin/sh\necho $$ >> "${started}"\nexec sleep 600\n`);
	chmodSync(program, 0o755);
	await viewport.editor.evaluate((editor, program) => {
		localStorage.setItem("editor-compressed-textures-cli-path", program);
		editor.setState({ compressedTexturesEnabled: true });
	}, program);
	// The upload is still ticked from the run before, so this click turns it off.
	await editor.click("File", "Generate All Scenes and Assets...", "Upload to S3", "Next");
	// Stop is worth testing only once a program is really running.
	await expect.poll(() => existsSync(started)).toBe(true);
	await editor.click("Stop");
	await editor.sees("Canceled");
	const programs = readFileSync(started, "utf8").trim().split("\n");
	// On Linux a process has a folder under /proc as long as it exists, so an empty list means
	// that all noted programs have ended.
	await expect.poll(() => programs.filter((id) => existsSync(`/proc/${id}`))).toEqual([]);
	// After a canceled run, too, the preview has to draw the scene again.
	await expect.poll(() => viewport.editor.evaluate(({ layout }) => layout.preview.renderScene)).toBe(true);
});
