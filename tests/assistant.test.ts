import { chmodSync, existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { beforeAll, expect, test } from "vitest";
import { TestApplication } from "./support/application.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
const application = new TestApplication();

beforeAll(async () => {
	const programs = join(application.folder, "home/.local/bin");
	mkdirSync(programs, { recursive: true });
	const agent = fileURLToPath(new URL("support/programs/agent.mjs", import.meta.url));
	writeFileSync(join(programs, "claude"), `#!/bin/sh\nexec "${process.execPath}" "${agent}" "$@"\n`);
	chmodSync(join(programs, "claude"), 0o755);
	const projectFile = application.copyFixture("empty");
	await application.start({ args: [projectFile], env: { CLAUDECODE: "1", TERM_PROGRAM: "other", SHELL: "/bin/sh" } });
	editor = await application.editor(projectFile);
	await editor.click("Edit", "Preferences...");
	await editor.page.getByLabel("Enable experimental features").click();
	await editor.click("Close");
}, 120_000);

const says = (text: string) => expect.poll(() => editor.page.getByTestId("assistant").textContent(), { timeout: 20_000 }).toContain(text);

async function ask(line: string) {
	await editor.page.keyboard.type(line);
	await editor.page.keyboard.press("Enter");
}

test("the user's agent builds in the open scene", async () => {
	await editor.click("AI Assistant");
	await editor.click("Trust project");
	await says("79 tools");
	await editor.screenshot("assistant");
	await ask('create_primitive_mesh {"type":"box","name":"throne"}');
	await editor.page.getByRole("treeitem", { name: "throne" }).waitFor();
	await editor.sees("AI Assistant is done");
	await editor.screenshot("assistant-built");

	// What deletes asks first, and the scene waits.
	await ask('delete_node {"nodeName":"throne"}');
	await editor.sees("AI Assistant needs your input");
	await ask("yes");
	await expect.poll(() => editor.page.getByRole("treeitem", { name: "throne" }).count()).toBe(0);
	await says("done:");
});

test("it ends, and comes back with its conversation", async () => {
	await ask("exit 3");
	await editor.sees("Claude Code exited (code 3).");
	await editor.click("Resume conversation");
	await says("Welcome back");
	await editor.click("AI Assistant");
	await editor.click("Edit", "Preferences...");
	await editor.page.getByLabel("Enable experimental features").click();
	await editor.click("Close");
	await expect.poll(() => editor.page.getByTestId("assistant").count()).toBe(0);
	const sessions = join(tmpdir(), "korvale-editor-assistant");
	const own = `${application.process.pid}-`;
	await expect.poll(() => (existsSync(sessions) ? readdirSync(sessions).filter((name) => name.startsWith(own)) : [])).toEqual([]);
});
