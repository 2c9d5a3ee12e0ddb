import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Client } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import sharp from "sharp";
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

test("a first wish: built, seen, saved, and there again", async () => {
	const client = new Client({ name: "test", version: "1" });
	const bridge = JSON.parse(readFileSync(join(application.folder, "home/bridge.json"), "utf8"));
	await client.connect(new StdioClientTransport(bridge));
	const call = async <T>(name: string, data = {}): Promise<T> => {
		const { content, isError } = await client.callTool({ name, arguments: data });
		const [answer] = content as { text?: string; data?: string }[];
		expect(isError, answer?.text).toBeFalsy();
		return (answer?.data ?? JSON.parse(answer!.text!)) as T; // each tool has its own answer
	};
	const { id: materialId } = await call<{ id: string }>("create_material", { type: "pbr", name: "Red" });
	const { results } = await call<{ results: { ok: boolean }[] }>("execute_batch", {
		actions: [
			["create_primitive_mesh", { type: "ground", name: "floor" }],
			["create_primitive_mesh", { type: "box", name: "throne", position: [0, 150, 0] }],
			["set_material_properties", { materialId, properties: { albedoColor: [1, 0, 0], roughness: 1 } }],
			["set_mesh_material", { nodeName: "throne", materialId }],
			["create_light", { type: "spot", name: "lamp", position: [200, 500, -200], direction: [-2, -4, 2], intensity: 100000 }],
			["set_light_shadows", { nodeName: "lamp", enabled: true }],
			["create_light", { type: "hemispheric", name: "sky", intensity: 1 }],
			["set_mesh_physics", { nodeName: "throne", motionType: "dynamic", shapeType: "box", mass: 1 }],
			["focus_node", { nodeName: "throne" }],
		].map(([endpoint, data]) => ({ endpoint, data })),
	});
	expect(results.filter(({ ok }) => !ok)).toEqual([]);
	const picture = Buffer.from(await call<string>("get_screenshot", { width: 320, height: 240 }), "base64");
	writeFileSync("tests/results/agent-screenshot.png", picture);
	const { data, info } = await sharp(picture).raw().toBuffer({ resolveWithObject: true });
	expect([info.width, info.height]).toEqual([320, 240]);
	const [red, green] = data.subarray((120 * 320 + 160) * info.channels);
	expect(red! - green!).toBeGreaterThan(60);

	const saving = call("save_scene");
	await editor.sees("Save the project?");
	await editor.page.getByRole("alertdialog").getByRole("button", { name: "Save" }).click();
	expect(await saving).toEqual({ saved: true });
	await client.close();
	const meshes = readdirSync(join(editor.projectFolder, "assets"), { recursive: true }).filter((name) => String(name).includes("/meshes/"));
	expect(meshes).toHaveLength(2);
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
