/*
 * Checks, with faked time and a faked platform, which errors make `patiently` try again and which
 * it passes on at once.
 */
import { afterEach, expect, test, vi } from "vitest";
import { patiently } from "./patiently.ts";

afterEach(() => {
	vi.restoreAllMocks();
	vi.useRealTimers();
});

/** A file that another program holds for two seconds. */
function holdFile(code: string): () => string {
	const start = performance.now();
	return () => {
		if (performance.now() - start < 2000) {
			throw Object.assign(new Error(`${code}: operation not permitted`), { code });
		}
		return "replaced";
	};
}

test.each([
	["win32", "EPERM", true],
	["win32", "EACCES", true],
	["win32", "EBUSY", true],
	["win32", "ENOENT", false],
	// There, it is about rights, and waiting doesn't help.
	["linux", "EPERM", false],
] as const)("%s, %s: a change waits for the other program: %s", async (platform, code, waits) => {
	// `patiently` and `holdFile` both measure with `performance.now()`, so it has to advance
	// together with the timers.
	vi.useFakeTimers({ toFake: ["performance", "setTimeout"] });
	vi.spyOn(process, "platform", "get").mockReturnValue(platform);
	const change = vi.fn(holdFile(code));
	const outcome = patiently(change).catch((error) => error.code);
	// Three seconds lie beyond the two for which the file is held, but within the usual patience
	// of five.
	await vi.advanceTimersByTimeAsync(3000);
	expect(await outcome).toBe(waits ? "replaced" : code);
});
