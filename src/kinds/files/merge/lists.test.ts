import { expect, test } from "vitest";
import { keepOrder, merge, type Versions } from "./merge.ts";

test.each([
	["a sorted list stays sorted", ["b", "d", "f"], ["f", "g", "a", "d", "b", "c", "e"], ["a", "b", "c", "d", "e", "f", "g"]],
	["a new one begins sorted", undefined, ["c", "a", "b"], ["a", "b", "c"]],
	["an older one is not shuffled for one new element", ["f", "b", "d"], ["f", "b", "d", "c"], ["f", "b", "c", "d"]],
	["nor for one that leaves", ["f", "b", "d"], ["d", "f"], ["f", "d"]],
])("%s", (_, stored, now, expected) => {
	expect(keepOrder({ renderList: stored }, { renderList: now }).renderList).toEqual(expected);
});

interface Button {
	id: number;
	name: string;
	text: string;
	size: number;
}

/** What one can do to a menu. `who` tells the two people apart. */
const edits: Record<string, (menu: Button[], place: number, who: string) => unknown> = {
	rename: (menu, place, who) => (menu[place]!.name = who),
	write: (menu, place, who) => (menu[place]!.text = who),
	resize: (menu, place, who) => (menu[place]!.size = who.length),
	"rename and write": (menu, place, who) => Object.assign(menu[place]!, { name: who, text: who }),
	remove: (menu, place) => menu.splice(place, 1),
	"bring to the front": (menu, place) => menu.unshift(...menu.splice(place, 1)),
	duplicate: (menu, place, who) => menu.splice(place + 1, 0, { ...menu[place]!, id: 20 + who.length }),
	add: (menu, place, who) => menu.splice(place, 0, { id: 10 + who.length, name: "Button", text: who, size: 5 }),
};

test("whatever two people do to buttons, they are found as if they had ids", () => {
	const before = ["Play", "Options", "Help", "Quit"].map((text, id): Button => ({ id, name: id < 2 ? text : "Button", text, size: 20 }));
	const all = Object.entries(edits).flatMap(([name, edit]) =>
		[...before.keys()].map((place) => ({ what: `${name} ${place}`, edit, place })),
	);
	const withoutIds = (value: unknown) => JSON.parse(JSON.stringify(value, (key, part) => (key === "id" ? undefined : part)));
	const wrong = all.flatMap((their) =>
		all.flatMap((own) => {
			const versions: Versions = { before, theirs: structuredClone(before), ours: structuredClone(before) };
			their.edit(versions.theirs as Button[], their.place, "they");
			own.edit(versions.ours as Button[], own.place, "me");
			const [expected, merged] = [withoutIds(merge(versions).value), merge(withoutIds(versions)).value];
			return JSON.stringify(merged) === JSON.stringify(expected) ? [] : `they: ${their.what}, I: ${own.what}`;
		}),
	);
	const unclear = [
		["rename and write", "remove"], // what they have made of it could as well be a new button, which nobody has removed
		["duplicate", "duplicate"], // two copies that are alike could as well be one that both have
	];
	expect(wrong).toEqual(
		unclear.flatMap(([their, own]) => [...before.keys()].map((place) => `they: ${their} ${place}, I: ${own} ${place}`)),
	);
});
