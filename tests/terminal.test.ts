import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";

const isRunning = (id: number) => {
	try {
		return process.kill(id, 0);
	} catch {
		return false;
	}
};

test("the terminal is the user's shell in the project's folder: it takes every key, fills its panel and ends with its project", async () => {
	const editor = await openFixture("empty", { trust: true });
	const viewport = await Viewport.of(editor);
	const { application, page } = editor;
	await editor.click("Add", "Box Mesh");

	/** Types a line and waits for what it writes into a file of the shell's folder. */
	const answer = async (line: string, folder = editor.projectFolder) => {
		const file = join(folder, `${crypto.randomUUID()}.txt`);
		// At once, as it is pasted.
		await page.keyboard.insertText(`(${line}) > ${file}.part; mv ${file}.part ${file}`);
		await editor.keys("Enter");
		await expect.poll(() => existsSync(file)).toBe(true);
		return readFileSync(file, "utf8").trim();
	};
	/** A program that goes on until a key ends it, and has the keys when this comes back. */
	const sleep = async () => {
		const mark = join(editor.projectFolder, `${crypto.randomUUID()}.txt`);
		await page.keyboard.type(`sh -c 'touch ${mark}; exec sleep 500'\n`);
		await expect.poll(() => existsSync(mark)).toBe(true);
	};
	const size = async () => (await answer("stty size")).split(" ").map(Number) as [number, number];

	await editor.click("Terminal");
	const area = page.getByTestId("terminal");
	await area.locator("textarea").waitFor({ state: "attached" });
	await editor.click("Console");
	await editor.click("Terminal");
	expect(await answer("pwd")).toBe(editor.projectFolder);
	// A shell that has ended is replaced by the next key.
	await page.keyboard.type("exit\n");
	const again = join(editor.projectFolder, "again");
	const typeAgain = async () => {
		await page.keyboard.type(`\ntouch ${again}\n`);
		return existsSync(again);
	};
	await expect.poll(typeAgain, { interval: 500 }).toBe(true);
	// Where the cursor stands behind an emoji.
	expect(await answer("printf '\\U1F600\\e[6n' > /dev/tty; IFS=';' read -rsdR _ column; echo $column")).toBe("3");

	// Keys that mean something to the scene elsewhere.
	await sleep();
	await editor.keys("Control+C");
	await page.keyboard.type("cat > typed\nfrom the user\n");
	const typed = join(editor.projectFolder, "typed");
	await expect.poll(() => existsSync(typed) && readFileSync(typed, "utf8")).toBe("from the user\n");
	await editor.keys("Control+D", "Delete", "Control+R", "Control+C");
	await sleep();
	await editor.keys("Control+Z");
	expect(await answer("cat typed; jobs")).toContain("from the user");
	await page.keyboard.type("kill %1\n");
	const box = page.getByRole("treeitem", { name: "New Box" });
	expect(await box.count()).toBe(1);
	expect(await viewport.editor.evaluate(({ layout }) => layout.preview.scene!.meshes.length)).toBeGreaterThan(0);

	// The one key that leads out.
	await editor.keys("F6", "Delete");
	await box.waitFor({ state: "detached" });
	await editor.keys("Control+Z");
	await box.waitFor();
	await area.click();

	// The panel grows while another tab is in front of it.
	const [rows, columns] = await size();
	await editor.click("Console");
	await page.setViewportSize({ width: 1500, height: 900 });
	await editor.click("Terminal");
	await area.click();
	await expect.poll(async () => (await size())[1]).toBeGreaterThan(columns);
	expect((await size())[0]).toBeGreaterThan(rows);
	await page.keyboard.type("clear; printf '\\e[31mred \\e[42mgreen\\e[0m \\u65e5\\u672c|\\n'\n");
	await editor.screenshot("terminal");

	// The browser's own menu copies and pastes.
	const isOffered = page.evaluate(
		() =>
			new Promise((resolve) => {
				window.addEventListener("contextmenu", (event) => setTimeout(() => resolve(!event.defaultPrevented)), { once: true });
			}),
	);
	await area.click({ button: "right" });
	expect(await isOffered).toBe(true);

	// The browser of the user opens links, not the editor's own.
	const opened = join(application.folder, "opened");
	writeFileSync(join(application.dialogs.programs, "xdg-open"), `#!/bin/sh\necho "$1" >> "${opened}"\n`, { mode: 0o755 });
	await page.keyboard.type("clear; printf '\\e]8;;%s\\e\\\\%s\\e]8;;\\e\\\\\\n' file:///etc/passwd a-file https://x.org/a a-page\n");
	for (const link of ["a-file", "a-page"]) {
		await area.getByText(link, { exact: true }).last().click({ force: true }); // the screen lies above its text
	}
	await expect.poll(() => existsSync(opened) && readFileSync(opened, "utf8")).toBe("https://x.org/a\n");

	const shell = Number(await answer("echo $$"));
	const other = application.copyFixture("every-kind");
	const asked = application.dialogs.answerNext(other);
	await editor.click("File", "Open Project");
	await asked;
	await editor.click("Don't Save");
	await editor.click("Not now");
	await expect.poll(() => isRunning(shell)).toBe(false);
	await editor.click("Terminal");
	// A shell's prompt may run what the settings of a repository name.
	await editor.sees("Project Not Trusted");
	await editor.screenshot("terminal-untrusted");
	expect(await area.count()).toBe(0);
	await editor.click("Trust Project...", "Trust project");
	await area.locator("textarea").waitFor({ state: "attached" });
	await area.click();
	expect(await answer("pwd", join(other, ".."))).toBe(join(other, ".."));
	const second = Number(await answer("echo $$"));
	await page.reload();
	await expect.poll(() => isRunning(second)).toBe(false);
});
