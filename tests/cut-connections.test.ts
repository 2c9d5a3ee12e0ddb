/*
 * Runs one editor session while SIGUSR2 signals tell the application's process to cut its
 * connections, and checks that each piece of work still comes to its end. NODE_OPTIONS loads the
 * preload script into the Node.js processes that inherit this environment. The steps share one
 * project and one editor, so their order matters: the agent and the game work on what the earlier
 * steps left open.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { installAgent, startAgent, TestAgent } from "./support/agents.ts";
import { TestApplication } from "./support/application.ts";
import { startRegistry } from "./support/registry.ts";

/**
 * The count lives in the instance, so a game started afresh would begin at 1 again; "second 5"
 * needs frame 100 of one run.
 */
const clock = `
export default class {
	frames = 0;
	onUpdate() {
		if (++this.frames % 20 === 0) console.log("second", this.frames / 20);
	}
}`;

test("a computer that sleeps amid an installation, a save, an agent's batch and a game loses nothing of them", async () => {
	const registry = await startRegistry();
	onTestFinished(() => registry.close());
	const application = new TestApplication();
	installAgent(join(application.folder, "home"), "claude");
	const projectFile = application.copyFixture("every-kind");
	const preload = new URL("support/programs/cut-connections.mjs", import.meta.url).href;
	const env = { NODE_OPTIONS: `--import=${preload}`, npm_config_registry: registry.address, SHELL: "/bin/sh" };
	await application.start({ args: [projectFile], env });
	const editor = await application.editor(projectFile, { trust: true });
	await editor.sees("Scene loaded and editor is ready.");

	/** Cuts all connections again and again until this is done. */
	const sleepDuring = async <T>(work: Promise<T>): Promise<T> => {
		let isDone = false;
		const done = work.finally(() => {
			isDone = true;
		});
		// The first cut comes at once, later ones 700 ms apart. The catch only keeps the race from
		// throwing; a failure of the work still reaches the caller through the returned promise.
		while (!isDone) {
			application.process.kill("SIGUSR2");
			await Promise.race([done.catch(() => {}), setTimeout(700)]);
		}
		return done;
	};

	const play = editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
	await sleepDuring(play.and(editor.page.locator(":enabled")).waitFor());

	await editor.select("Group");
	await editor.keys("F2");
	await editor.page.keyboard.type("Things");
	await sleepDuring(editor.save());
	expect(editor.readJson("assets/main.scene/nodes/group.json")["name"]).toBe("Things");

	const agent = await TestAgent.connect(await startAgent(editor));
	const boxes = Array.from({ length: 30 }, (_, index) => `Brick ${index}`);
	const actions = boxes.map((name) => ({ endpoint: "create_primitive_mesh", data: { type: "box", name } }));
	await sleepDuring(agent.call("execute_batch", { actions }));
	const { results } = await agent.call<{ results: unknown[] }>("execute_batch", {
		actions: boxes.map((nodeName) => ({ endpoint: "get_node", data: { nodeName } })),
	});
	expect(results).toHaveLength(30);
	await agent.close();

	mkdirSync(join(editor.projectFolder, "src"), { recursive: true });
	writeFileSync(join(editor.projectFolder, "src/clock.ts"), clock);
	await editor.select("Ground");
	await editor.drop("Drag'n'drop a script here", "assets", join(editor.projectFolder, "src/clock.ts"));
	await play.click();
	// Cuts begin once the game is known to run, so 80 more frames have to pass amid them.
	await editor.sees("[LOG] second 1");
	await sleepDuring(editor.sees("[LOG] second 5"));
	await editor.click(editor.page.getByRole("button", { name: "Stop", exact: true }).first());
	await play.waitFor();
});
