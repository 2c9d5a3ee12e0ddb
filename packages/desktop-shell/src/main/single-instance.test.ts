import { mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { createConnection } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { becomeOnlyInstance, type Start } from "./single-instance.ts";

let folder: string;

beforeEach(() => {
	folder = mkdtempSync(join(tmpdir(), "instance-test-"));
});

afterEach(() => rmSync(folder, { recursive: true }));

const start = (name: string): Start => ({ commandLine: ["node", "editor", name], workingFolder: "/" });

test("a damaged line from outside ends nothing", async () => {
	const starts: Start[] = [];
	const instance = await becomeOnlyInstance(folder, start("first"), (start) => {
		starts.push(start);
		return "It runs already.";
	});
	for (const line of ["{ broken", "null", '{"commandLine":"x"}', '{"commandLine":[1],"workingFolder":"/"}']) {
		const socket = createConnection(join(folder, "instance"), () => socket.write(`${line}\n`));
		await new Promise((resolve) => socket.once("close", resolve));
	}
	const print = vi.spyOn(console, "log").mockReturnValue();
	expect(await becomeOnlyInstance(folder, start("second"), () => undefined)).toBeUndefined();
	expect(print.mock.calls).toEqual([["It runs already."]]);
	print.mockRestore();
	expect(starts).toEqual([start("second")]);
	instance!.release();
});

test("a profile with a long name has its socket in itself, not where everybody could put one", async () => {
	const profile = join(folder, "long ".repeat(30));
	mkdirSync(profile);
	const starts: Start[] = [];
	const instance = await becomeOnlyInstance(profile, start("first"), (start) => {
		starts.push(start);
		return "It runs already.";
	});
	expect(await becomeOnlyInstance(profile, start("second"), () => undefined)).toBeUndefined();
	expect(starts).toEqual([start("second")]);
	expect(readdirSync(profile)).toEqual(["instance"]);
	instance!.release();
	expect(readdirSync(profile)).toEqual([]);
	const next = await becomeOnlyInstance(profile, start("third"), () => undefined);
	expect(next).toBeDefined();
	next!.release();
});
