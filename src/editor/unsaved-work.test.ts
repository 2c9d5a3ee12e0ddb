/*
 * Runs the unsaved-work module against a mocked save dialog whose questions wait in a queue until
 * a test answers them. The tests share that module's registry and its record of the last edit:
 * work protected in one test stays registered in the next, so the order of tests matters and many
 * assertions look for a name instead of comparing whole lists.
 */
import { expect, test, vi } from "vitest";
import { isLeavingScene, setLeavingScene } from "../tools/activity.ts";
import { listUnsavedAssets, lookForUnsavedWork, offerToSave, protectWork } from "./unsaved-work.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("../tools/dom.ts", () => ({ commitTypedText() {} }));
vi.mock("./unsaved-elsewhere.ts", async (importOriginal) => ({
	...(await importOriginal<object>()),
	listUnsavedElsewhere: async () => [],
}));

/** Open questions, and the function that answers each. */
const questions: [text: string, answer: (shouldSave: boolean | null) => void][] = [];
vi.mock("../ui/dialog.tsx", () => ({
	showSaveQuestion: (_title: string, text: string) => new Promise((resolve) => questions.push([text, resolve])),
}));

const answerNext = async (shouldSave: boolean | null) => {
	// The question opens only after asynchronous checks. A length of exactly one also shows that
	// two offers never ask at the same time.
	await vi.waitFor(() => expect(questions).toHaveLength(1));
	const [text, answer] = questions.shift()!;
	answer(shouldSave);
	return text;
};

function protect(name: string, tab?: string, save = () => {}) {
	const work = { isUnsaved: true };
	protectWork({
		...(tab && { tab }),
		getName: () => name,
		isUnsaved: () => work.isUnsaved,
		async save() {
			work.isUnsaved = false;
			save();
			return true;
		},
	});
	return work;
}

test("who closes the window while a tab asks is asked about the rest, too, and again about what has changed since", async () => {
	const film = protect("film", "cinematic");
	const scene = protect("scene", undefined, () => {
		expect(isLeavingScene()).toBe(true);
		// Edits made during a save: the loop in `saveAll` checks again, finds "film" and asks a
		// second time.
		film.isUnsaved = true;
	});
	const tab = offerToSave("cinematic");
	const window = offerToSave();
	expect(await answerNext(false)).toBe('Without saving, the changes to "film" are lost.');
	expect([await tab, isLeavingScene()]).toEqual([true, false]);
	film.isUnsaved = false;
	expect(await answerNext(true)).toContain('"scene"');
	expect(await answerNext(null)).toBe('There are new changes since you saved. Without saving, the changes to "film" are lost.');
	expect([await window, scene.isUnsaved, isLeavingScene()]).toEqual([false, false, false]);
});

test("work that may be lost with its window isn't asked about again, unless there is more of it, or the window stays", async () => {
	protect("scene");
	const first = offerToSave();
	expect(await answerNext(false)).toContain('"scene"');
	// The second offer opens no question, since no edit has come after the one given up.
	expect([await first, await offerToSave()]).toEqual([true, true]);
	// Counts as a newer edit, so the next offer has to ask again.
	lookForUnsavedWork();
	const second = offerToSave();
	await answerNext(false);
	expect([await second, await offerToSave()]).toEqual([true, true]);
	// Staying forgets what was given up, so the same work is asked about without a new edit.
	setLeavingScene(false);
	const third = offerToSave();
	await answerNext(null);
	expect(await third).toBe(false);
});

test("before a game is made, tabs with unsaved files are named; the scene has a warning of its own", async () => {
	protect("scene");
	const film = protect("dive", "cinematic");
	const names = await listUnsavedAssets();
	// "film" from the first test is still unsaved and listed too, hence no comparison with the
	// whole list.
	expect([names.includes("dive"), names.includes("scene")]).toEqual([true, false]);
	film.isUnsaved = false;
	expect(await listUnsavedAssets()).not.toContain("dive");
});
