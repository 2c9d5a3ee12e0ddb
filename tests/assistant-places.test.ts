/*
 * Starts the editor where something that the assistant needs is absent or oddly placed, and reads
 * from its panel what the user is told. The tests share no state: in each, a new TestApplication
 * has its own folder, in which a home, programs and a project are prepared before the editor
 * starts. Then the assistant is allowed, its panel is opened, and the texts in it are awaited.
 * What the agents themselves recorded in the home, read with readFacts, shows which of them ran
 * and where.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { AssistantPanel, everyTool, installAgent, readFacts } from "./support/agents.ts";
import { TestApplication } from "./support/application.ts";

test("without an agent the panel says how to get one; a program that the user has chosen is never replaced", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("empty");
	const home = join(application.folder, "home");
	await application.start({ args: [projectFile], env: { SHELL: "/bin/sh" } });
	const editor = await application.editor(projectFile, { trust: true });
	const assistant = await AssistantPanel.allow(editor);
	await assistant.toggle();
	const offers = [
		["Claude Code", "or with the Claude desktop app, then try again", "curl -fsSL https://claude.ai/install.sh | bash"],
		["Codex", "ChatGPT account or OpenAI API key", "curl -fsSL https://chatgpt.com/codex/install.sh | sh"],
		["Antigravity CLI", "so Gemini can build your scene", "curl -fsSL https://antigravity.google/cli/install.sh | bash"],
	] as const;
	for (const [name, explanation, line] of offers) {
		// The panel begins with Claude Code, so in the first round there is nothing to switch
		// from.
		if (name !== "Claude Code") {
			await editor.click(`Use ${name} instead`);
		}
		for (const text of [`${name} is required`, explanation, line]) {
			await assistant.says(text);
		}
		await editor.click("Copy");
		await editor.sees("Copied");
		for (const button of ["Try again", "Locate executable...", "Installation guide"]) {
			expect(await assistant.panel.getByRole("button", { name: button, exact: true }).count(), button).toBe(1);
		}
		// Of three agents one is on show, so two others are offered.
		expect(await assistant.panel.getByRole("button", { name: /^Use .+ instead$/ }).count()).toBe(2);
		await editor.screenshot(`assistant-missing-${name}`);
	}
	// Up to here the page has loaded nothing with "/server-" in its address: saying that an agent
	// is missing must work without it.
	expect(await editor.page.evaluate(() => performance.getEntriesByType("resource").filter(({ name }) => /\/server-/.test(name)))).toEqual(
		[],
	);

	await editor.click("Use Claude Code instead");
	await assistant.says("Claude Code is required");
	const wrong = join(application.folder, "no agent");
	// This program can be run and ends without an error, and still it must be refused as an agent.
	writeFileSync(wrong, "#!/bin/sh\necho 2.1.283\n");
	chmodSync(wrong, 0o755);
	// A good agent can be found from now on. If the panel fell back on it by itself, the message
	// about the chosen program would not appear.
	installAgent(home, "claude");
	// The answer is laid ready before the click that opens the dialog; the promise then gives what
	// the dialog was asked.
	const asked = application.dialogs.answerNext(wrong);
	await editor.click("Locate executable...");
	expect(await asked).toContain("Locate the Claude Code executable");
	await assistant.says(`The executable you chose doesn't work: ${wrong}`);
	await editor.screenshot("assistant-chosen");
	await editor.click("Find automatically");
	await assistant.says(everyTool);
	expect(readFacts(home).at(-1)!.agent).toBe("claude");
});

test("odd names, a hidden folder on the way, no assets, no curl, and a program that only the user's shell finds", async () => {
	const application = new TestApplication();
	// Both kinds of quotes, a space and a variable: a path put into a shell's command without
	// proper quoting would break or change here.
	const odd = `.it's "odd" $HOME`;
	const home = join(application.folder, odd, "my home");
	// If a shell ever evaluated this name, it would create a file called "stolen", which is looked
	// for further down.
	const project = join(application.folder, odd, "a.scene", `the $(touch stolen) "game"`);
	const projectFile = join(project, "project.kvleditor");
	mkdirSync(project, { recursive: true });
	writeFileSync(projectFile, '{ "plugins": [] }');
	// Everything that the application and the agents need, but for curl.
	const programs = join(application.folder, "few programs");
	mkdirSync(programs);
	for (const folder of ["/usr/local/bin", "/usr/bin", "/bin"]) {
		// The first folder that has a name wins, as in a PATH. Without the check, a name found in
		// two folders, such as "sh", would make symlinkSync throw.
		for (const name of readdirSync(folder).filter((name) => name !== "curl" && !existsSync(join(programs, name)))) {
			symlinkSync(join(folder, name), join(programs, name));
		}
	}
	// The folder "tools" isn't in the PATH given to the application; the user's shell adds it. The
	// agents below name this interpreter through env, so they can't run with the application's own
	// PATH.
	const interpreter = join(home, "tools/agent-shell");
	mkdirSync(dirname(interpreter), { recursive: true });
	symlinkSync("/bin/sh", interpreter);
	const shell = join(home, "my shell");
	// Called as `my shell -c line`, it greets, extends PATH, drops the "-c" with shift and runs
	// `/bin/sh -c line`. The greeting comes before any output of the line, so whoever reads that
	// output must find the answer behind it.
	writeFileSync(shell, '#!/bin/sh\necho "Good morning"\nexport PATH="$PATH:$HOME/tools"\nshift\nexec /bin/sh -c "$@"\n');
	chmodSync(shell, 0o755);
	installAgent(home, "agy", { interpreter: "/usr/bin/env agent-shell" });
	installAgent(home, "codex", { interpreter: "/usr/bin/env agent-shell" });
	const env = { HOME: home, SHELL: shell, TERM: "", PATH: `${application.dialogs.programs}:${programs}` };
	await application.start({ args: [projectFile], env });
	const editor = await application.editor(projectFile, { trust: true });
	await AssistantPanel.allow(editor);
	const assistant = new AssistantPanel(editor, home);
	await assistant.toggle();
	await assistant.says("Claude Code is required");
	await editor.click("Use Antigravity CLI instead");
	await assistant.says(`${everyTool}, 6 skills`);
	await editor.sees(/the program "curl" is missing/);
	await assistant.ask("wait 0");
	await assistant.says("wait is done");
	await assistant.choose("Codex");
	await assistant.says(`${everyTool}, 6 skills`);
	await editor.sees(/skill "build-scene" installed/);
	// Undefined until Codex has recorded a start, hence the optional access in the poll.
	const findCodex = () => readFacts(home).findLast(({ agent, started }) => agent === "codex" && started);
	await expect.poll(() => findCodex()?.cwd).toBe(project);
	await assistant.says("codex-cli");
	expect(existsSync(join(project, "stolen")) || existsSync(join(home, "stolen"))).toBe(false);

	// The folder of assets comes later.
	await assistant.ask('create_material {"type":"pbr","name":"Red"}');
	await assistant.says("create_material done");
	const file = join(project, "assets/Red.material");
	await expect.poll(() => existsSync(file)).toBe(true);
	// The file didn't exist when the editor started, nor did its folder. The message about the
	// reload proves that changes there are noticed all the same.
	writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, "utf8")), roughness: 0.125 }));
	await editor.sees("AI assistant: reloaded 1 element of the scene from assets/Red.material");
	// This removes the links, not the programs that they lead to.
	rmSync(programs, { recursive: true });
});

test("where terminals aren't compiled, the panel says what is missing, and no agent runs unseen", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("empty");
	const home = join(application.folder, "home");
	// The agent is there, so its absence can't be the reason for the failure.
	installAgent(home, "claude");
	const hook = join(application.folder, "hook.mjs");
	// Importing "node-pty" throws as if it had no compiled part; other names go on to the next
	// resolver.
	const resolve = `export const resolve = (name, context, next) => { if (name === "node-pty") throw new Error("not compiled"); return next(name, context); };`;
	writeFileSync(
		hook,
		`import { register } from "node:module"; register(${JSON.stringify(`data:text/javascript,${encodeURIComponent(resolve)}`)});`,
	);
	// NODE_OPTIONS makes Node load the hook before the program's own code, so the resolver is in
	// place before anything can import "node-pty".
	await application.start({ args: [projectFile], env: { SHELL: "/bin/sh", NODE_OPTIONS: `--import=${hook}` } });
	const editor = await application.editor(projectFile, { trust: true });
	const assistant = await AssistantPanel.allow(editor);
	await assistant.toggle();
	await assistant.says("The assistant failed to start");
	await assistant.says("install python3, make and g++");
	await editor.screenshot("assistant-no-terminals");
	expect(readFacts(home).filter(({ started }) => started)).toEqual([]);
});
