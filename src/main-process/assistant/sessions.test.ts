import { execFile } from "node:child_process";
import * as fs from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AgentSession } from "../../tools/agents/agent.ts";
import { antigravity } from "../../tools/agents/antigravity.ts";
import { codex } from "../../tools/agents/codex.ts";
import { createSessionFolder, sweepSessionFolders, writePrivateFiles } from "./session-folder.ts";
import { installAssistantSkillsInProject } from "./skills.ts";
import { addUserPlugin, removeUserPlugins } from "./user-plugin.ts";

/** How many more changes of the disk there will be before the application is killed. */
const life = vi.hoisted(() => ({ left: Number.POSITIVE_INFINITY }));

vi.mock("node:fs", async (importOriginal) => {
	const original = await importOriginal<typeof import("node:fs")>();
	const changes = ["cpSync", "mkdirSync", "renameSync", "rmSync", "writeFileSync"] as const;
	const mortal = changes.map((name) => [
		name,
		(...args: never[]) => {
			if (life.left-- <= 0) {
				// In the middle of a copy.
				if (life.left === -1 && name === "cpSync") {
					const [, target] = args as unknown as string[]; // of a copy
					original.mkdirSync(target!, { recursive: true });
					original.writeFileSync(`${target}/SKILL.md`, "half");
				}
				throw new Error("killed");
			}
			return (original[name] as (...args: never[]) => unknown)(...args);
		},
	]);
	return { ...original, ...Object.fromEntries(mortal) };
});

let folder: string;
beforeEach(() => {
	folder = fs.mkdtempSync(join(tmpdir(), "assistant-"));
});
afterEach(() => {
	vi.unstubAllEnvs();
	life.left = Number.POSITIVE_INFINITY;
	fs.rmSync(folder, { recursive: true, force: true });
});

function write(name: string, content = "x") {
	fs.mkdirSync(dirname(join(folder, name)), { recursive: true });
	fs.writeFileSync(join(folder, name), content);
}

/** Runs it again and again, and kills it each time a step later, until it comes to its end. */
function killAtEachStep(prepare: () => void, run: () => unknown, check: () => void): void {
	for (let steps = 0, isThrough = false; !isThrough; steps++) {
		prepare();
		life.left = steps;
		try {
			run();
			isThrough = life.left >= 0;
		} catch {
			// Killed.
		}
		life.left = Number.POSITIVE_INFINITY;
		check();
	}
}

const install = () => installAssistantSkillsInProject(join(folder, "plugin"), join(folder, "project"), codex.skillsFolder!);

test("skills in the project follow the editor, and never replace the user's", () => {
	write("plugin/skills/build/SKILL.md", "one");
	write("plugin/skills/build/old.md", "one");
	write("plugin/skills/play/SKILL.md", "one");
	write("plugin/skills/notes.txt");
	write("project/.agents/skills/play/SKILL.md", "mine");
	expect(install()).toEqual({ build: "installed", play: "kept" });
	expect(install()).toEqual({ build: "up-to-date", play: "kept" });
	write("plugin/skills/build/SKILL.md", "two");
	fs.rmSync(join(folder, "plugin/skills/build/old.md"));
	expect(install()).toEqual({ build: "updated", play: "kept" });
	expect(fs.readdirSync(join(folder, "project/.agents/skills/build")).sort()).toEqual([".korvale-editor-skill.json", "SKILL.md"]);
	fs.symlinkSync("SKILL.md", join(folder, "project/.agents/skills/build/link.md"));
	write("plugin/skills/build/SKILL.md", "three");
	expect(install()).toEqual({ build: "kept", play: "kept" });
	expect(fs.readFileSync(join(folder, "project/.agents/skills/play/SKILL.md"), "utf8")).toBe("mine");
});

test.each(["new", "older"])("killed at any moment over %s skills, the next start mends them", (age) => {
	write("plugin/skills/build/SKILL.md", "whole");
	write("plugin/skills/build/more/part.md", "whole");
	const skills = join(folder, "project/.agents/skills");
	killAtEachStep(
		() => {
			fs.rmSync(join(folder, "project"), { recursive: true, force: true });
			fs.mkdirSync(join(folder, "project"));
			if (age === "older") {
				write("plugin/skills/build/SKILL.md", "older");
				install();
				write("plugin/skills/build/SKILL.md", "whole");
			}
		},
		install,
		() => {
			expect(install()["build"]).not.toBe("kept");
			expect(fs.readdirSync(skills)).toEqual(["build"]);
			expect(fs.readFileSync(join(skills, "build/SKILL.md"), "utf8")).toBe("whole");
			expect(fs.existsSync(join(skills, "build/more/part.md"))).toBe(true);
		},
	);
});

test("skills never leave the project", () => {
	write("plugin/skills/build/SKILL.md");
	fs.mkdirSync(join(folder, "project"));
	fs.mkdirSync(join(folder, "elsewhere"));
	fs.symlinkSync(join(folder, "elsewhere"), join(folder, "project/.agents"));
	expect(install).toThrow("leads out of the project");
	expect(fs.readdirSync(join(folder, "elsewhere"))).toEqual([]);
});

const session = { platform: "linux", bridge: { command: "node", script: "index.js" }, plugin: null } as unknown as AgentSession;
const plugins = () => join(folder, antigravity.userPlugin!.folder);
const add = (id: string) => addUserPlugin(antigravity, id, { ...session, plugin: join(folder, "plugin") }, folder);
const remove = (id: string) => removeUserPlugins((_, other) => other !== id, folder);

test("the plug-in stays as long as a running editor needs it, and a foreign one is left alone", () => {
	write("plugin/skills/build/SKILL.md");
	add("one");
	add("two");
	expect(fs.readdirSync(join(plugins(), "korvale")).sort()).toEqual([
		".sessions",
		"hooks.json",
		"mcp_config.json",
		"plugin.json",
		"skills",
	]);
	write(".gemini/config/plugins/korvale/.sessions/dead", '{"pid":999999999}');
	write(".gemini/config/plugins/korvale/.sessions/broken", '{"pid":"1"');
	remove("one");
	expect(fs.readdirSync(join(plugins(), "korvale/.sessions"))).toEqual(["two"]);
	remove("two");
	expect(fs.readdirSync(plugins())).toEqual([]);

	write(".gemini/config/plugins/korvale/plugin.json", '{"description":"mine"}');
	expect(() => add("one")).toThrow(
		`Antigravity CLI already has a plugin named "korvale" that the editor didn't write: "${join(plugins(), "korvale")}".`,
	);
	remove("one");
	expect(fs.readdirSync(join(plugins(), "korvale"))).toEqual(["plugin.json"]);
});

test("killed while it comes or goes, the plug-in is neither in the way nor left behind", () => {
	write("plugin/skills/build/SKILL.md", "whole");
	const check = () => {
		add("next");
		expect(fs.readFileSync(join(plugins(), "korvale/skills/build/SKILL.md"), "utf8")).toBe("whole");
		// As at the next start of the application.
		removeUserPlugins(() => false, folder);
		expect(fs.readdirSync(plugins())).toEqual([]);
	};
	killAtEachStep(
		() => {},
		() => add("one"),
		check,
	);
	killAtEachStep(
		() => add("one"),
		() => remove("one"),
		check,
	);
});

test("session folders are the user's alone, also where somebody else was first, and go with a killed application", () => {
	vi.stubEnv("TMPDIR", folder);
	const parent = join(folder, "korvale-editor-assistant");
	const modeOf = (path: string) => fs.statSync(path).mode & 0o777;
	const create = () => {
		const own = createSessionFolder();
		writePrivateFiles(own, { "mcp.json": {} });
		expect([modeOf(own), modeOf(join(own, "mcp.json"))]).toEqual([0o700, 0o600]);
		return own;
	};
	expect(dirname(create())).toBe(parent);
	expect(modeOf(parent)).toBe(0o700);
	for (const occupy of [
		() => fs.writeFileSync(parent, ""),
		() => fs.symlinkSync(join(folder, "gone"), parent),
		() => {
			fs.mkdirSync(parent);
			fs.chmodSync(parent, 0o777);
		},
	]) {
		fs.rmSync(parent, { recursive: true, force: true });
		occupy();
		expect(dirname(create())).toBe(folder);
	}
	// All of them look like those of an application that had this number before.
	fs.mkdirSync(join(folder, `korvale-editor-assistant-${process.ppid}-other`), { mode: 0o700 });
	sweepSessionFolders();
	expect(fs.readdirSync(folder).sort()).toEqual(["korvale-editor-assistant", `korvale-editor-assistant-${process.ppid}-other`]);
});

test.each(["dash", "bash"])("in %s a hook reports without its token in any list of arguments, and lets the agent go on", async (shell) => {
	const { korvale } = antigravity.userPlugin!.getFiles(session)["hooks.json"] as { korvale: Record<string, { command: string }[]> };
	const run = (url: string) =>
		new Promise<string>((resolve) => {
			const env = { ...process.env, KORVALE_EDITOR_HOOKS_URL: url, KORVALE_EDITOR_HOOKS_TOKEN: "very-secret" };
			const child = execFile(shell, ["-c", korvale["Stop"]![0]!.command], { env }, (_, output) => resolve(output.trim()));
			child.stdin!.end('{"error":"none"}');
		});
	const seen: unknown[] = [];
	const server = createServer(async (request, response) => {
		const lists = fs.readdirSync("/proc").filter((name) => /^\d+$/.test(name));
		const readArguments = (id: string) => {
			try {
				return fs.readFileSync(`/proc/${id}/cmdline`, "utf8");
			} catch {
				return "";
			}
		};
		const leaks = lists.filter((id) => readArguments(id).includes("very-secret"));
		const body = (await request.toArray()).join("");
		seen.push(leaks, request.method, request.url, request.headers["x-korvale-editor-token"], body);
		response.end("{}");
	});
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	expect(await run(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)).toBe("{}");
	server.close();
	expect(seen).toEqual([[], "POST", "/Stop", "very-secret", '{"error":"none"}']);
	expect(await run("http://127.0.0.1:9")).toBe("{}");
	expect(await run("")).toBe("{}");
});
