/*
 * Runs prepareEnvironment on real files in a temporary folder, and completeSearchPath with a
 * script as the user's shell. Each call gets its own environment object, so the variables of the
 * test process stay as they are. The folder is shared and what a test writes stays there until the
 * end: the ".env" file of the first test is still present in the later ones.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, onTestFinished, test, vi } from "vitest";
import { prepareEnvironment } from "./environment.ts";
import { completeSearchPath } from "./search-path.ts";

const folder = mkdtempSync(join(tmpdir(), "environment-"));
afterAll(() => rmSync(folder, { recursive: true }));

const installation = { usageEndpoint: "", updateFeed: "", sketchfabClientId: "", materialSnippets: "" };

/**
 * Returns the object it was given, which prepareEnvironment changes in place. Packaged is the
 * default, because a run from the sources would set DEBUG by itself.
 */
function prepare(workingFolder: string, environment: NodeJS.ProcessEnv = {}, isPackaged = true): NodeJS.ProcessEnv {
	prepareEnvironment(workingFolder, isPackaged, installation, environment);
	return environment;
}

test("of a file in the working folder only the editor's own settings count, and the environment wins", () => {
	const file = "DEBUG=yes\nEDITOR_TOOLS_URL=https://tools.example\nSPACE_SECRET=hidden\nNODE_OPTIONS=--inspect\n";
	writeFileSync(join(folder, ".env"), file);
	// DEBUG keeps "no", as it was set before. SPACE_SECRET and NODE_OPTIONS are dropped, since
	// they aren't among the names taken from a file.
	expect(prepare(folder, { SHELL: "/bin/zsh", DEBUG: "no" })).toEqual({
		SHELL: "/bin/zsh",
		DEBUG: "no",
		EDITOR_TOOLS_URL: "https://tools.example",
	});
});

test("the file of a project is left alone, from every folder in it", () => {
	const inside = join(folder, "game/assets/models");
	mkdirSync(inside, { recursive: true });
	writeFileSync(join(folder, "game/project.kvleditor"), "{}");
	// Both folders get a file of their own, so DEBUG can be missing only because of the project.
	// From "models" the search climbs through "assets" to "game", where it finds
	// project.kvleditor.
	for (const path of [join(folder, "game"), inside]) {
		writeFileSync(join(path, ".env"), "DEBUG=yes\n");
		expect(prepare(path)).not.toHaveProperty("DEBUG");
	}
});

test("windows get the addresses of help pages and asset services", () => {
	const addresses = { helpPages: { forum: "https://forum.example" }, marketplaces: { polyhaven: "https://haven.example" } };
	const environment: NodeJS.ProcessEnv = {};
	prepareEnvironment(folder, true, { ...installation, ...addresses }, environment);
	expect([environment.HELP_PAGES, environment.MARKETPLACES]).toEqual(Object.values(addresses).map((urls) => JSON.stringify(urls)));
});

test("a missing shell is filled in, and a run from the sources debugs", () => {
	// A folder without a ".env" file. The one in its parent has DEBUG=yes, but only the working
	// folder itself is read.
	mkdirSync(join(folder, "bare"));
	expect(prepare(join(folder, "bare")).SHELL).toMatch(/^\/.+/);
	expect(prepare(join(folder, "bare"))).not.toHaveProperty("DEBUG");
	expect(prepare(join(folder, "bare"), {}, false).DEBUG).toBe("true");
	expect(prepare(join(folder, "bare"), { DEBUG: "1" }, false).DEBUG).toBe("1");
});

test("started in PowerShell 7 on Windows, it finds the modules of the system's own", () => {
	vi.spyOn(process, "platform", "get").mockReturnValue("win32");
	// Restores the platform even if the expectation fails, so that the next test runs with the
	// real one.
	onTestFinished(() => void vi.restoreAllMocks());
	expect(prepare(folder, { PSModulePath: "C:\\Program Files\\PowerShell\\7\\Modules" })).not.toHaveProperty("PSModulePath");
});

test("started from the desktop, it finds the programs that the user's shell finds", async () => {
	const shell = join(folder, "shell");
	// Prints a greeting, as login scripts may, puts a folder in front of PATH and runs the command
	// in its second argument.
	writeFileSync(shell, '#!/bin/sh\necho "Welcome back"\nPATH="/home/me/node/bin:$PATH"\neval "$2"\n', { mode: 0o755 });
	const environment = { SHELL: shell, PATH: "/usr/bin:/bin" };
	await completeSearchPath(environment);
	// The greeting must not end up in the result. Folders already known keep their place at the
	// front, and the new one is appended.
	expect(environment.PATH).toBe("/usr/bin:/bin:/home/me/node/bin");
});
