/*
 * Starts, replaces and ends agents at awkward moments, then checks that processes, session folders
 * and the plug-in folder match what should be left. Two small projects and three slowed-down agent
 * programs live in one application's folder. Most steps end in leaves, which compares the running
 * processes and the folders on disk with the agent expected, or with none. The tests share one
 * window and panel and run in order, the last one killing the application.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { spawn } from "node-pty";
import { beforeAll, expect, test } from "vitest";
import { AssistantPanel, everyTool, installAgent, listRunning, privateTemporaryFolder } from "./support/agents.ts";
import { TestApplication } from "./support/application.ts";
import type { TestWindow } from "./support/window.ts";

const application = new TestApplication();
const home = join(application.folder, "home");
/**
 * Passed on as TMPDIR at the start, so the session folders counted below are those of this
 * application.
 */
const temporary = privateTemporaryFolder(application);
const plugin = join(home, ".gemini/config/plugins/korvale");
const projects = ["one", "two"].map((name) => {
	const folder = join(application.folder, "projects", name);
	// The recursive call also creates the project's own folder, which the next line writes into.
	mkdirSync(join(folder, "assets"), { recursive: true });
	writeFileSync(join(folder, "project.kvleditor"), '{ "plugins": [] }');
	return join(folder, "project.kvleditor");
}) as [string, string];

let editor: TestWindow;
let assistant: AssistantPanel;

beforeAll(async () => {
	// Slow, so that there is time between the steps.
	for (const program of ["claude", "codex", "agy"] as const) {
		installAgent(home, program, { before: "sleep 0.7" });
	}
	await application.start({ args: [projects[0]], env: { SHELL: "/bin/sh", TMPDIR: temporary } });
	editor = await application.editor(projects[0], { trust: true });
	assistant = await AssistantPanel.allow(editor);
}, 120_000);

/** The one agent that is left works in the project that is open, or there is none; and nothing of the others is left. */
async function leaves(agent: string | null, project = projects[0]) {
	// A running agent comes with its bridge process; without an agent, neither may be left.
	const expected = agent ? ["agent", "bridge"] : [];
	await expect.poll(() => listRunning(home), { timeout: 20_000 }).toEqual(expected);
	const sessions = join(temporary, "korvale-editor-assistant");
	// A folder that does not exist yet counts as empty, which is the right answer before the first
	// session.
	await expect.poll(() => (existsSync(sessions) ? readdirSync(sessions) : [])).toHaveLength(agent ? 1 : 0);
	// The plug-in is on disk just as long as the agent that needs it runs, so its presence has to
	// follow the agent.
	await expect.poll(() => existsSync(plugin)).toBe(agent === "agy");
	if (agent) {
		await assistant.says(everyTool);
		const last = assistant.facts().findLast(({ started }) => started)!;
		expect([last.agent, `${last.cwd}/project.kvleditor`]).toEqual([agent, project]);
	}
}

const isRunning = () => expect.poll(() => assistant.panel.getAttribute("data-status")).toBe("running");
/** While a program is looked for, which is soon over. */
const searchesAfter = (act: () => Promise<unknown>) => editor.passes("[data-testid=assistant][data-status=searching]", act);
/**
 * Returns after the click without waiting for the agent, so that requests can overtake one
 * another.
 */
const startAnew = () => assistant.panel.getByTitle("New conversation").click();

async function openProject(file: string) {
	// The answer is prepared before the click that brings up the dialog, and awaited after it.
	const asked = application.dialogs.answerNext(file);
	await editor.click("File", "Open Project");
	await asked;
	// Listens before the click on Continue, or the page could load before anyone waits for it.
	const loaded = editor.page.waitForEvent("load"); // agents end with the page
	await editor.click("Continue");
	await loaded;
}

test("whatever the user does while an agent is looked for, prepared or started: the last request counts", async () => {
	await searchesAfter(() => assistant.toggle());
	await startAnew();
	await isRunning();
	// Two requests in a row while an agent runs: one agent and one session may remain.
	await startAnew();
	await startAnew();
	// Users who type elsewhere meanwhile keep the focus there.
	const search = editor.page.getByPlaceholder("Search").first();
	await search.focus();
	await leaves("claude");
	expect(await search.evaluate((field) => field === document.activeElement)).toBe(true);

	await searchesAfter(() => assistant.choose("Antigravity CLI"));
	// Hides the panel during the search. The agent asked for must arrive nevertheless.
	await assistant.toggle();
	await leaves("agy");
	await assistant.toggle();

	// Before it has said anything.
	await assistant.choose("Codex");
	await isRunning();
	await searchesAfter(() => assistant.choose("Antigravity CLI"));
	// Changes the project in the middle of a search. No agent may come over from the old page, and
	// the next one has to work in the new folder.
	await openProject(projects[1]);
	await editor.click("Trust project");
	await leaves(null);
	await assistant.toggle();
	await leaves("agy", projects[1]);

	const server = assistant.facts().findLast(({ started }) => started)!.server!.env;
	await searchesAfter(startAnew);
	await leaves("agy", projects[1]);
	const next = assistant.facts().findLast(({ started }) => started)!.server!.env;
	// A new conversation keeps the address and token of the window's server, while the token for
	// the hooks is made anew.
	const same = ["URL", "TOKEN"].map((name) => next[`KORVALE_EDITOR_MCP_${name}`] === server[`KORVALE_EDITOR_MCP_${name}`]);
	expect([...same, next["KORVALE_EDITOR_HOOKS_TOKEN"] === server["KORVALE_EDITOR_HOOKS_TOKEN"]]).toEqual([true, true, false]);

	await openProject(projects[0]);
	await searchesAfter(() => assistant.toggle());
	// Withdraws the permission while the search is still going on, so nothing may start at its
	// end.
	await AssistantPanel.allow(editor, false);
	await leaves(null);
	await AssistantPanel.allow(editor);

	// A hidden panel without an agent starts none.
	await openProject(projects[1]);
	// Gives an unwanted start time to happen; checking at once would prove nothing.
	await editor.page.waitForTimeout(500);
	await leaves(null);
	await openProject(projects[0]);

	await assistant.toggle();
	await isRunning();
	await editor.page.reload();
	await leaves(null);
});

test("two windows share the plug-in of an agent, and the last one takes it along", async () => {
	await application.startAgain({ args: [projects[1]] });
	await expect.poll(() => application.pages("editor").length).toBe(2);
	const second = await application.window("editor");
	second.projectFile = projects[1];
	const other = new AssistantPanel(second);
	await assistant.toggle();
	await assistant.says(everyTool);
	await other.toggle();
	await other.says(everyTool);
	const start = (panel: AssistantPanel) => panel.panel.getByTitle("New conversation").click();
	for (let round = 0; round < 20; round++) {
		// Shifts the second start by 0, 20, 40 and so on up to 380 ms, so that the two windows
		// meet at different points of setting up and clearing away the plug-in.
		await Promise.all([start(assistant), other.window.page.waitForTimeout(round * 20).then(() => start(other))]);
	}
	const isReady = async (panel: AssistantPanel) => {
		await expect.poll(() => panel.panel.getAttribute("data-status")).toBe("running");
		await panel.says(`${everyTool}, 6 skills`);
	};
	await isReady(other);
	// One of them always needs it.
	for (let round = 0; round < 3; round++) {
		await start(assistant);
		// For a short time just the other window's session is listed. The poll looks every 10 ms
		// in order not to miss that moment.
		await expect.poll(() => readdirSync(join(plugin, ".sessions")), { interval: 10 }).toHaveLength(1);
		await isReady(assistant);
	}
	expect(readdirSync(join(plugin, ".sessions"))).toHaveLength(2);

	// In a terminal outside the editor, the user's agent loads the plug-in, too. It does no harm there.
	const env = { HOME: home, PATH: process.env.PATH!, TERM: "xterm-256color", COLORTERM: "truecolor" };
	// The environment is spelled out and has none of the editor's variables, so the agent finds
	// the 6 skills but 0 tools.
	const own = spawn(join(home, ".local/bin/agy"), [], { env, cwd: application.folder, cols: 80, rows: 24 });
	let output = "";
	own.onData((text) => void (output += text));
	// Registered before the exit is typed, so the event cannot slip by.
	const ended = new Promise<number>((resolve) => own.onExit(({ exitCode }) => resolve(exitCode)));
	await expect.poll(() => output).toContain("0 tools, 6 skills");
	own.write("wait 0\r");
	await expect.poll(() => output).toContain("wait is done");
	own.write("exit\r");
	expect(await ended).toBe(0);

	await second.close();
	await expect.poll(() => listRunning(home)).toEqual(["agent", "bridge"]);
	// The closed window takes its own entry along and leaves the plug-in to the other agent.
	expect(readdirSync(join(plugin, ".sessions"))).toHaveLength(1);
	await assistant.ask("exit");
	await assistant.panel.getByText("Antigravity CLI exited.", { exact: true }).waitFor();
	await leaves(null);

	// A plug-in folder of the same name that the editor did not write. It must be refused and keep
	// its one file, while another agent still starts.
	mkdirSync(plugin, { recursive: true });
	writeFileSync(join(plugin, "plugin.json"), "{}");
	await editor.click("New conversation");
	await assistant.says(`Antigravity CLI already has a plugin named "korvale" that the editor didn't write: "${plugin}".`);
	expect(readdirSync(plugin)).toEqual(["plugin.json"]);
	await assistant.choose("Claude Code");
	await assistant.says(everyTool);
});

test("a killed application leaves no process, and the next start takes away the rest", async () => {
	await startAnew();
	await isRunning();
	// SIGKILL cannot be caught, so the application gets no chance to clean up. The agent and
	// bridge have to end without its help.
	application.process.kill("SIGKILL");
	await expect.poll(() => listRunning(home)).toEqual([]);
	await application.stop();
	await application.start({ args: [projects[0]] });
	await application.editor(projects[0]);
	// The session folders outlive the kill; the next start empties their parent folder but keeps
	// it.
	await expect.poll(() => readdirSync(join(temporary, "korvale-editor-assistant"))).toEqual([]);
});
