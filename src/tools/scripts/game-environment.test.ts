/*
 * Writes small sets of env files into a temporary folder and reads them with
 * `readGameEnvironment`. Each result has to match the value in the table and also what Vite's own
 * `loadEnv` makes of the same folder, so the bundler decides in the end.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { loadEnv } from "vite";
import { expect, onTestFinished, test, vi } from "vitest";
import { readGameEnvironment } from "./game-environment.ts";

test.each<[string, Record<string, string>, string | undefined]>([
	["stands in one file", { ".env": "VITE_SERVER=https://games.example # ours" }, "https://games.example"],
	["is quoted", { ".env": 'export VITE_SERVER="a # b"' }, "a # b"],
	["differs from player to player", { ".env": "VITE_SERVER=a", ".env.local": "VITE_SERVER=b" }, "b"],
	["differs while the game is developed", { ".env.development": "VITE_SERVER=a", ".env.local": "VITE_SERVER=b" }, "a"],
	["differs in both", { ".env.development": "VITE_SERVER=a", ".env.development.local": "VITE_SERVER=b" }, "b"],
	["is only meant for players", { ".env.production": "VITE_SERVER=a" }, undefined],
	// biome-ignore lint/suspicious/noTemplateCurlyInString: such files write their variables alike
	["names others", { ".env": "VITE_SERVER=$HOST:${PORT}/${TO:-api}\nHOST=http://$NAME\nNAME=a\nPORT=1" }, "http://a:1/api"],
	["names itself", { ".env": "VITE_SERVER=a$VITE_SERVER" }, "a"],
	["has a sign of its own", { ".env": "VITE_SERVER=a\\$b" }, "a$b"],
	["names one of the session", { ".env": "VITE_SERVER=$SESSION" }, "e"],
	["lies beside a folder", { ".env/bin/python": "", ".env.local": "VITE_SERVER=a" }, "a"],
])("a game learns its variable as from its bundler if it %s", (_, files, server) => {
	const folder = mkdtempSync(join(tmpdir(), "environment-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	// A session variable is returned as it is, without filling in references: the "$d" must
	// survive, though the same text in a file would lose it.
	vi.stubEnv("VITE_SESSION", "c$d");
	vi.stubEnv("SESSION", "e");
	onTestFinished(() => void vi.unstubAllEnvs());
	for (const [name, text] of Object.entries(files)) {
		// For ".env/bin/python" this makes ".env" itself a folder, which the reader must skip
		// instead of failing on it.
		mkdirSync(dirname(join(folder, name)), { recursive: true });
		writeFileSync(join(folder, name), text);
	}
	// `loadEnv` doesn't return these five, so they are taken off before the comparison.
	const { BASE_URL, MODE, DEV, PROD, SSR, ...variables } = readGameEnvironment(folder);
	expect(variables.VITE_SERVER).toBe(server);
	// The whole set counts: a variable without the prefix, such as HOST, would fail here.
	expect(variables).toEqual(loadEnv("development", folder));
});
