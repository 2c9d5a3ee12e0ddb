import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { openShell } from "../../testing/open-shell.ts";
import { findBrowser } from "./find-browser.ts";
import { awaitFirstPage, explainFailure, requireOwnProfile } from "./start-failure.ts";

vi.mock(import("node:fs"), async (getOriginal) => {
	const original = await getOriginal();
	return { ...original, readFileSync: vi.fn(original.readFileSync) as unknown as typeof original.readFileSync };
});

afterEach(() => {
	vi.unstubAllEnvs();
	vi.restoreAllMocks();
});

test("a browser that a policy closes to others makes way for the next one, which may need a start without its sandbox", async () => {
	const bin = mkdtempSync(join(tmpdir(), "closed-browser-"));
	onTestFinished(() => rmSync(bin, { recursive: true }));
	const add = (name: string, ...lines: string[]) => writeFileSync(join(bin, name), ["#!/bin/sh", ...lines].join("\n"), { mode: 0o755 });
	add("google-chrome", "echo 'DevTools remote debugging is disallowed by the system admin.' >&2", "sleep 1000");
	const failOnce = `if mkdir '${bin}/tried'; then echo 'No usable sandbox!' >&2; exit 1; fi`;
	add("google-chrome-stable", failOnce, `exec '${findBrowser()}' "$@"`);
	vi.stubEnv("PATH", `${bin}${delimiter}${process.env.PATH}`);
	const warn = vi.spyOn(console, "warn").mockReturnValue();
	const shell = await openShell();
	onTestFinished(() => shell.end());
	const page = await shell.open();
	expect(await page.run(() => 1 + 1)).toBe(2);
	expect(warn.mock.calls.flat()).toEqual([
		expect.stringMatching(/google-chrome can't be used.*"RemoteDebuggingAllowed"/),
		expect.stringContaining("pages run without it"),
	]);
}, 40_000);

test("pages that a policy hides are asked for, and the refusal is heard", async () => {
	const answers: Record<string, object> = {
		"Target.getTargets": { targetInfos: [{ targetId: "1", type: "page", attached: false }] },
	};
	const send = vi.fn(async (method: string) => {
		if (!answers[method]) {
			throw new Error(`${method}: Not allowed`);
		}
		return answers[method];
	});
	const devtools = { send: send as never };
	const refusal = "Target.attachToTarget: Not allowed";
	await expect(awaitFirstPage(devtools, new Promise(() => {}), 1)).rejects.toThrow(refusal);
	expect(explainFailure("/usr/bin/chromium", refusal, "").reason).toContain("DeveloperToolsAvailability");
	send.mockClear();
	await awaitFirstPage(devtools, Promise.resolve(), 1);
	expect(send).not.toHaveBeenCalled();
});

test("a profile that a policy has replaced is noticed on Windows, and no other", () => {
	const folder = mkdtempSync(join(tmpdir(), "shared-profile-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const answer = (code: string) =>
		writeFileSync(join(folder, "System32/reg.exe"), `#!/bin/sh\ncase "$2" in ${code} exit 0;; esac\nexit 1\n`, { mode: 0o755 });
	mkdirSync(join(folder, "System32"));
	vi.stubEnv("SystemRoot", folder);
	const check = (program = "chrome.exe") => requireOwnProfile(program, folder);
	answer("HKCU*Chrome)");
	expect(check).not.toThrow();
	vi.spyOn(process, "platform", "get").mockReturnValue("win32");
	expect(check).toThrow("UserDataDir");
	expect(() => check("msedge.exe")).not.toThrow();
	writeFileSync(join(folder, "lockfile"), "");
	expect(check).not.toThrow();
});

test("other failures are told in the browser's own last words", () => {
	const failure = explainFailure("/usr/bin/chromium", "The browser has exited.", "Missing X server or $DISPLAY\n");
	expect(failure).toEqual({
		reason: "/usr/bin/chromium can't be used. The browser has exited.\nMissing X server or $DISPLAY",
		lacksSandbox: false,
	});
	expect(explainFailure("chrome", "The browser has exited.", "FATAL: No usable sandbox! If you are").lacksSandbox).toBe(true);
});

test.each([
	["snap.node.node (enforce)", "/snap/bin/chromium", true],
	["snap.node.node (enforce)", "/usr/bin/google-chrome", false],
	["unconfined", "/snap/bin/chromium", false],
])("a program that the system calls %s can't hear %s: %s", (label, browser, isDeaf) => {
	vi.mocked(readFileSync).mockReturnValue(label);
	onTestFinished(() => void vi.mocked(readFileSync).mockReset());
	expect(explainFailure(browser, "The browser has exited.", "").reason.includes("a terminal outside of that snap")).toBe(isDeaf);
});
