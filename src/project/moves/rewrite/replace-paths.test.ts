/*
 * Checks which parts of a JSON text count as references to moved assets. Each row holds a title, a
 * text and the expected result, and runs against one shared list of moves. Without an expected
 * result the text must come back unchanged, so a row also fails when a move meant for another one
 * matches.
 */
import { expect, test } from "vitest";
import { type MovedPath, replaceMovedPaths } from "./replace-paths.ts";

const move = (from: string, to: string): MovedPath => [from, to];

test.each([
	["a whole reference", '{"name":"assets/sky.hdr"}', '{"name":"assets/up/sky.hdr"}'],
	["a file below a moved folder", '"assets/a.scene/geometries/1"', '"assets/b.scene/geometries/1"'],
	["not a longer name", '"assets/sky.hdr.env" "assets/sky.hdr2" "my assets/sky.hdr" "other/assets/sky.hdr"', undefined],
	["a script by its path below the sources", '{"key":"a.ts"}', '{"key":"b/c.ts"}'],
	["not a script of a similar name", '{"key":"data.ts"} {"key":"sub/a.ts"} {"key":"a.tsx"}', undefined],
	["not another file by its path below the sources", '{"name":"assets/logo.png"}', undefined],
	[
		"a folder of scripts, and not an object of that name",
		'{"key":"enemies/a.ts","name":"enemies"}',
		'{"key":"foes/a.ts","name":"enemies"}',
	],
	["characters that mean something to patterns", '"assets/a+b (1).png"', '"assets/$&.png"'],
	["names that JSON writes in another way", JSON.stringify('assets/"x".png'), JSON.stringify('assets/"y"\\.png')],
	["each reference once", '"assets/1.png" "assets/2.png"', '"assets/2.png" "assets/3.png"'],
])("%s", (_, text, expected) => {
	// The moves of 1.png and 2.png form a chain: applied one after the other, they would turn both
	// references into "assets/3.png".
	const moves = [
		move("assets/sky.hdr", "assets/up/sky.hdr"),
		move("assets/a.scene", "assets/b.scene"),
		move("src/a.ts", "src/b/c.ts"),
		move("src/assets/logo.png", "src/assets/brand.png"),
		move("src/enemies", "src/foes"),
		move("assets/a+b (1).png", "assets/$&.png"),
		move('assets/"x".png', 'assets/"y"\\.png'),
		move("assets/1.png", "assets/2.png"),
		move("assets/2.png", "assets/3.png"),
	];
	expect(replaceMovedPaths(text, moves)).toBe(expected ?? text);
});
