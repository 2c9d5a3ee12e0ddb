import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { openShell } from "../../testing/open-shell.ts";
import { awaitFirstPage, explainFailure, requireOwnProfile } from "./start-failure.ts";

afterEach(() => {
	vi.unstubAllEnvs();
	vi.restoreAllMocks();
});

test("a browser that a policy closes to others makes way for the next one, and the reason is told", async () => {
	const bin = mkdtempSync(join(tmpdir(), "closed-browser-"));
	onTestFinished(() => rmSync(bin, { recursive: true }));
	const script = "#!/bin/sh\necho 'DevTools remote debugging is disallowed by the system admin.' >&2\nsleep 1000\n";
	mkdirSync(join(bin, "first"));
	writeFileSync(join(bin, "first/google-chrome"), script, { mode: 0o755 });
	vi.stubEnv("PATH", `${bin}/first${delimiter}${process.env.PATH}`);
	const warn = vi.spyOn(console, "warn").mockReturnValue();
	const shell = await openShell();
	onTestFinished(() => shell.end());
	const page = await shell.open();
	expect(await page.run(() => 1 + 1)).toBe(2);
	expect(warn.mock.calls.flat()).toContainEqual(expect.stringMatching(/google-chrome can't be used.*"RemoteDebuggingAllowed"/));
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
