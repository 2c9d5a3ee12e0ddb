/*
 * Builds a tiny project in a temporary folder with the application's own Vite settings and
 * collects the warnings, to check which directives are reported.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { build, createLogger } from "vite";
import { expect, test } from "vitest";
import config from "../vite.config.ts";

test("a build tells of words for a compiler in our own code, not of those in packages", async () => {
	const root = mkdtempSync(join(tmpdir(), "build-warnings-"));
	const write = (name: string, text: string) => {
		mkdirSync(dirname(join(root, name)), { recursive: true });
		writeFileSync(join(root, name), text);
	};
	// The two directives differ, so that the warning shows which file it is about.
	write("node_modules/menus/index.js", '"use no memo"; export const menu = "File";');
	write("page.js", '"use no memory"; import { menu } from "menus"; document.title = menu;');
	const logger = createLogger("warn");
	const warnings: string[] = [];
	logger.warn = (text) => void warnings.push(text);
	const rolldownOptions = { ...config.build!.rolldownOptions, input: join(root, "page.js") };
	try {
		// The settings are passed directly, so Vite must not look for a file with them. The result
		// stays in memory.
		await build({ ...config, configFile: false, root, customLogger: logger, build: { ...config.build, write: false, rolldownOptions } });
	} finally {
		rmSync(root, { recursive: true, force: true });
	}
	expect(warnings).toEqual([expect.stringContaining("use no memory")]);
});
