import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { Client } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import type { PlainRecord } from "korvale";
import type { Locator } from "playwright-core";
import { expect, vi } from "vitest";
import { tools } from "../../src/mcp/descriptions/index.ts";
import type { TestApplication } from "./application.ts";
import type { TestWindow } from "./window.ts";

const standIn = fileURLToPath(new URL("programs/agent/index.mjs", import.meta.url));

export const versions = { claude: "2.1.283", codex: "0.158.0", agy: "1.2.12" };
export type AgentProgram = keyof typeof versions;

/** What a stand-in says when it begins and has found all tools of the window, the instructions among them. */
export const everyTool = `${Object.keys(tools).length + 1} tools`;

interface InstallOptions {
	version?: string;
	/** Below the user's home. */
	folder?: string;
	/** Lines of the shell before the program starts. */
	before?: string;
	/** First line of the program. */
	interpreter?: string;
}

/** Puts a stand-in for an agent where its installer does. Answers its path. */
export function installAgent(home: string, program: AgentProgram, options: InstallOptions = {}): string {
	const { version = versions[program], folder = ".local/bin", before = "", interpreter = "/bin/sh" } = options;
	const path = join(home, folder, program);
	mkdirSync(dirname(path), { recursive: true });
	writeFileSync(path, `#!${interpreter}\n${before}\nexec "${process.execPath}" "${standIn}" ${program} ${version} "$@"\n`);
	chmodSync(path, 0o755);
	return path;
}

/** What has reached the stand-ins, as they noted it. */
export interface AgentFact {
	agent: AgentProgram;
	asked?: string;
	started?: string[];
	cwd?: string;
	pid?: number;
	server?: { command: string; args: string[]; env: Record<string, string> };
	skills?: string[];
	typed?: string;
	pasted?: string;
	size?: [columns: number, rows: number];
	tool?: string;
	isError?: boolean;
	answer?: string;
	answered?: string;
}

export function readFacts(home: string): AgentFact[] {
	const file = join(home, "agents.log");
	const lines = existsSync(file) ? readFileSync(file, "utf8").split("\n").filter(Boolean) : [];
	return lines.map((line) => JSON.parse(line));
}

/** The panel with the user's agent, and what its user does there. */
export class AssistantPanel {
	readonly panel: Locator;

	constructor(
		readonly window: TestWindow,
		readonly home = join(window.application.folder, "home"),
	) {
		this.panel = window.page.getByTestId("assistant");
	}

	/** Experimental features are off at first. */
	static async allow(window: TestWindow, isOn = true): Promise<AssistantPanel> {
		await window.click("Edit", "Preferences...");
		await window.page.getByLabel("Enable experimental features").setChecked(isOn);
		await window.click("Close");
		return new AssistantPanel(window);
	}

	facts(): AgentFact[] {
		return readFacts(this.home);
	}

	/** Shows or hides it. */
	async toggle(): Promise<void> {
		await this.window.click("AI Assistant");
	}

	async says(text: string | RegExp, timeout = 60_000): Promise<void> {
		const expected = typeof text === "string" ? expect.stringContaining(text) : expect.stringMatching(text);
		await vi.waitFor(async () => expect(await this.panel.textContent()).toEqual(expected), timeout);
	}

	/** Types a line into the agent's prompt, which has the keyboard. */
	async ask(line: string): Promise<void> {
		await this.window.page.keyboard.insertText(line);
		// Users press Enter only after they see what they have typed.
		await this.says(`> ${line.slice(0, 20)}`);
		await this.window.keys("Enter");
	}

	/** Lets the agent use a tool that it may use unasked. Answers what the tool did. */
	async call<T = Record<string, never>>(tool: string, data: Record<string, unknown> = {}): Promise<T> {
		const before = this.facts().length;
		const line = `${tool} ${JSON.stringify(data)}`;
		await this.ask(line);
		const isDone = () =>
			this.facts()
				.slice(before)
				.some(({ answered }) => answered === line);
		await vi.waitFor(() => expect(isDone()).toBe(true), 60_000);
		const fact = this.facts()
			.slice(before)
			.find((fact) => fact.tool === tool);
		expect(fact?.isError, fact?.answer).toBe(false);
		return (fact!.answer!.startsWith("{") ? JSON.parse(fact!.answer!) : {}) as T; // each tool has its own answer
	}

	/** Takes an item of the panel's own menu. */
	async choose(item: string): Promise<void> {
		await this.panel.getByRole("button", { name: "Agent", exact: true }).click();
		await this.window.page.getByRole("menu").getByText(item, { exact: true }).click();
	}

	/** The number of the process of the agent that was started last. */
	get process(): number | undefined {
		return this.facts().findLast(({ started }) => started)?.pid;
	}
}

const parts = { "look-up": /\/\.local\/bin\//, agent: /programs\/agent\/index\.mjs/, bridge: /mcp\/index\.js/ };

/** What still runs for the agents of this home: agents, their bridges, and programs that are asked for their version. */
export function listRunning(home: string): string[] {
	const read = (id: string, name: string) => {
		try {
			return readFileSync(`/proc/${id}/${name}`, "utf8");
		} catch {
			return ""; // it has just ended
		}
	};
	return readdirSync("/proc")
		.filter((id) => /^\d+$/.test(id) && read(id, "environ").split("\0").includes(`HOME=${home}`))
		.flatMap((id) => Object.entries(parts).find(([, pattern]) => pattern.test(read(id, "cmdline")))?.[0] ?? [])
		.sort();
}

/** Below it all temporary files of the application lie, those with secrets among them. */
export function privateTemporaryFolder({ folder }: TestApplication): string {
	const path = join(folder, "tmp");
	mkdirSync(path, { recursive: true });
	return path;
}

/** How agents start the bridge to the tools of a window. */
export type BridgeStart = NonNullable<AgentFact["server"]>;

/** Lets the window start its agent, which tells how it reaches the tools. */
export async function startAgent(editor: TestWindow): Promise<BridgeStart> {
	const assistant = await AssistantPanel.allow(editor);
	const findStarts = () => assistant.facts().filter(({ server }) => server);
	const before = findStarts().length;
	await assistant.toggle();
	return vi.waitFor(() => findStarts()[before]!.server!, 60_000);
}

interface Content {
	type: string;
	text?: string;
	data?: string;
	mimeType?: string;
}

/** An agent's client, which starts the bridge as agents do. */
export class TestAgent {
	private constructor(readonly client: Client) {}

	static async connect(bridge: BridgeStart): Promise<TestAgent> {
		const client = new Client({ name: "test", version: "1" });
		await client.connect(new StdioClientTransport(bridge));
		return new TestAgent(client);
	}

	private async ask(name: string, data: object): Promise<{ isError: boolean; content: Content[] }> {
		const { content, isError = false } = await this.client.callTool(
			{ name, arguments: data as Record<string, unknown> },
			{ timeout: 120_000 },
		);
		return { isError, content: content as Content[] };
	}

	/** The tool's answer; of an image its bytes. */
	async call<T = PlainRecord>(name: string, data: object = {}): Promise<T> {
		const { isError, content } = await this.ask(name, data);
		expect(isError, `${name}: ${content[0]?.text}`).toBe(false);
		const [{ text, data: image }] = content as [Content];
		return (image === undefined ? JSON.parse(text!) : Buffer.from(image, "base64")) as T; // each tool has its own answer
	}

	/** Why the tool refuses. */
	async fail(name: string, data: object = {}): Promise<string> {
		const { isError, content } = await this.ask(name, data);
		expect(isError, `${name} answered ${content[0]?.text?.slice(0, 200)}`).toBe(true);
		return content[0]!.text!;
	}

	close(): Promise<void> {
		return this.client.close();
	}
}
