import { expect, test } from "vitest";
import { chooseFirstVersion, chooseLastVersion, parseJson } from "./json.ts";

test("a file that git left in conflict is called so; of others the fault is told", () => {
	const conflict = '{\n<<<<<<< HEAD\n\t"a": 1\n=======\n\t"a": 2\n>>>>>>> main\n}';
	expect(() => parseJson(conflict)).toThrow(/two versions/);
	expect(() => parseJson('{"text": "<<<<<<< HEAD"')).toThrow(SyntaxError);
});

test.each([
	["two versions", "<<<<<<< HEAD\n1\n=======\n2\n>>>>>>> main\n"],
	["with what was there before", "<<<<<<< HEAD\r\n1\r\n||||||| 5626abf\r\n0\r\n=======\r\n2\r\n>>>>>>> main\r\n"],
	["in a file that both have renamed", "<<<<<<<< HEAD:a.json\n1\n========\n2\n>>>>>>>> main:b.json\n"],
	["within another conflict", "<<<<<<< HEAD\n<<<<<<<<< A\n1\n=========\n3\n>>>>>>>>> B\n=======\n2\n>>>>>>> main\n"],
])("of %s each can be had", (_, conflict) => {
	const read = (choose: (text: string) => string) => JSON.parse(choose(`[\n0,\n${conflict}]`));
	expect([read(chooseFirstVersion), read(chooseLastVersion)]).toEqual([[0, 1], [0, 2]]); // biome-ignore format: one line
});
