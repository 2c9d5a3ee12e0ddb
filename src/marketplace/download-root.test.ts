/*
 * Checks how an entered download path becomes the root folder: a relative one is joined to the
 * project's folder, backslashes turn into slashes, and a server path gives the default.
 */
import { afterEach, expect, test, vi } from "vitest";
import { getRootFolder, setDownloadRoot } from "./download-root.ts";

afterEach(() => void vi.unstubAllGlobals());

test.each([
	["textures", "C:/game/textures"],
	["D:\\Downloads", "D:/Downloads"],
	["\\\\server\\textures", "C:/game/assets"],
])("assets of a project in C:/game with the download path %s go to %s", (root, folder) => {
	// New for each row, so no path carries over.
	const stored = new Map<string, string>();
	vi.stubGlobal("localStorage", {
		getItem: (key: string) => stored.get(key) ?? null,
		setItem: (key: string, value: string) => stored.set(key, value),
	});
	setDownloadRoot("C:/game/project.kvleditor", root);
	expect(getRootFolder("C:/game/project.kvleditor")).toBe(folder);
});
