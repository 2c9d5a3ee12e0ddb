/*
 * Runs pointPnpmWorkspace on a project two levels below a temporary folder and compares the whole
 * resulting file, so that lines of the user, indents and line ends count as well. The helper point
 * returns undefined when the project has no such file afterwards.
 */
import { mkdir, mkdtemp, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { clean } from "../../../tests/support/file-shell.ts";
import { pointPnpmWorkspace } from "./pnpm-workspace.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

const own = { korvale: "file:a.tgz", "@korvale/core": "file:b.tgz" };
const written = `  "korvale": "file:a.tgz"\n  "@korvale/core": "file:b.tgz"\n`;

async function point(text?: string, around?: string): Promise<string | undefined> {
	const folder = await mkdtemp(join(tmpdir(), "workspace-"));
	onTestFinished(() => clean(folder));
	const project = join(folder, "games/one");
	await mkdir(project, { recursive: true });
	const path = join(project, "pnpm-workspace.yaml");
	if (around) {
		// Two levels above the project, so isInWorkspace has to climb past "games" to find it. Its
		// content isn't read.
		await writeFile(join(folder, "pnpm-workspace.yaml"), around);
	}
	if (text !== undefined) {
		await writeFile(path, text);
	}
	await pointPnpmWorkspace(project, own);
	return readFile(path, "utf8").catch(() => undefined);
}

// In the third case both old entries go, quoted or not, and the new ones stand right below the
// heading with the four spaces of their neighbours. A missing line break at the end stays missing.
test.each([
	["a new file", undefined, `packages:\n  - "."\noverrides:\n${written}`],
	["no overrides yet", "# ours\nallowBuilds:\n  sharp: true\n", `# ours\nallowBuilds:\n  sharp: true\noverrides:\n${written}`],
	[
		"the user's own beside older ones",
		`overrides: # keep\n    # because of a fault\n    '@korvale/core': file:old.tgz\n    is-odd>is-number: 6.0.0\n    korvale: "file:old.tgz"\nnodeLinker: hoisted`,
		`overrides: # keep\n${written.replace(/^ +/gm, "    ")}    # because of a fault\n    is-odd>is-number: 6.0.0\nnodeLinker: hoisted`,
	],
	["line ends of Windows", "nodeLinker: hoisted\r\n", `nodeLinker: hoisted\noverrides:\n${written}`.replaceAll("\n", "\r\n")],
])("the settings of pnpm name the packages: %s", async (_name, before, after) => {
	expect(await point(before)).toBe(after);
});

test("a project stays in its larger workspace, and overrides that can't be read stop the installation", async () => {
	expect(await point(undefined, 'packages: ["games/*"]')).toBeUndefined();
	// Entries on the heading's own line make setOverrides return undefined, which becomes this
	// error before anything is written.
	await expect(point("overrides: { is-odd: 1.0.0 }")).rejects.toThrow("Write each of them on a line of its own.");
});
