/*
 * Runs the storage functions against an in-memory replacement of the global `localStorage`. Those
 * functions look the global up on each call, so a test can install its store after the import.
 * Each test begins with its own store, and the hook after it takes the store and any console spy
 * away again.
 */
import { afterEach, expect, test, vi } from "vitest";
import * as storage from "./local-storage.ts";

/**
 * A missing key gives null, as in a browser, since the code under test falls back with `??` and
 * `||`. The functions are plain fields, so a test can swap a single one.
 */
class Store {
	values = new Map<string, string>();
	getItem = (key: string) => this.values.get(key) ?? null;
	setItem = (key: string, value: string) => void this.values.set(key, value);
	removeItem = (key: string) => void this.values.delete(key);
}

/**
 * The code under test catches whatever is thrown, so the message has no effect on the results.
 */
const refuse = () => {
	throw new Error("QuotaExceededError");
};

function useStore(content: Record<string, string> = {}): Store {
	const store = new Store();
	// Replacing the whole map works because the store's functions read `this.values` when they are
	// called.
	store.values = new Map(Object.entries(content));
	vi.stubGlobal("localStorage", store);
	return store;
}

afterEach(() => {
	vi.unstubAllGlobals();
	vi.restoreAllMocks();
});

// Both entries of day 1 compare as equal, and the sort is stable, so they keep their stored order
// behind days 3 and 2.
test("projects come back newest first, whatever their order in the store", () => {
	const entry = (name: string, day: number) => ({
		absolutePath: name,
		createdAt: "2026-01-01T00:00:00Z",
		updatedAt: `2026-05-0${day}T00:00:00Z`,
	});
	useStore({
		"korvale-editor-dashboard-projects": JSON.stringify([
			entry("b", 2),
			entry("first of two", 1),
			entry("second of two", 1),
			entry("a", 3),
		]),
	});
	const projects = storage.tryGetProjectsFromLocalStorage();
	expect(projects.map(({ absolutePath }) => absolutePath)).toEqual(["a", "b", "first of two", "second of two"]);
	expect(projects[0]!.updatedAt.toISOString()).toBe("2026-05-03T00:00:00.000Z");
});

// Parsing throws and the read yields an empty list, so adding a project starts from nothing and
// overwrites the broken text.
test("a damaged list reads as empty and is replaced by the next project", () => {
	useStore({ "korvale-editor-dashboard-projects": "[{ broken" });
	expect(storage.tryGetProjectsFromLocalStorage()).toEqual([]);
	expect(storage.tryAddProjectToLocalStorage("/p/project.kvleditor")).toBe(true);
	expect(storage.tryGetProjectsFromLocalStorage()).toMatchObject([{ absolutePath: "/p/project.kvleditor" }]);
});

// "soon" and the missing `createdAt` both parse to NaN, which becomes time 0. That moves the entry
// from first in the store to last in the result.
test("an entry without proper dates counts as the oldest", () => {
	const projects = [
		{ absolutePath: "/damaged", updatedAt: "soon" },
		{ absolutePath: "/good", updatedAt: "2026-05-01" },
	];
	useStore({ "korvale-editor-dashboard-projects": JSON.stringify(projects) });
	const [good, damaged] = storage.tryGetProjectsFromLocalStorage();
	expect(good!.absolutePath).toBe("/good");
	expect([damaged!.createdAt.getTime(), damaged!.updatedAt.getTime()]).toEqual([0, 0]);
});

test("a full store refuses a project aloud and keeps the list", () => {
	const log = vi.spyOn(console, "error").mockImplementation(() => {});
	const store = useStore();
	storage.tryAddProjectToLocalStorage("/old/project.kvleditor");
	// Only writing fails from here on, so the list stored before can still be read back.
	store.setItem = refuse;
	expect(storage.tryAddProjectToLocalStorage("/new/project.kvleditor")).toBe(false);
	expect(log).toHaveBeenCalledWith("Failed to import project.");
	expect(storage.tryGetProjectsFromLocalStorage()).toHaveLength(1);
});

test.each([
	["true", true],
	["TRUE", false],
	["1", false],
	[undefined, false],
])("a stored switch of %s reads as %s", (text, expected) => {
	// An undefined text stands for a key that was never written. The comparison with "true" is
	// exact, so other spellings read as off.
	useStore(text ? { "editor-experimental-features": text, "korvale-editor-close-dashboard-on-project-open": text } : {});
	expect(storage.tryGetExperimentalFeaturesEnabledFromLocalStorage()).toBe(expected);
	expect(storage.tryGetCloseDashboardOnProjectOpenFromLocalStorage()).toBe(expected);
});

test("an agent's empty path removes its key", () => {
	const store = useStore();
	storage.trySetAssistantExecutablePathInLocalStorage("claude", "/bin/claude");
	expect(storage.tryGetAssistantExecutablePathFromLocalStorage("claude")).toBe("/bin/claude");
	storage.trySetAssistantExecutablePathInLocalStorage("claude", "");
	expect(store.values.size).toBe(0);
	expect(storage.tryGetAssistantExecutablePathFromLocalStorage("claude")).toBeNull();
});

test("without a store everything has its default", () => {
	vi.stubGlobal("localStorage", { getItem: refuse, setItem: refuse, removeItem: refuse });
	// Must not throw, although the store does.
	storage.trySetTerminalInLocalStorage("/bin/sh");
	expect(storage.tryGetTerminalFromLocalStorage()).toBeNull();
	expect(storage.tryGetProjectsFromLocalStorage()).toEqual([]);
});
