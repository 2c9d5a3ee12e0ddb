import { expect, test, vi } from "vitest";

const modules = import.meta.glob(["./**/*.ts", "!./**/*.test.ts", "!./**/*.page.ts", "!./draw/**"]);

// A class can't extend one whose module is still loading, so import cycles break only when some modules come first.
test("any module may be loaded first, without a page", { timeout: 120_000 }, async () => {
	expect(Object.keys(modules).length).toBeGreaterThan(50);
	for (const [path, load] of Object.entries(modules)) {
		vi.resetModules();
		await expect(load(), path).resolves.toBeDefined();
	}
});
