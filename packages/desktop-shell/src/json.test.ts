import { expect, test } from "vitest";
import { parseJson } from "./json.ts";

test("a file that git left in conflict is called so; of others the fault is told", () => {
	const conflict = '{\n<<<<<<< HEAD\n\t"a": 1\n=======\n\t"a": 2\n>>>>>>> main\n}';
	expect(() => parseJson(conflict)).toThrow(/two versions/);
	expect(() => parseJson('{"text": "<<<<<<< HEAD"')).toThrow(SyntaxError);
});
