import { spawnSync } from "node:child_process";
import { rmSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { TestProject } from "vitest/node";

declare module "vitest" {
	export interface ProvidedContext {
		builtApplication: string;
	}
}

/**
 * Builds the application once for all tests of a run, into a folder of its own: others may build or run it meanwhile.
 * `KORVALE_BUILD` names a built one that is used as it is.
 */
export default function buildForTests(project: TestProject) {
	const given = process.env.KORVALE_BUILD;
	const folder = given ?? fileURLToPath(new URL(`../../build/tests-${process.pid}`, import.meta.url));
	if (!given) {
		// As `npm start` does it: the test runner's own environment would make it a build for tests.
		const { NODE_ENV, VITEST, ...env } = process.env;
		const script = fileURLToPath(new URL("../../scripts/build.mjs", import.meta.url));
		if (spawnSync(process.execPath, [script, folder], { stdio: "inherit", env }).status !== 0) {
			throw new Error("The application could not be built. The lines above say why.");
		}
	}
	project.provide("builtApplication", folder);
	return () => {
		if (!given) {
			rmSync(folder, { recursive: true, force: true });
		}
	};
}
