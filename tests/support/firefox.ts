/*
 * Starts a Firefox process with a throwaway profile, learns the address of its remote control from
 * what it prints, and steers one page over a WebSocket. Each command carries a number, by which
 * the message listener hands the answer to whoever waits for it. The session has to exist before
 * anything else, and the subscription to log entries comes before the navigation, so that errors
 * logged while the page loads are caught too. Process and profile last until the current test
 * ends.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { WebSocket } from "ws";

const settings = {
	"webgl.force-enabled": true,
	"browser.shell.checkDefaultBrowser": false,
	"datareporting.policy.dataSubmissionEnabled": false,
};

export interface FirefoxPage {
	/** The value of an expression in the page, as text. */
	evaluate(expression: string): Promise<string>;
	/** A picture of the page, in base64. */
	look(): Promise<string>;
	errors: string[];
}

/** Opens a page in Firefox, which needs a display to draw 3-D scenes. Controlled by the protocol that browsers have in common. */
export async function openFirefox(url: string, env: Record<string, string>): Promise<FirefoxPage> {
	const profile = mkdtempSync(join(tmpdir(), "firefox-"));
	const lines = Object.entries(settings).map(([name, value]) => `user_pref("${name}", ${value});`);
	// Firefox reads user.js when it starts, so the file must be there before the process is.
	writeFileSync(join(profile, "user.js"), lines.join("\n"));
	// Port 0 lets the system pick a free one, so that several browsers can run side by side; the
	// real address is then known from stderr alone.
	const browser = spawn("firefox-esr", ["--no-remote", "--profile", profile, "--remote-debugging-port=0"], {
		env: { ...process.env, ...env, HOME: profile },
		stdio: ["ignore", "ignore", "pipe"],
	});
	const ended = new Promise((resolve) => browser.once("exit", resolve));
	// Registered before the first wait, so that a start that fails is cleaned up as well. The
	// profile is removed after the exit, as a running browser still writes to it.
	onTestFinished(async () => {
		browser.kill();
		await ended;
		rmSync(profile, { recursive: true, force: true });
	});
	const address = await new Promise<string>((resolve, reject) => {
		let said = "";
		browser.stderr.on("data", (text) => {
			said += text;
			// Output comes in pieces of any size: they are gathered, and the line's end in the
			// pattern keeps half an address from matching.
			const found = /listening on (ws:\S+)\n/.exec(said);
			if (found) {
				resolve(found[1]!);
			}
		});
		browser.once("exit", () => reject(new Error(said)));
	});

	const socket = new WebSocket(`${address}/session`);
	await new Promise((resolve, reject) => socket.once("open", resolve).once("error", reject));
	const errors: string[] = [];
	const waiting = new Map<number, (answer: { error?: string; message?: string; result: never }) => void>();
	socket.on("message", (data) => {
		const message = JSON.parse(String(data));
		// Events have no id, so they find nobody waiting here and go on to the check below.
		waiting.get(message.id)?.(message);
		if (message.method === "log.entryAdded" && message.params.level === "error") {
			errors.push(message.params.text);
		}
	});
	let last = 0;
	const send = async <T>(method: string, params: object): Promise<T> => {
		const id = ++last;
		const answer = await new Promise<{ error?: string; message?: string; result: T }>((resolve) => {
			waiting.set(id, resolve);
			socket.send(JSON.stringify({ id, method, params }));
		});
		if (answer.error) {
			throw new Error(`${method}: ${answer.message}`);
		}
		return answer.result;
	};
	await send("session.new", { capabilities: {} });
	await send("session.subscribe", { events: ["log.entryAdded"] });
	const { contexts } = await send<{ contexts: { context: string }[] }>("browsingContext.getTree", {});
	const { context } = contexts[0]!;
	await send("browsingContext.navigate", { context, url, wait: "complete" });
	return {
		errors,
		async evaluate(expression) {
			const answer = await send<{ result?: { value: string } }>("script.evaluate", {
				expression: `String(${expression})`,
				target: { context },
				awaitPromise: true,
			});
			// An expression that throws is answered without a result, which gives an empty text.
			return answer.result?.value ?? "";
		},
		look: async () => (await send<{ data: string }>("browsingContext.captureScreenshot", { context })).data,
	};
}
