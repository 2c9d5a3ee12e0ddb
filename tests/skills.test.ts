/*
 * Holds the assistant's skill files to their word: first their form and the tools they name, then
 * the calls and scripts they show, run against a real editor. The files are read and split once
 * while the module loads. The second test writes the TypeScript blocks into the project first,
 * because later calls attach them; then each skill but test-game plays its blocks in the order of
 * its text, in an emptied scene. At the end test-game steers a game made with two of the scripts,
 * and the project's sources are type-checked.
 */
import { execFileSync } from "node:child_process";
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import type { PlainRecord } from "korvale";
import { expect, test } from "vitest";
import { parse } from "yaml";
import { allowedTools, askingTools } from "../src/tools/agents/allowed-tools.ts";
import { AssistantPanel, everyTool, installAgent, TestAgent } from "./support/agents.ts";
import { TestApplication } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";

const folder = fileURLToPath(new URL("../assets/assistant/skills", import.meta.url));
const fixtures = fileURLToPath(new URL("fixtures/every-kind", import.meta.url));
const model = fileURLToPath(new URL("../packages/korvale-loaders/src/fixtures/box-textured.glb", import.meta.url));
const sound = fileURLToPath(new URL("support/sounds/wind.mp3", import.meta.url));

const skills = readdirSync(folder).map((name) => {
	const text = readFileSync(join(folder, name, "SKILL.md"), "utf8");
	// A skill must open with a head between two lines of three dashes. Without it the match is
	// null and the module fails to load, so no test runs at all.
	const [, head, body] = /^---\n([\s\S]*?)\n---\n([\s\S]*)$/.exec(text)!;
	const readBlocks = (language: string) =>
		[...body!.matchAll(new RegExp(`\`\`\`${language}\\n([\\s\\S]*?)\`\`\``, "g"))].map(([, block]) => block!);
	return { name, text, body: body!, head: parse(head!) as { name: string; description: string }, readBlocks };
});

test("skills are of a form and size that all agents take, and name only tools that exist", () => {
	expect(skills).toHaveLength(6);
	const known = [...allowedTools, ...askingTools];
	for (const { name, text, body, head } of skills) {
		expect(head, name).toEqual({ name, description: expect.any(String) });
		expect(name).toMatch(/^[a-z]+(-[a-z]+)*$/);
		expect(name.length).toBeLessThanOrEqual(64);
		expect(head.description.length).toBeLessThanOrEqual(1024);
		expect(text.length).toBeLessThanOrEqual(20 * 1024);
		// Only names in backticks with an underscore count as tools: write_script would be
		// checked, a single word is not.
		const named = [...body.matchAll(/`([a-z]+(?:_[a-z]+)+)`/g)].map(([, tool]) => tool);
		expect(
			named.filter((tool) => !known.includes(tool!)),
			name,
		).toEqual([]);
	}
	expect(skills.map(({ head }) => head.description).join("").length).toBeLessThanOrEqual(8000);
});

test("every call and script that a skill shows works, from an empty scene to the running game", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("empty");
	writeFileSync(projectFile, '{ "plugins": [], "packageManager": "npm" }');
	await application.start({ args: [projectFile], env: { SHELL: "/bin/sh" } });
	const editor = await application.editor(projectFile);
	const pathOf = (name: string) => join(editor.projectFolder, name);
	const install = (source: string, name: string) => {
		mkdirSync(dirname(pathOf(name)), { recursive: true });
		copyFileSync(source, pathOf(name));
	};
	install(join(fixtures, "package.json"), "package.json");
	install(join(fixtures, "assets/wood.png"), "assets/wood.png");
	install(model, "assets/models/chair.glb");
	install(sound, "assets/wind.mp3");
	installAgent(join(application.folder, "home"), "claude");
	const assistant = await AssistantPanel.allow(editor);
	await assistant.toggle();
	await editor.click("Trust project");
	await assistant.says(`${everyTool}, 6 skills`);
	const agent = await TestAgent.connect(assistant.facts().findLast(({ server }) => server)!.server!);
	const viewport = await Viewport.of(editor);

	const scripts = skills.flatMap(({ readBlocks }) => readBlocks("ts"));
	for (const content of scripts) {
		// The file is named after the first class in the block: a class Turn lands in src/turn.ts,
		// a path that the game below relies on.
		await agent.call("write_script", { path: `src/${/class (\w+)/.exec(content)![1]!.toLowerCase()}.ts`, content });
	}

	const ids = new Map<string, string>();
	// Fills in the id that an earlier answer gave for a name: once a call has returned the name
	// Mill with an id, the placeholder for Mill becomes that id. A skill can thus refer only to
	// what was made before.
	const complete = (text: string) =>
		text.replace(/<id of (\w+)>/g, (_, name) => ids.get(name)!).replace("<path of the user's file>", pathOf("assets/models/chair.glb"));
	const runCalls = async (block: string) => {
		// Each line must be a tool name, a blank and a JSON object. An empty line would make the
		// match null and throw.
		for (const line of block.trim().split("\n")) {
			const [, tool, data] = /^(\w+) (\{.*\})$/.exec(line)!;
			const answer = await agent.call(tool!, JSON.parse(complete(data!)));
			if (answer["id"]) {
				ids.set(answer["name"], answer["id"]);
			}
			// A call that reports several results can succeed as a whole while one of them failed,
			// so each is looked at. Answers without results pass.
			const failed = (answer["results"] as PlainRecord[] | undefined)?.filter(({ ok }) => !ok) ?? [];
			expect(failed, line).toEqual([]);
		}
	};
	const openEmptyScene = async () => {
		await viewport.reset();
		await agent.call("get_active_scene");
	};
	for (const { name, body } of skills.filter(({ name }) => name !== "test-game")) {
		await openEmptyScene();
		for (const [, language, block] of body.matchAll(/```(tool|js)\n([\s\S]*?)```/g)) {
			if (language === "tool") {
				await runCalls(block!);
			} else {
				expect(await agent.call("run_agent_script", { content: block })).toMatchObject({ ran: true, result: "Laid 100 stones." });
			}
		}
		await editor.screenshot(`skill-${name}`);
	}

	// Both scripts in one game, the second steered by keys.
	await openEmptyScene();
	for (const [name, path] of [
		["Mill", "src/turn.ts"],
		["Ball", "src/drive.ts"],
	] as const) {
		await agent.call("create_primitive_mesh", { type: "sphere", name, position: [0, 50, 0] });
		const { script } = await agent.call("attach_script", { nodeName: name, path });
		expect(script).not.toHaveProperty("compileError");
	}
	const { id: cameraId } = await agent.call("create_camera", { type: "free", position: [0, 100, -500], target: [0, 50, 0] });
	await agent.call("set_active_camera", { nodeId: cameraId });
	// In the panel the keys are the agent's.
	await assistant.toggle();
	await editor.save();
	await expect.poll(() => viewport.editor.evaluate(({ layout }) => layout.preview.state.playDisabledReason), { timeout: 120_000 }).toBe("");
	// The first block starts the game, those between steer it, and the last one runs only after
	// the nodes have been read a second time.
	const [start, ...others] = skills.find(({ name }) => name === "test-game")!.readBlocks("tool");
	await runCalls(start!);
	const read = async () => (await agent.call("inspect_play_scene", { nodeNames: ["Mill", "Ball"] }))["nodes"] as PlainRecord[];
	const [mill, ball] = await read();
	// Each block ends with a line break, so joining two of them leaves an empty line between,
	// which runCalls can't take; hence the replacement.
	await runCalls(others.slice(0, -1).join("\n").replaceAll("\n\n", "\n"));
	const [turned, driven] = await read();
	expect(turned!["rotation"]).not.toEqual(mill!["rotation"]);
	// Measured from the first reading instead of from 0, since the ball may have moved by then.
	expect(driven!["position"][2]).toBeGreaterThan(ball!["position"][2] + 20);
	await runCalls(others.at(-1)!);
	await agent.close();

	// The stand-in for the registry hands out packages without content.
	for (const name of ["three", "three-mesh-bvh", "meshoptimizer"].filter((name) => existsSync(`node_modules/${name}`))) {
		// Links to the real packages replace the empty ones, so that the compiler finds their
		// types. Names that are not installed here were filtered out.
		rmSync(pathOf(`node_modules/${name}`), { recursive: true, force: true });
		symlinkSync(resolve("node_modules", name), pathOf(`node_modules/${name}`));
	}
	const { compilerOptions } = JSON.parse(readFileSync("templates/vanillajs/tsconfig.json", "utf8"));
	writeFileSync(pathOf("tsconfig.json"), JSON.stringify({ compilerOptions: { ...compilerOptions, types: [] }, include: ["src"] }));
	// The exit code is the assertion: execFileSync throws when the compiler reports an error and
	// ends with anything but 0.
	execFileSync(process.execPath, ["node_modules/typescript/bin/tsc", "-p", editor.projectFolder], { encoding: "utf8" });
});
