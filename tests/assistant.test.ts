/*
 * Leads one running editor through the life of its assistant: first request, reopening, each agent
 * step by step, interruption, the listener for hooks, the file dialog, the terminal, and switching
 * it all off. The tests depend on their order, since they share the application, the project and
 * the variables `editor` and `assistant`, and later ones look for the mesh "throne" that the first
 * one builds. Requests are typed into the agent's terminal, and their effect is checked in the
 * page, in files on disk and in the facts that the agents record. The helpers between the tests
 * wait for the assistant's icons and collect its notices.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { connect } from "node:net";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { JSHandle } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { type AgentProgram, AssistantPanel, everyTool, installAgent, listRunning, privateTemporaryFolder } from "./support/agents.ts";
import { TestApplication } from "./support/application.ts";
import { readMiddle } from "./support/read-middle.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

const application = new TestApplication();
const home = join(application.folder, "home");
/**
 * Kept apart from the system's temporary folder, so that the last test can demand that nothing of
 * the assistant's is left in it.
 */
const temporary = privateTemporaryFolder(application);
/**
 * Set in beforeAll and replaced when the project is reopened. The helpers below read both
 * variables at the moment of the call, so they follow the change.
 */
let editor: TestWindow;
let assistant: AssistantPanel;

/** The user's own settings for their agents. */
const ownSettings = {
	".claude/settings.json": '{ "model": "opus" }\n',
	".claude.json": "{}",
	".codex/config.toml": 'model = "best"\n[mcp_servers.mine]\ncommand = "mine"\n',
	".gemini/settings.json": "{}",
	".gemini/config/plugins/mine/plugin.json": '{ "name": "mine" }',
};

/** Marks of the session of another agent, in which the editor was started. No stand-in takes them. */
const marks = { CLAUDECODE: "1", TERM_PROGRAM: "other", VSCODE_PID: "1", CODEX_SANDBOX: "1", ANTIGRAVITY_CSRF_TOKEN: "1" };

beforeAll(async () => {
	// Written before the editor starts; the last test compares the same files with these texts,
	// character by character.
	for (const [name, content] of Object.entries(ownSettings)) {
		mkdirSync(dirname(join(home, name)), { recursive: true });
		writeFileSync(join(home, name), content);
	}
	for (const program of ["claude", "codex", "agy"] as const) {
		installAgent(home, program);
	}
	const projectFile = application.copyFixture("empty");
	writeFileSync(projectFile, '{ "plugins": [], "packageManager": "npm" }');
	writeFileSync(join(dirname(projectFile), "package.json"), '{ "name": "empty", "private": true }');
	await application.start({ args: [projectFile], env: { ...marks, SHELL: "/bin/sh", TMPDIR: temporary } });
	editor = await application.editor(projectFile, { trust: true });
}, 120_000);

/** Each notice of the assistant's that comes from now on, with its last text. */
async function watchNotices(): Promise<() => Promise<string[]>> {
	// The set stays in the page and holds the elements themselves. A notice that has already
	// vanished can thus still be read, and one whose text changed is read as it is at the time of
	// the call.
	const notices: JSHandle<Set<Element>> = await editor.page.evaluateHandle(() => {
		const isThere = new Set(document.querySelectorAll("[data-sonner-toast]"));
		const seen = new Set<Element>();
		new MutationObserver(() => {
			for (const notice of document.querySelectorAll("[data-sonner-toast]")) {
				// Notices from an earlier step may still be on the screen and must not count for
				// this one.
				if (!isThere.has(notice)) {
					seen.add(notice);
				}
			}
		}).observe(document.body, { childList: true, subtree: true });
		return seen;
	});
	return () =>
		notices.evaluate((seen) => {
			// A part that a notice lacks gives undefined and is filtered out, so title and button
			// alone become "AI Assistant is done | Show".
			const read = (notice: Element, part: string) => notice.querySelector(`[data-${part}]`)?.textContent;
			const texts = [...seen].map((notice) =>
				["title", "description", "button"]
					.map((part) => read(notice, part))
					.filter(Boolean)
					.join(" | "),
			);
			// The project's packages are there at any moment.
			return texts.filter((text) => text.startsWith("AI Assistant"));
		});
}

/** Of the icons in the panel's head and in the title bar. */
const icons = (label: string) => editor.page.getByLabel(label, { exact: true });
const isWorking = () => expect.poll(() => icons("The AI assistant is working").count()).toBe(2);
/** A busy machine may show for less than a look that the agent works. */
const worksFor = (seconds: number) =>
	editor.passes('[aria-label="The AI assistant is working"]', () => assistant.ask(`wait ${seconds}`), 2);
const isWaiting = () => expect.poll(() => icons("The AI assistant needs your input").count()).toBe(2);
/**
 * This holds before any work has begun, too, so it proves something only after a sign that the
 * request was taken up.
 */
const rests = () =>
	expect
		.poll(() => icons("The AI assistant is working").or(icons("The AI assistant needs your input")).count(), { timeout: 20_000 })
		.toBe(0);

const row = (name: string) => editor.page.getByTestId("graph").getByRole("treeitem", { name, exact: true });

test("a first request: the user sees their agent build, and it goes on in a hidden panel", async () => {
	// Until the feature is allowed, the page doesn't mention it.
	expect(await editor.page.getByText("AI Assistant").count()).toBe(0);
	assistant = await AssistantPanel.allow(editor);
	await editor.click("Views");
	await editor.page.getByRole("menuitemcheckbox", { name: "AI Assistant" }).waitFor();
	await editor.keys("Escape");
	await editor.screenshot("assistant-button");
	// The two messages may pass between two looks from outside, so an observer in the page gathers
	// them. A set keeps the order of insertion, so the comparison below also checks which came
	// first. A look that finds neither adds an empty string, which is filtered out there.
	const texts = await editor.page.evaluateHandle(() => {
		const seen = new Set<string>();
		const panel = document.querySelector("[data-testid=assistant]")!;
		const look = () => seen.add(/(Looking for|Starting) Claude Code\.\.\./.exec(panel.textContent ?? "")?.[0] ?? "");
		new MutationObserver(look).observe(panel, { childList: true, subtree: true, characterData: true });
		return seen;
	});
	// Taken before the panel is opened, to compare with the list afterwards: the text about
	// watching the assets is missing here and found later, so the script that holds it is loaded
	// on opening.
	const loaded = await listLoaded();
	expect(loaded).not.toMatch(/failed to watch the assets|Unknown endpoint/);

	// It is over sooner than a screenshot is taken, so its clock goes slower.
	const clock = await editor.page.evaluateHandle(() => {
		const { requestAnimationFrame } = window;
		const start = performance.now();
		// The callbacks get a time that runs twenty times slower: 200 ms after the start they are
		// told 10 ms. An animation that goes by this time is still near its beginning when the
		// picture is taken.
		window.requestAnimationFrame = (act) => requestAnimationFrame((time) => act(start + (time - start) / 20));
		return { goOn: () => void (window.requestAnimationFrame = requestAnimationFrame) };
	});
	await assistant.toggle();
	const smoke = editor.page.getByTestId("assistant-smoke");
	await smoke.waitFor({ state: "attached" });
	// What lies at the middle of the window must not be the smoke or a part of it, or it would
	// catch the user's clicks.
	const isInTheWay = await smoke.evaluate((element) => element.contains(document.elementFromPoint(innerWidth / 2, innerHeight / 2)));
	expect(isInTheWay).toBe(false);
	await editor.page.waitForTimeout(3000);
	await editor.screenshot("assistant-smoke");
	await clock.evaluate(({ goOn }) => goOn());
	await assistant.says(everyTool);
	expect(await texts.evaluate((seen) => [...seen].filter(Boolean))).toEqual(["Looking for Claude Code...", "Starting Claude Code..."]);
	await expect.poll(() => smoke.count()).toBe(0);
	const { width } = (await assistant.panel.boundingBox())!;
	// With two digits toBeCloseTo allows less than 0.005 of difference, so the panel takes between
	// 29.5 and 30.5 percent of the window.
	expect(width / (await editor.page.evaluate(() => innerWidth))).toBeCloseTo(0.3, 2);
	await editor.screenshot("assistant");
	expect(await listLoaded()).toMatch(/failed to watch the assets/);

	await assistant.ask('create_primitive_mesh {"type":"box","name":"throne","position":[0,50,0]}');
	await row("throne").waitFor();
	await assistant.panel.getByText("create_primitive_mesh", { exact: true }).waitFor();
	await assistant.says("create_primitive_mesh done");
	const { id: materialId } = await assistant.call<{ id: string }>("create_material", { type: "standard", name: "Red" });
	// An emissive colour shows without any light, so the box stays red in the game whatever the
	// lamp does; the next test measures that red.
	await assistant.call("set_material_properties", { materialId, properties: { emissiveColor: [1, 0, 0] } });
	await assistant.call("set_mesh_material", { nodeName: "throne", materialId });
	await assistant.call("create_light", { type: "point", name: "lamp" });
	await row("lamp").waitFor();
	// The camera looks straight at the throne's position, which puts the box in the middle of the
	// picture, where the next test reads its colour.
	await assistant.call("create_camera", { type: "free", name: "eye", position: [0, 50, -250], target: [0, 50, 0] });
	await assistant.call("set_active_camera", { nodeName: "eye" });
	await editor.screenshot("assistant-built");

	// The watch must begin before the work does, and the panel must be hidden before the two
	// seconds are over, or the notice would lack its button "Show".
	const notices = await watchNotices();
	await worksFor(2);
	await editor.click(assistant.panel.getByTitle("Hide"));
	await editor.page.locator("aside[inert]").waitFor({ state: "attached" });
	// With the panel hidden, the keyboard has to belong to the scene again, not to a terminal that
	// nobody sees.
	await editor.page.waitForFunction(() => document.documentElement.hasAttribute("data-keys-mean-scene"));
	await editor.screenshot("assistant-hidden");
	await expect.poll(notices).toEqual(["AI Assistant is done | Show"]);
	await editor.click("Show");
	await assistant.ask("wait 0");
	await assistant.says("wait is done");
});

/** All scripts that the page has read. */
const listLoaded = () =>
	editor.page.evaluate(async () => {
		// The page's own list of resources gives the names. Each script is fetched once more for
		// its text, and the texts are joined so that one pattern can search them all.
		const names = performance.getEntriesByType("resource").map(({ name }) => name);
		const read = async (name: string) => (await fetch(name)).text();
		return (await Promise.all(names.filter((name) => /\.js$/.test(name)).map(read))).join("\n");
	});

test("what was built is there again with its conversation, and in the game; the project holds nothing of the agent's", async () => {
	// The agent's prompt has the keyboard.
	await editor.save();
	// Reopening gives another window, so the panel object of the old one is of no use and is made
	// anew with the same home.
	editor = await editor.reopen();
	assistant = new AssistantPanel(editor, home);
	// This looks at the names directly in the project's folder, not at those in its subfolders.
	expect(readdirSync(editor.projectFolder).filter((name) => /agent|claude/.test(name))).toEqual([]);
	await row("throne").waitFor();
	await assistant.toggle();
	await assistant.says(everyTool);
	await assistant.choose("Resume last conversation");
	await assistant.says("Welcome back");
	await assistant.says("create_material");

	const viewport = await Viewport.of(editor);
	// Play can be clicked once there is no reason left against it, which is given as an empty
	// string.
	await expect.poll(() => viewport.editor.evaluate(({ layout }) => layout.preview.state.playDisabledReason), { timeout: 120_000 }).toBe("");
	await editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" }).click();
	await editor.page.getByRole("button", { name: "Stop", exact: true }).waitFor();
	await editor.page.getByTestId("play-cover").waitFor({ state: "detached", timeout: 60_000 });
	const canvas = editor.page.getByTestId("preview").locator("canvas").first();
	await expect
		.poll(async () => {
			// A grey or white picture gives a difference near 0, since red and green are equal
			// there; the red box gives a large one. Values that are absent count as 0, so the poll
			// just goes on.
			const [red = 0, green = 0] = await readMiddle(await canvas.screenshot());
			return red - green;
		})
		.toBeGreaterThan(150);
	await editor.click("Stop");
});

interface Behaviour {
	id: string;
	name: string;
	program: AgentProgram;
	/** It has no list of allowed tools, and asks for each until the user says "always". */
	asksAlways?: boolean;
	question: string;
	/**
	 * For Codex this is the same text as for an ordinary end: its failure isn't told apart in the
	 * notice.
	 */
	failure: string;
}

/**
 * While the panel is open the notices have no button, so these texts lack the "| Show" of the
 * first test.
 */
const end = "AI Assistant is done";
const question = "AI Assistant needs your input";

const behaviours: Behaviour[] = [
	{
		id: "claude",
		name: "Claude Code",
		program: "claude",
		question: `${question} | Claude needs your permission to use delete_node`,
		failure: "AI Assistant stopped because of an error | out of tokens",
	},
	{ id: "codex", name: "Codex", program: "codex", question, failure: end },
	{
		id: "antigravity",
		name: "Antigravity CLI",
		program: "agy",
		asksAlways: true,
		question,
		failure: "AI Assistant stopped because of an error | out of tokens",
	},
];

test.each(behaviours)("$name, step by step", async ({ name, program, asksAlways, ...texts }) => {
	// Starts recorded earlier, by the same program too, must not pass for the one awaited below.
	const startFrom = assistant.facts().length;
	// Claude Code is the agent already in use, so a new conversation starts it again; the others
	// have to be chosen by name.
	if (program === "claude") {
		await assistant.panel.getByTitle("New conversation").click();
	} else {
		await assistant.choose(name);
	}
	await expect
		.poll(() =>
			assistant
				.facts()
				.slice(startFrom)
				.some(({ agent, started }) => agent === program && started),
		)
		.toBe(true);
	await assistant.says(`${everyTool}, 6 skills`);
	await editor.screenshot(`assistant-${program}`);
	const data = join(editor.projectFolder, "agentdata");

	/** While the agent works it keeps scripts in the project; when it rests they are gone. */
	const step = async (expected: string[], act: () => Promise<unknown>) => {
		// The folder and its mark are put there by the test, so each step can see them removed,
		// even one in which the agent itself writes nothing there.
		mkdirSync(data, { recursive: true });
		writeFileSync(join(data, ".made-for-agents"), "");
		// Begun before the act, as a notice shown during it would otherwise be taken for an old
		// one.
		const notices = await watchNotices();
		await act();
		await rests();
		await expect.poll(() => existsSync(data)).toBe(false);
		// The whole list is compared, so a notice too many or in the wrong order fails as well as
		// a missing one.
		await expect.poll(notices).toEqual(expected);
	};

	await step([end], () => worksFor(1));
	if (asksAlways) {
		// Two notices are due: one for the question, one for the end after the answer.
		await step([question, end], async () => {
			await assistant.ask('create_primitive_mesh {"type":"box","name":"first"}');
			await isWaiting();
			await assistant.ask("always");
			await row("first").waitFor();
		});
	}
	// The same tool as above. An agent that asks for each was told "always" there, so no question
	// may come now.
	await step([end], async () => {
		await assistant.ask('create_primitive_mesh {"type":"box","name":"chair"}');
		await row("chair").waitFor();
	});
	await step([texts.question, end], async () => {
		await assistant.ask('delete_node {"nodeName":"chair"}');
		await isWaiting();
		await editor.screenshot(`assistant-${program}-asks`);
		// A refusal counts for this one request: the chair stays, and the next step must be asked
		// again.
		await assistant.ask("no");
		await assistant.says("delete_node was refused");
		expect(await row("chair").count()).toBe(1);
	});
	await step([texts.question, end], async () => {
		await assistant.ask('delete_node {"nodeName":"chair"}');
		await isWaiting();
		// From here on delete_node is allowed, so the step after this expects the end alone.
		await assistant.ask("always");
		await expect.poll(() => row("chair").count()).toBe(0);
		await assistant.says("delete_node done");
	});
	await step([end], async () => {
		// The chair is already gone. A tool that fails is part of ordinary work, so the notice
		// tells of an end and not of an error.
		await assistant.ask('delete_node {"nodeName":"chair"}');
		await assistant.says("delete_node failed: Node not found");
	});
	// The user has pressed Escape and knows that the work is over; where this runs as a step, it
	// expects no notice.
	const interrupt = async () => {
		await assistant.ask("wait 100");
		await isWorking();
		await editor.keys("Escape");
		await assistant.says("wait was interrupted");
	};
	// Claude Code doesn't tell whether that has ended its work: its scripts stay until it says so.
	await (program === "claude" ? interrupt() : step([], interrupt));
	await step([texts.failure], async () => {
		await assistant.ask("fail out of tokens");
		await assistant.says("fail out of tokens");
	});
	// The panel itself says that the agent has exited, so there is no notice, but the scripts must
	// go as they do after work.
	await step([], async () => {
		await assistant.ask("exit 0");
		await assistant.panel.getByText(`${name} exited.`, { exact: true }).waitFor();
	});
	await editor.click("Resume conversation");
	await assistant.says("Welcome back");
	// The same with another code than 0, which the panel then names.
	await step([], async () => {
		await assistant.ask("exit 3");
		await assistant.panel.getByText(`${name} exited (code 3).`, { exact: true }).waitFor();
	});
	await editor.screenshot(`assistant-${program}-exited`);
	// Leaves a fresh agent running, as the next round and the tests after it need one to start
	// from.
	await editor.click("New conversation");
	await assistant.says(`${everyTool}, 6 skills`);
});

/** What any account of the computer can read of each process. */
const readArguments = () =>
	readdirSync("/proc")
		.filter((name) => /^\d+$/.test(name))
		.map((id) => {
			try {
				return readFileSync(`/proc/${id}/cmdline`, "utf8");
			} catch {
				return ""; // it has just ended
			}
		})
		.join("\n");

/** As a page of the web does that was led here by a name of its own. */
const requestWithHost = (url: URL, token: string) =>
	new Promise<number | undefined>((resolve, reject) => {
		// The connection goes to the listener's real address and the token is right. The Host
		// header alone is wrong, so a refusal can have no other cause.
		const headers = { host: "example.com", "x-korvale-editor-token": token };
		request(url, { method: "POST", headers }, ({ statusCode }) => resolve(statusCode))
			.on("error", reject)
			.end();
	});

/** The agent ends while it reports. */
async function breakOff({ hostname, port }: URL, token: string): Promise<void> {
	const socket = connect(Number(port), hostname);
	// The head promises 100 bytes and 4 of them follow, so the listener is still waiting for the
	// rest when the socket is destroyed.
	socket.write(`POST /Stop HTTP/1.1\r\nHost: ${hostname}:${port}\r\nx-korvale-editor-token: ${token}\r\nContent-Length: 100\r\n\r\n{"a"`);
	// Gives the head time to arrive; if the socket were destroyed at once, the request might not
	// be seen at all.
	await setTimeout(200);
	socket.destroy();
}

test("what the agent has begun ends with Escape, and with the conversation", async () => {
	await assistant.choose("Claude Code");
	await assistant.says("(Claude Code)");
	await assistant.says(everyTool);
	const pause = "await new Promise((resolve) => setTimeout(resolve, 20));";
	// The script would run for ever, and its counter in the page shows from outside whether it
	// still does.
	const content = `export async function main() { for (;;) { window.steps = (window.steps ?? 0) + 1; ${pause} } }`;
	const steps = () => editor.page.evaluate(() => (window as { steps?: number }).steps ?? 0);
	for (const end of [() => editor.keys("Escape"), () => editor.click("New conversation")]) {
		// The counter isn't set back between the two rounds, so the second one measures from where
		// the first one stopped.
		const before = await steps();
		await assistant.ask(`run_agent_script ${JSON.stringify({ content })}`);
		await isWaiting();
		await assistant.ask("yes");
		await expect.poll(steps).toBeGreaterThan(before + 5);
		await end();
		// A running script would add about 15 steps in 300 ms. No change at all means that it has
		// really ended, not just that the agent has stopped waiting for it.
		await expect
			.poll(async () => {
				const first = await steps();
				await editor.page.waitForTimeout(300);
				return (await steps()) - first;
			})
			.toBe(0);
	}
	await assistant.says(everyTool);
});

test("no token can be seen by anybody, and the listener for hooks answers nobody without one", async () => {
	await assistant.choose("Claude Code");
	await assistant.says("(Claude Code)");
	await assistant.says(everyTool);
	// The last recorded start belongs to the agent that runs now; settings and tokens of earlier
	// ones would be out of date.
	const { started, server } = assistant.facts().findLast(({ started }) => started)!;
	const settingsFile = started![started!.indexOf("--settings") + 1]!;
	// The mask leaves the permission bits of the mode. Both folders may be entered by their owner
	// alone, and the file may be read and written by its owner alone.
	expect([dirname(dirname(settingsFile)), dirname(settingsFile), settingsFile].map((path) => statSync(path).mode & 0o777)).toEqual([
		0o700, 0o700, 0o600,
	]);
	const [{ url, headers }] = JSON.parse(readFileSync(settingsFile, "utf8")).hooks.Stop[0].hooks;
	const token = headers["x-korvale-editor-token"];
	const tokens = [token, server!.env["KORVALE_EDITOR_MCP_TOKEN"]!];
	// Counts the different tokens of 64 hexadecimal digits: 2 means that both have this form and
	// that the hooks don't share theirs with the MCP server.
	expect(new Set(tokens.filter((token) => /^[\da-f]{64}$/.test(token))).size).toBe(2);
	await assistant.ask('get_node {"nodeName":"throne"}');
	await assistant.says("get_node done");
	const page = await editor.page.evaluate(() => document.documentElement.outerHTML + JSON.stringify(localStorage));
	for (const token of tokens) {
		// Three places where a token could show: the arguments of running processes, the page with
		// its local storage, and what the application has printed.
		expect([readArguments(), page, application.output].map((text) => text.includes(token))).toEqual([false, false, false]);
	}

	// The agent's work serves as the gauge: if one of the refused requests were taken for a real
	// "Stop", the icons would go out before the check after them.
	await assistant.ask("wait 100");
	await isWorking();
	// The options of a case come last, so its headers replace the default ones as a whole: `{
	// headers: {} }` sends no token.
	const send = (path: string, { method = "POST", ...others }: RequestInit = {}) =>
		fetch(`${new URL(url).origin}${path}`, { method, headers: { "x-korvale-editor-token": token }, ...others });
	// Apart from the two cases about the token itself, each sends the right one, so the status
	// comes from the origin, the method or the path.
	const cases: [path: string, options: RequestInit, status: number][] = [
		["/Stop", { headers: { "x-korvale-editor-token": token, origin: "http://example.com" } }, 403],
		["/Stop", { headers: {} }, 401],
		["/Stop", { headers: { "x-korvale-editor-token": token.slice(1) } }, 401],
		["/Stop", { method: "GET" }, 405],
		["/a/b", {}, 404],
		["/PreToolUse", {}, 404],
	];
	for (const [path, options, status] of cases) {
		const response = await send(path, options);
		// A refusal has an empty body and thus tells the sender nothing but the status.
		expect([path, response.status, await response.text()]).toEqual([path, status, ""]);
	}
	expect(await requestWithHost(new URL(url), token)).toBe(403);
	await isWorking();
	// The event counts, whatever has become of its data.
	const large = JSON.stringify({ text: "x".repeat(1_000_000) });
	expect((await send("/Stop?x=1", { body: large })).status).toBe(200);
	await rests();
	// The agent is still in its "wait 100", although the editor has been told that it stopped.
	// Escape ends that before the next request is typed.
	await editor.keys("Escape");
	await assistant.ask("wait 100");
	await isWorking();
	// The data break off in the middle, and still the report has to end the work that the icons
	// show.
	await breakOff(new URL(url), token);
	await rests();
	await editor.keys("Escape");
});

test("a file dialog holds the agent for five seconds at most, and nothing is missed meanwhile", async () => {
	// This returns once the icons show the work, so its end falls into the time when the dialog is
	// open.
	await worksFor(1.5);
	const opened = editor.click("File", "Open Project");
	await expect.poll(() => application.dialogs.open).toBe(1);
	// The main thread is blocked, and the agent goes on.
	await expect.poll(() => assistant.facts().at(-1)?.answered, { timeout: 7500 }).toBe("wait 1.5");
	// The dialog is still open, so the agent could finish without anybody having answered it.
	expect(application.dialogs.open).toBe(1);
	await application.dialogs.answerNext(null);
	await opened;
	// The report of the end came while the dialog was open; if it had been lost, the icons would
	// stay on.
	await rests();
	await assistant.ask("wait 0");
	await assistant.says("wait is done");
});

test("the terminal is the agent's: keys, sizes, colours, and what is dropped on it", async () => {
	// One run of keys may be recorded in several pieces, so they are joined before they are
	// compared.
	const typed = () =>
		assistant
			.facts()
			.flatMap(({ typed }) => typed ?? [])
			.join("");
	// With the throne selected, a Delete that reached the editor instead of the terminal would
	// remove it.
	await editor.select("throne");
	await assistant.panel.locator(".xterm").click();
	const before = typed().length;
	await editor.keys("Control+B", "Control+C", "Control+G", "Control+O", "Control+R", "Control+T", "Control+Z", "Escape", "Tab", "Delete");
	// Control with a letter sends its place in the alphabet: B is 2, C is 3, Z is 26, or 1a.
	// Escape is 1b, and Delete is a sequence that begins with it.
	await expect.poll(() => typed().slice(before)).toBe("\x02\x03\x07\x0f\x12\x14\x1a\x1b\t\x1b[3~");
	expect([await row("throne").count(), application.dialogs.open]).toEqual([1, 0]);
	// F6 is the exception: it doesn't stay with the terminal but leads the keyboard back to the
	// scene.
	await editor.keys("F6");
	await expect.poll(() => editor.page.evaluate(() => document.activeElement?.localName)).toBe("canvas");

	// Each new size makes it draw all anew.
	const sizes = () => assistant.facts().filter(({ size }) => size).length;
	const first = sizes();
	await assistant.toggle();
	await assistant.toggle();
	// The panel greets again, which takes some lines.
	await expect.poll(sizes).toBe(first + 1);
	const edge = (await editor.page.getByLabel("Width of the assistant").boundingBox())!;
	// The edge moves by 150 pixels in a single step, so one new size is due; the pause after it
	// would reveal further ones.
	await editor.drag({ x: edge.x, y: 400 }, { x: edge.x - 150, y: 400 }, { steps: 1 });
	await expect.poll(sizes).toBe(first + 2);
	await editor.page.waitForTimeout(300);
	expect(sizes()).toBe(first + 2);

	await assistant.panel.locator(".xterm").click();
	// The agent reports the background colour that it gets from the terminal: black in the dark
	// theme and, once the class is removed, white.
	await assistant.ask("background");
	await assistant.says("on 0000/0000/0000");
	await editor.page.evaluate(() => document.documentElement.classList.remove("dark"));
	await assistant.ask("background");
	await assistant.says("on ffff/ffff/ffff");
	await editor.screenshot("assistant-light");
	await editor.page.evaluate(() => document.documentElement.classList.add("dark"));

	const pasted = () => assistant.facts().flatMap(({ pasted }) => pasted ?? []);
	const area = assistant.panel.locator(".xterm");
	const inProject = (name: string) => join(editor.projectFolder, name);
	const from = pasted().length;
	await editor.drop(area, "assets", inProject("assets/wood.png"));
	// Paths in the project become relative to it, others stay whole. A space brings quotes, a
	// quote inside gets a backslash, and the line break is dropped, since in a terminal it could
	// send the prompt: "a\nb.png" becomes "ab.png". Each drop ends with a space, so that the user
	// can type on.
	await editor.drop(area, "assets", inProject('assets/my "wood".png'), inProject("assets/a\nb.png"), "/elsewhere/a b.png");
	const dropped = join(application.folder, "from the desktop.png");
	writeFileSync(dropped, "x");
	await editor.dropFiles(area, dropped);
	await expect
		.poll(() => pasted().slice(from))
		.toEqual(["assets/wood.png ", String.raw`"assets/my \"wood\".png" assets/ab.png "/elsewhere/a b.png" `, `"${dropped}" `]);
	await editor.keys("Escape");
	await assistant.ask("exit");
	await assistant.panel.getByText("Claude Code exited.", { exact: true }).waitFor();
	// No agent is there to take this drop, so the count stays at the three from before.
	await editor.drop(area, "assets", inProject("assets/wood.png"));
	expect(pasted()).toHaveLength(from + 3);
});

test("without experimental features nothing of it is left, and the user's own settings are as they were", async () => {
	// An agent has to be running, or its end below would prove nothing.
	await editor.click("New conversation");
	await assistant.says(everyTool);
	await AssistantPanel.allow(editor, false);
	await expect.poll(() => assistant.panel.count()).toBe(0);
	await expect.poll(() => listRunning(home)).toEqual([]);
	// The assistant's folder itself may stay, but it must be empty: settings files with tokens
	// were meant for the running agent.
	expect(readdirSync(join(temporary, "korvale-editor-assistant"))).toEqual([]);
	// Only the user's own plugin is left in the folder that Antigravity CLI shares with them.
	expect(readdirSync(join(home, ".gemini/config/plugins"))).toEqual(["mine"]);
	for (const [name, content] of Object.entries(ownSettings)) {
		expect(readFileSync(join(home, name), "utf8")).toBe(content);
	}
});
