/*
 * Checks which commands the package managers are started with and what becomes of their output,
 * without starting any. Each call of answer queues one faked terminal, and each run takes the
 * next, so a test queues as many answers as it expects runs: two where a flag is tried after a
 * failure. The lock files in a fresh folder steer the choice of manager, command and flag.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Observable } from "korvale";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { execNodePty, type NodePtyInstance } from "../../tools/node-pty.ts";
import { choosePackageManager, installDependencies, updatePackage } from "./package-managers.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../tools/node-pty.ts", () => ({ execNodePty: vi.fn() }));
vi.mock("../../tools/process.ts", async (importActual) => ({
	...(await importActual<object>()),
	// Lets the case with bun.lock below fall back to npm, though its lock file is the only one.
	isPackageManagerAvailable: async (name: string) => name !== "bun",
}));

let folder: string;
beforeEach(() => {
	folder = mkdtempSync(join(tmpdir(), "korvale-manager-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** So that Corepack asks nothing that nobody sees. */
const variables = { COREPACK_ENABLE_DOWNLOAD_PROMPT: "0" };

const answer = (code: number, text = "") =>
	vi.mocked(execNodePty).mockImplementationOnce(async () => {
		const onGetDataObservable = new Observable<string>();
		// The text comes only with wait, because install adds its listener after the terminal has
		// been handed over. Sent earlier, it would reach nobody.
		const wait = async () => {
			onGetDataObservable.notify(text);
			return code;
		};
		return { onGetDataObservable, wait } as unknown as NodePtyInstance; // all that is used of it
	});

test("a package manager that fails is a failure, with what it said last", async () => {
	answer(1, "\u001b[31mnpm error\u001b[0m trees is not on the registry\r\n");
	await expect(updatePackage("npm", folder, "trees")).rejects.toThrow('"npm" ended with status 1:\nnpm error trees is not on the registry');
});

test("Yarn updates a package with the command that its version has", async () => {
	for (const [lock, args] of [
		["# yarn lockfile v1\n", ["upgrade", "trees"]],
		["__metadata:\n  version: 8\n", ["up", "-R", "trees"]],
	] as const) {
		writeFileSync(join(folder, "yarn.lock"), lock);
		answer(0);
		await updatePackage("yarn", folder, "trees");
		expect(execNodePty).toHaveBeenLastCalledWith("", { file: "yarn", args, cwd: folder, variables });
	}
});

test("on a disk without links, npm installs packages without those to their programs", async () => {
	// As a terminal gets it: each line begins with the progress, which is then erased.
	const begin = "⠙\x1b[1G\x1b[0K\x1b[1mnpm\x1b[22m \x1b[31merror\x1b[39m";
	// The failed call has to be recognized as "symlink" in spite of the escape codes, for
	// findRemedy to answer with --no-bin-links.
	answer(1, `${begin} \x1b[94mcode\x1b[39m ENOSYS\r\n${begin} \x1b[94msyscall\x1b[39m symlink\r\n${begin} path ../vite/bin/vite.js\r\n`);
	answer(0);
	await installDependencies("npm", folder);
	expect(execNodePty).toHaveBeenLastCalledWith("", { file: "npm", args: ["i", "--no-bin-links"], cwd: folder, variables });
	// "chmod" has no remedy, so there is one run and one answer, and describeFailure adds the
	// advice about the disk.
	answer(1, "npm error code EPERM\r\nnpm error syscall chmod\r\n");
	await expect(installDependencies("npm", folder)).rejects.toThrow("Move the project to another one");
});

// A single foreign lock file wins over the named manager, as pnpm does in the first case. Locks of
// two managers decide nothing, and without a name or a lock it is yarn.
test.each([
	["pnpm", "npm", ["pnpm-lock.yaml"]],
	["npm", "npm", ["pnpm-lock.yaml", "package-lock.json"]],
	["npm", "npm", []],
	["yarn", undefined, []],
	["npm", "npm", ["bun.lock"]],
])("a project is installed with %s if its file names %s and there is %j", async (expected, named, locks) => {
	for (const name of locks) {
		writeFileSync(join(folder, name), "");
	}
	expect(await choosePackageManager(folder, named)).toBe(expected);
});

test.each([
	["{}", "--legacy-peer-deps"],
	['{ "packages": { "node_modules/react": { "peer": true } } }', "--force"],
])("packages that npm only takes with a flag are installed with it, and none is removed", async (lock, flag) => {
	// findRemedy reads this after the first failure: "peer": true in it means --force, anything
	// else --legacy-peer-deps.
	writeFileSync(join(folder, "package-lock.json"), lock);
	answer(1, "npm error code ERESOLVE\r\nnpm error this command with --force or --legacy-peer-deps\r\nnpm error to accept\r\n");
	answer(0);
	await installDependencies("npm", folder);
	expect(execNodePty).toHaveBeenLastCalledWith("", { file: "npm", args: ["i", flag], cwd: folder, variables });
});
