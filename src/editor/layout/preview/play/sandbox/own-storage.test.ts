/*
 * Writes, lists and deletes through a view with the prefix `/race:`, then checks that the foreign
 * keys in the fake storage below it are unchanged.
 */
import { expect, test } from "vitest";
import { createOwnStorage } from "./own-storage.ts";

/** As a browser's: its keys are properties, its methods are not. */
const createStorage = (content: Record<string, string>): Storage =>
	Object.assign(
		Object.create({
			getItem(this: Record<string, string>, key: string) {
				return Object.hasOwn(this, key) ? this[key] : null;
			},
			setItem(this: Record<string, string>, key: string, value: unknown) {
				this[key] = String(value);
			},
			removeItem(this: Record<string, string>, key: string) {
				delete this[key];
			},
		}),
		content,
	);

test("a game finds, lists and removes only what it has stored itself", () => {
	const others = { "korvale-editor-projects": "[]", "/chess:round": "9" };
	const whole = createStorage(others);
	const saves = createOwnStorage(whole, "/race:");
	saves.setItem("round", "1");
	// The view's `set` trap passes this on, and the fake stores it as text, hence "12" below.
	saves.best = 12;
	expect([saves.getItem("round"), saves.best, saves.getItem("korvale-editor-projects"), saves.missing]).toEqual([
		"1",
		"12",
		null,
		undefined,
	]);
	expect([saves.length, saves.key(1), saves.key(2), "best" in saves, "missing" in saves]).toEqual([2, "best", null, true, false]);
	// Spreading needs both `ownKeys` and an enumerable descriptor for each key.
	expect({ ...saves }).toEqual({ round: "1", best: "12" });
	expect(whole).toMatchObject({ ...others, "/race:round": "1" });

	delete saves.best;
	// `Object.keys` gives a finished array, so removing keys meanwhile skips none.
	for (const key of Object.keys(saves)) {
		saves.removeItem(key);
	}
	saves.setItem("round", "2");
	saves.clear();
	expect({ ...whole }).toEqual(others);
});
