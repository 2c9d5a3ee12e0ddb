/*
 * Checks which file wins when a model's reference could mean several, with a list of paths in
 * place of a disk.
 */
import { dirname } from "node:path";
import { expect, test, vi } from "vitest";
import { findNamedFile, findNamedImage } from "./named-files.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

/** A disk that holds these files. */
const listFrom = (files: string[]) => async (folder: string) => {
	// For "/a", the file "/a/b/c.png" gives the folder "b"; for "/a/b", it gives the file "c.png".
	// A folder is repeated for each file below it.
	const inside = files.filter((file) => file.startsWith(`${folder}/`)).map((file) => file.slice(folder.length + 1));
	return inside.map((rest) => ({ name: rest.split("/")[0]!, isFolder: rest.includes("/") }));
};

const model = "/home/assets/game/assets/kit/door.korvale";

test.each([
	["assets/kit/wood.png", ["/home/assets/game/assets/kit/wood.png", "/home/assets/game/assets/wood.png"]],
	["assets/wood.png", ["/home/assets/game/assets/wood.png", "/home/assets/game/assets/kit/wood.png", "/home/assets/wood.png"]],
	["wood.png", ["/home/assets/game/assets/kit/wood.png", "/home/assets/game/wood.png"]],
	["assets/gone.png", [null, `${dirname(model)}/wood.png`]],
])('a scene file of the engine finds "%s" beside itself or in its project', async (name, [found, ...others]) => {
	// The other paths exist as well and must lose to the first. With null, nothing may be found
	// although a picture is there.
	expect(await findNamedFile(model, name, listFrom([found, ...others].filter((file) => file !== null) as string[]))).toBe(found);
});

test("a picture is found whose name an archive has written in another notation", async () => {
	// NFD writes "ä" as a letter and a combining mark, NFC as one character, so plain comparison
	// fails. The result must keep the disk's notation.
	const found = `${dirname(model)}/Bäume.png`.normalize("NFD");
	expect(await findNamedFile(model, "Bäume.png".normalize("NFC"), listFrom([found]))).toBe(found);
});

test.each([
	[["wall.psd", "wall.png"], "wall.png"],
	[["wall.jpg"], "wall.jpg"],
	[["wall.psd"], "wall.psd"],
	[["floor.png"], null],
])("of %j, a model that names the painter's wall.psd shows %s", async (names, shown) => {
	const folder = dirname(model);
	const list = listFrom(names.map((name) => `${folder}/${name}`));
	expect(await findNamedImage(`${folder}/door.obj`, "wall.psd", list)).toBe(shown && `${folder}/${shown}`);
});
