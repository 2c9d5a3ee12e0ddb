/*
 * Tests how starts take turns, recognize a running editor, and leave signals and the choice of an
 * editor to others. Most tests prepare a file in a temporary folder, because two things in it
 * decide the outcome: the process id it contains and its modification time. The ids belong to this
 * process, to its parent, which is alive meanwhile, or to a finished `true`, which stands for a
 * crash.
 */
import { spawnSync } from "node:child_process";
import { accessSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
// @ts-expect-error: scripts have no types
import { endWithStarter, noteRunning, takeTurn } from "./starter.mjs";

// The wrapper still calls the original, so the other tests reach the real disk while one lets a
// single call fail.
vi.mock(import("node:fs"), async (getOriginal) => {
	const original = await getOriginal();
	return { ...original, accessSync: vi.fn(original.accessSync) };
});

test.each(["SIGINT", "SIGHUP"] as const)("after %s, the application itself decides when it ends", (signal) => {
	const hear = vi.fn();
	for (const name of ["SIGINT", "SIGHUP"] as const) {
		// Stands for the application's own listener. Without one, the starter's handler would send
		// the signal again and end the test process.
		process.on(name, hear);
		onTestFinished(() => void process.off(name, hear));
	}
	const forget = vi.spyOn(globalThis, "clearInterval");
	endWithStarter();
	expect(forget).not.toHaveBeenCalled();
	process.emit(signal);
	expect(forget).toHaveBeenCalledOnce();
	// Also uses up the starter's one-time listener for the other signal, which would otherwise
	// outlive this test.
	process.emit(signal === "SIGINT" ? "SIGHUP" : "SIGINT");
	expect(hear).toHaveBeenCalledTimes(2);
	forget.mockRestore();
});

test("a second start waits for the first, and not for one that was killed", async () => {
	const folder = mkdtempSync(join(tmpdir(), "starts-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const file = join(folder, "build/.starting");
	mkdirSync(join(folder, "build"));
	// spawnSync returns after the process has ended, so the file names a dead holder and gets
	// removed.
	writeFileSync(file, String(spawnSync("true").pid));
	const log = vi.spyOn(console, "log").mockImplementation(() => {});
	const endFirst = await takeTurn(file);
	const turns: string[] = [];
	const second = takeTurn(file).then((end: () => void) => {
		turns.push("second");
		end();
	});
	// The message shows that the second start has met the first one's file. Ending the first turn
	// earlier would prove nothing.
	await vi.waitFor(() => expect(log).toHaveBeenCalledOnce());
	turns.push("first ends");
	endFirst();
	await second;
	expect(turns).toEqual(["first ends", "second"]);
	log.mockRestore();
});

test.each([
	["this process", process.pid, Date.now() / 1000 - process.uptime() - 1],
	["a program that came after a restart of the computer", process.ppid, 0],
])("a start doesn't wait for one that was killed and whose id has %s", async (_, id, time) => {
	const folder = mkdtempSync(join(tmpdir(), "starts-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const file = join(folder, ".starting");
	writeFileSync(file, String(id));
	utimesSync(file, time, time);
	const end = await takeTurn(file);
	// A newer time means that the file was removed and written again, rather than kept.
	expect(statSync(file).mtimeMs / 1000).toBeGreaterThan(time + 1);
	end();
});

test.each([
	["runs", process.ppid, 0, true],
	["was ended long ago, and whose id another program has", process.ppid, 600, false],
	["has crashed", spawnSync("true").pid, 0, false],
])("a start knows an editor that %s", (_, id, age, isRunning) => {
	const folder = mkdtempSync(join(tmpdir(), "starts-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const file = join(folder, ".running");
	writeFileSync(file, String(id));
	utimesSync(file, Date.now() / 1000 - age, Date.now() / 1000 - age);
	expect(noteRunning(file)).toBe(isRunning);
	expect(Number(readFileSync(file, "utf8"))).toBe(isRunning ? id : process.pid);
});

test("a start that can't note itself goes on", () => {
	const folder = mkdtempSync(join(tmpdir(), "starts-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	// Reading and writing both throw for a folder, and neither error may get out.
	expect(noteRunning(folder)).toBe(false); // nobody can write a file there
});

test("nobody waits for what a killed start has left in a folder that can't be changed", async () => {
	const folder = mkdtempSync(join(tmpdir(), "starts-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const file = join(folder, ".starting");
	writeFileSync(file, "left");
	vi.mocked(accessSync).mockImplementationOnce(() => {
		throw new Error("EACCES");
	});
	// Ending the turn at once must not delete the file either, since this start never owned it.
	(await takeTurn(file))();
	expect(readFileSync(file, "utf8")).toBe("left");
});

test.runIf(process.platform === "linux")("npm's choice of an editor isn't the user's", () => {
	const folder = mkdtempSync(join(tmpdir(), "editor-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	writeFileSync(join(folder, "package.json"), '{ "scripts": { "start": "node start.mjs" } }');
	const code = `import { dropEditorOfNpm } from ${JSON.stringify(join(import.meta.dirname, "starter.mjs"))};
		dropEditorOfNpm();
		console.log(process.env.EDITOR ?? "none");`;
	writeFileSync(join(folder, "start.mjs"), code);
	// Without this, the EDITOR of whoever runs the tests would reach npm in the first start and
	// count as the user's choice.
	const { EDITOR: _, ...env } = process.env;
	const start = (own: object) =>
		spawnSync("npm", ["start", "--silent"], { cwd: folder, env: { ...env, ...own }, encoding: "utf8" }).stdout.trim();
	expect([start({}), start({ EDITOR: "emacs" })]).toEqual(["none", "emacs"]);
});
