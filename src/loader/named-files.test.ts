import { dirname } from "node:path";
import { expect, test, vi } from "vitest";
import { findNamedFile } from "./named-files.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

/** A disk that holds these files. */
const listFrom = (files: string[]) => async (folder: string) => {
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
	expect(await findNamedFile(model, name, listFrom([found, ...others].filter((file) => file !== null) as string[]))).toBe(found);
});

test("a picture is found whose name an archive has written in another notation", async () => {
	const found = `${dirname(model)}/Bäume.png`.normalize("NFD");
	expect(await findNamedFile(model, "Bäume.png".normalize("NFC"), listFrom([found]))).toBe(found);
});
