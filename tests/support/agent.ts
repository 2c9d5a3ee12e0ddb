import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Client } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import type { PlainRecord } from "korvale";
import { expect, vi } from "vitest";
import type { TestApplication } from "./application.ts";
import type { TestWindow } from "./window.ts";

/** How agents start the bridge to the tools of a window. */
export interface BridgeStart {
	command: string;
	args: string[];
	env: Record<string, string>;
}

/** Puts a stand-in for a coding agent where the editor looks for one. Before the application starts. */
export function installAgent(application: TestApplication): void {
	const programs = join(application.folder, "home/.local/bin");
	mkdirSync(programs, { recursive: true });
	const agent = fileURLToPath(new URL("programs/agent.mjs", import.meta.url));
	writeFileSync(join(programs, "claude"), `#!/bin/sh\nexec "${process.execPath}" "${agent}" "$@"\n`);
	chmodSync(join(programs, "claude"), 0o755);
}

/** Lets the window start its agent, which tells how it reaches the tools. */
export async function startAgent(editor: TestWindow): Promise<BridgeStart> {
	const told = join(editor.application.folder, "home/bridge.json");
	rmSync(told, { force: true });
	await editor.click("Edit", "Preferences...");
	await editor.page.getByLabel("Enable experimental features").setChecked(true);
	await editor.click("Close", "AI Assistant");
	return vi.waitFor(() => JSON.parse(readFileSync(told, "utf8")), 30_000);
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

	/** The tool's answer; of a picture its bytes. */
	async call<T = PlainRecord>(name: string, data: object = {}): Promise<T> {
		const { isError, content } = await this.ask(name, data);
		expect(isError, `${name}: ${content[0]?.text}`).toBe(false);
		const [{ text, data: picture }] = content as [Content];
		return (picture === undefined ? JSON.parse(text!) : Buffer.from(picture, "base64")) as T; // each tool has its own answer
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
