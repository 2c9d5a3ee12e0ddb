/*
 * Tests the storage of secrets on macOS and Windows without touching the real one. `answer`
 * replaces the constructor of `Child` by a function that plays the system's program and records
 * its command lines. `keepAndRemove` then goes through writing, reading and removing, and the
 * recorded lines must not contain the secret.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Sender } from "../http/server.ts";
import type { ProcessReaper } from "../process-reaper.ts";
import { Child } from "./child.ts";

import { createSecrets } from "./secrets.ts";

vi.mock("./child.ts", () => ({ Child: vi.fn() }));

let profile: string;
beforeEach(() => {
	profile = mkdtempSync(join(tmpdir(), "secrets-"));
});
afterEach(() => {
	vi.restoreAllMocks();
	rmSync(profile, { recursive: true });
});

/**
 * Spaces, quotes, a backslash and characters outside ASCII would each reveal a step that loses or
 * misreads them.
 */
const secret = 'ü "quoted" \\ 密';

/** Stands for the system's program. Answers what it was given as arguments. */
function answer(run: (args: string[], input: string) => string | null): string[] {
	const seen: string[] = [];
	// An arrow function could not be called with `new`. A null from `run` becomes exit code 1,
	// which the tested code takes for a failure.
	vi.mocked(Child).mockImplementation(function (this: Child, _reaper, program, args, options) {
		seen.push([program, ...args].join(" "));
		const stdout = run(args, options?.input ?? "");
		return Object.assign(this, { result: Promise.resolve({ code: stdout === null ? 1 : 0, stdout: stdout ?? "", stderr: "" }) });
	});
	return seen;
}

/** Each as in a new session. */
const secrets = () => createSecrets({} as ProcessReaper, "korvale", profile); // the stand-in needs no reaper
const sender = {} as Sender; // isn't asked

/**
 * Each call of `secrets()` starts with an empty memory, so every read here has to reach the
 * storage.
 */
async function keepAndRemove(): Promise<void> {
	await secrets()["secrets.write"](sender, "shop", secret);
	expect(await secrets()["secrets.read"](sender, "shop")).toBe(secret);
	expect(await secrets()["secrets.read"](sender, "other")).toBe(null);
	await secrets()["secrets.remove"](sender, "shop");
	expect(await secrets()["secrets.read"](sender, "shop")).toBe(null);
}

test("macOS keeps secrets in its keychain, and no command line shows them", async () => {
	vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
	let kept: [name: string, value: string] | null = null;
	const seen = answer((args, input) => {
		// For the `-i` call there is no `-a`, so this is just the first argument, and it isn't
		// used.
		const name = args[args.indexOf("-a") + 1];
		const added = /"-s" "korvale" "-a" "(.+)" -w (\S+)\n$/.exec(input);
		if (added) {
			kept = [added[1]!, added[2]!];
		} else if (args[0] === "delete-generic-password") {
			kept = null;
		}
		return args[0] === "find-generic-password" ? (kept?.[0] === name ? `${kept![1]}\n` : null) : "";
	});
	await keepAndRemove();
	expect(seen.join()).not.toContain(Buffer.from(secret).toString("base64"));
});

test("Windows encrypts secrets into files", async () => {
	vi.spyOn(process, "platform", "get").mockReturnValue("win32");
	// Stands for encryption. Reversing twice gives the text again, so one answer serves for both
	// directions. The line break added to it has to be trimmed by the tested code.
	const reverse = (text: string) => [...text].reverse().join("");
	const seen = answer((_, input) => `${reverse(input)}\r\n`);
	await secrets()["secrets.write"](sender, "shop", secret);
	const [file] = readdirSync(join(profile, "secrets"));
	expect(readFileSync(join(profile, "secrets", file!), "utf8")).toBe(reverse(Buffer.from(secret).toString("base64")));
	await keepAndRemove();
	expect(seen.join()).not.toContain(Buffer.from(secret).toString("base64"));
});
