import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
// @ts-expect-error: scripts have no types
import { endWithStarter, takeTurn } from "./starter.mjs";

test.each(["SIGINT", "SIGHUP"] as const)("after %s, the application itself decides when it ends", (signal) => {
	const hear = vi.fn();
	for (const name of ["SIGINT", "SIGHUP"] as const) {
		process.on(name, hear);
		onTestFinished(() => void process.off(name, hear));
	}
	const forget = vi.spyOn(globalThis, "clearInterval");
	endWithStarter();
	expect(forget).not.toHaveBeenCalled();
	process.emit(signal);
	expect(forget).toHaveBeenCalledOnce();
	process.emit(signal === "SIGINT" ? "SIGHUP" : "SIGINT");
	expect(hear).toHaveBeenCalledTimes(2);
	forget.mockRestore();
});

test("a second start waits for the first, and not for one that was killed", async () => {
	const folder = mkdtempSync(join(tmpdir(), "starts-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const file = join(folder, "build/.starting");
	mkdirSync(join(folder, "build"));
	writeFileSync(file, String(spawnSync("true").pid));
	const log = vi.spyOn(console, "log").mockImplementation(() => {});
	const endFirst = await takeTurn(file);
	const turns: string[] = [];
	const second = takeTurn(file).then((end: () => void) => {
		turns.push("second");
		end();
	});
	await vi.waitFor(() => expect(log).toHaveBeenCalledTimes(2));
	turns.push("first ends");
	endFirst();
	await second;
	expect(turns).toEqual(["first ends", "second"]);
	log.mockRestore();
});

test.runIf(process.platform === "linux")("npm's choice of an editor isn't the user's", () => {
	const folder = mkdtempSync(join(tmpdir(), "editor-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	writeFileSync(join(folder, "package.json"), '{ "scripts": { "start": "node start.mjs" } }');
	const code = `import { dropEditorOfNpm } from ${JSON.stringify(join(import.meta.dirname, "starter.mjs"))};
		dropEditorOfNpm();
		console.log(process.env.EDITOR ?? "none");`;
	writeFileSync(join(folder, "start.mjs"), code);
	const { EDITOR: _, ...env } = process.env;
	const start = (own: object) =>
		spawnSync("npm", ["start", "--silent"], { cwd: folder, env: { ...env, ...own }, encoding: "utf8" }).stdout.trim();
	expect([start({}), start({ EDITOR: "emacs" })]).toEqual(["none", "emacs"]);
});
