/*
 * Pretends to run on Windows, so that the command lines for batch files can be checked on any
 * system. The same expected line is compared for toCommand and toSpawn.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { toCommand, toSpawn } from "./batch-files.ts";

beforeEach(() => void vi.spyOn(process, "platform", "get").mockReturnValue("win32"));
afterEach(() => void vi.restoreAllMocks());

test.each([
	["C:\\R&D\\a^b.ts", '"C:\\R&D\\a^b.ts"'],
	["a&calc&.ts", '"a&calc&.ts"'],
	["%PATH%", '"%%cd:~,%PATH%%cd:~,%"'],
	["C:\\my games\\", '"C:\\my games\\\\"'],
	['a"&calc', '"a""&calc"'],
])("a batch file gets %s as one argument", (argument, quoted) => {
	// With /s the interpreter strips the outermost quotes, and those around the file and the
	// argument remain.
	const line = `/d /e:on /v:off /s /c ""C:\\code\\code.cmd" ${quoted}"`;
	expect(toCommand("C:\\code\\code.cmd", [argument]).args).toBe(line);
	expect(toSpawn("C:\\code\\code.cmd", [argument]).slice(1)).toEqual([[line], { windowsVerbatimArguments: true }]);
});

test("other programs get their arguments as they are", () => {
	expect(toSpawn("C:\\node.exe", ["a&b"])).toEqual(["C:\\node.exe", ["a&b"], { windowsVerbatimArguments: false }]);
});
