/*
 * Drives the undo history through its public functions and reads the outcome from logs, the stack,
 * the unsaved state and the beeps. The history is state of the module that all tests here share,
 * so each one starts with recording switched on and the history cleared. Most entries only write
 * down which of their callbacks ran, so the order in a log is the order in which the history
 * called them.
 */
import { system } from "desktop-shell/page";
import type { Scene } from "korvale";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type Activity, giveToGame, setActivity } from "./activity.ts";
import {
	clearUndoRedo,
	getEditState,
	hasUnsavedEdits,
	noteOtherEdit,
	noteSavedState,
	onEditedObservable,
	onRedoObservable,
	onUndoObservable,
	redo,
	registerSimpleUndoRedo,
	registerUndoRedo,
	setUndoRedoEnabled,
	stack,
	undo,
} from "./undoredo.ts";

// A beep is how `undo` and `redo` answer when they find no step, so counting the calls shows when
// the history had nothing to offer.
vi.mock("desktop-shell/page", () => ({ system: { beep: vi.fn() } }));

const beep = vi.mocked(system.beep);

/** An entry that writes down what is done to it. */
function entry(log: string[], name: string, executeRedo = false) {
	const note = (what: string) => () => log.push(`${name} ${what}`);
	return { undo: note("undo"), redo: note("redo"), action: note("refresh"), onLost: note("lost"), executeRedo };
}

beforeEach(() => {
	setUndoRedoEnabled(true);
	// This also takes the present state as the saved one, so a test starts without unsaved edits.
	clearUndoRedo();
	beep.mockClear();
});

test("an edit is made by its entry, undone and redone, and refreshes each time", () => {
	const log: string[] = [];
	registerUndoRedo(entry(log, "a", true));
	undo();
	redo();
	expect(log).toEqual(["a redo", "a refresh", "a undo", "a refresh", "a redo", "a refresh"]);
});

test("a new edit throws away what was undone, oldest first", () => {
	const log: string[] = [];
	for (const name of ["a", "b", "c"]) {
		registerUndoRedo(entry(log, name));
	}
	undo();
	undo();
	log.length = 0;
	// After two undos only "a" is applied. Recording "d" cuts off all that lies above it, so the
	// stack holds "a" and "d".
	registerUndoRedo(entry(log, "d"));
	expect(log).toEqual(["b lost", "c lost"]);
	expect(stack).toHaveLength(2);
});

test("what arrives by itself takes its place below what can be redone, and must be saved", () => {
	const log: string[] = [];
	registerUndoRedo(entry(log, "moved"));
	noteSavedState(getEditState());
	undo();
	// The model goes in below "moved", which stays redoable.
	registerUndoRedo({ ...entry(log, "model", true), keepsRedo: true });
	redo();
	// The newest step is again the one that was saved. Only the count of other edits, raised when
	// the model was recorded, tells the two states apart.
	expect(hasUnsavedEdits()).toBe(true);
	undo();
	undo();
	expect(log.filter((what) => !what.endsWith("refresh"))).toEqual(["moved undo", "model redo", "moved redo", "moved undo", "model undo"]);
});

test("steps of what was closed are passed over, and still tell whether the scene is saved", () => {
	const log: string[] = [];
	const source = { isOver: false };
	registerUndoRedo(entry(log, "box"));
	registerUndoRedo({ ...entry(log, "film"), source });
	noteSavedState(getEditState());
	source.isOver = true;
	undo();
	// The closed film is skipped and the box undone, so no applied step is left, while the saved
	// state names the film.
	expect([log, hasUnsavedEdits()]).toEqual([["box undo", "box refresh"], true]);
	undo();
	expect(beep).toHaveBeenCalledOnce();
	redo();
	// Redoing the box moves the cursor on past the film, which was never undone itself. The newest
	// step is the saved one again.
	expect([log.slice(2), hasUnsavedEdits()]).toEqual([["box redo", "box refresh"], false]);
	redo();
	expect(beep).toHaveBeenCalledTimes(2);
});

test("what was taken back before it was closed doesn't count as an edit once other steps are redone", () => {
	const source = { isOver: false };
	registerUndoRedo(entry([], "box"));
	noteSavedState(getEditState());
	registerUndoRedo({ ...entry([], "film"), source });
	undo();
	// The film was undone while still open, so it stays marked as undone. When the redo of the box
	// passes over it, the box remains the newest step that counts, as at the save.
	source.isOver = true;
	undo();
	redo();
	expect(hasUnsavedEdits()).toBe(false);
});

test("only the 200 newest edits stay, and those that leave release only what their undo would bring back", () => {
	const log: string[] = [];
	// These are 201 rounds, so the last one pushes out entry 0. Each entry is undone and redone
	// first, because `onFinal` runs only for entries that aren't undone when they leave.
	for (let count = 0; count <= 200; count++) {
		registerUndoRedo({ ...entry(log, String(count)), onFinal: () => log.push(`${count} final`) });
		undo();
		redo();
	}
	expect(stack).toHaveLength(200);
	expect(log.filter((line) => /lost|final/.test(line))).toEqual(["0 final"]);
	log.length = 0;
	for (let count = 0; count < 201; count++) {
		undo();
	}
	expect(log.filter((line) => line.endsWith("undo"))).toHaveLength(200);
	// The last line is the refresh after that undo. Entry 1 is the oldest one left, and the 201st
	// undo only beeps.
	expect(log.at(-2)).toBe("1 undo");
	expect(beep).toHaveBeenCalledTimes(1);
});

test("with nothing to undo or redo it beeps and tells nobody", () => {
	const told = vi.fn();
	onUndoObservable.addOnce(told);
	onRedoObservable.addOnce(told);
	undo();
	redo();
	expect(beep).toHaveBeenCalledTimes(2);
	expect(told).not.toHaveBeenCalled();
	// An observer added with `addOnce` stays until it is told, which never happened here, so it
	// would otherwise hear the undo of a later test.
	onUndoObservable.clear();
	onRedoObservable.clear();
});

test("clearing releases every edit, undone ones too", () => {
	const log: string[] = [];
	registerUndoRedo(entry(log, "a"));
	registerUndoRedo(entry(log, "b"));
	undo();
	log.length = 0;
	clearUndoRedo();
	expect(log).toEqual(["a lost", "b lost"]);
	undo();
	expect(beep).toHaveBeenCalledTimes(1);
});

test("while switched off, edits take effect without being recorded and the history stays", () => {
	const log: string[] = [];
	registerUndoRedo(entry(log, "a"));
	registerUndoRedo(entry(log, "b"));
	undo();
	log.length = 0;
	setUndoRedoEnabled(false);
	registerUndoRedo(entry(log, "c", true));
	registerUndoRedo(entry(log, "d"));
	undo();
	redo();
	// "c" is performed by its entry and so runs its redo and refresh. "d" was registered as
	// already made, so none of its callbacks run.
	expect(log).toEqual(["c redo", "c refresh"]);
	expect(beep).toHaveBeenCalledTimes(2);
	setUndoRedoEnabled(true);
	redo();
	expect(log.slice(2)).toEqual(["b redo", "b refresh"]);
});

test("an edit that isn't recorded is a reason to save, but not in a game", () => {
	onTestFinished(() => {
		setActivity("editing");
		setUndoRedoEnabled(true);
	});
	noteSavedState(getEditState());
	setActivity("running");
	registerUndoRedo(entry([], "of the game"));
	expect(hasUnsavedEdits()).toBe(false);
	setActivity("editing");
	setUndoRedoEnabled(false);
	registerUndoRedo({ ...entry([], "aside"), isAside: true });
	expect(hasUnsavedEdits()).toBe(false);
	registerUndoRedo(entry([], "by a plug-in"));
	expect(hasUnsavedEdits()).toBe(true);
});

test("edits are recorded while a game loads, and not while it runs", () => {
	onTestFinished(() => setActivity("editing"));
	const count = (activity: Activity) => {
		setActivity(activity);
		registerUndoRedo(entry([], activity));
		return stack.length;
	};
	expect([count("loading"), count("running")]).toEqual([1, 1]);
});

test("what changes in a game is no reason to save, but what an agent changes in the scene meanwhile is", () => {
	const [edited, game] = [{}, {}] as Scene[];
	giveToGame(game!);
	const followed = vi.fn();
	const observer = onEditedObservable.add(followed);
	onTestFinished(() => void onEditedObservable.remove(observer));
	noteOtherEdit({ object: { getScene: () => game } });
	noteOtherEdit({ object: game });
	// The game's own scene and an object inside it are both recognised. Observers hear of these
	// edits all the same, since panels follow a game too.
	expect([hasUnsavedEdits(), followed.mock.calls.length]).toEqual([false, 2]);
	noteOtherEdit({ object: { getScene: () => edited } });
	expect(hasUnsavedEdits()).toBe(true);
});

test("the change of one property goes back and forth by its dotted path", () => {
	const scene = { ambientColor: { r: 0.25, g: 1 } };
	const color = scene.ambientColor;
	registerSimpleUndoRedo({ object: scene, property: "ambientColor.r", oldValue: 0.5, newValue: 0.25 });
	undo();
	expect(scene).toEqual({ ambientColor: { r: 0.5, g: 1 } });
	redo();
	// The path is followed to the colour and only its `r` is written, so whoever holds the colour
	// object sees the change.
	expect(scene.ambientColor).toBe(color);
	expect(color.r).toBe(0.25);
});

test.each([
	["a node", { isDisposed: () => true, x: 1 }],
	["a material", { isDisposed: true, x: 1 }],
])("an edit of %s that is gone does nothing", (_, object) => {
	registerSimpleUndoRedo({ object, property: "x", oldValue: 0, newValue: 1 });
	undo();
	// The step is still taken from the history, but the write is skipped, so `x` keeps 1 and
	// doesn't go back to 0.
	expect(object.x).toBe(1);
});

const fail = () => {
	throw new Error("no such texture");
};

test("an edit that fails leaves no trace in the history, and what was undone can still be redone", () => {
	const log: string[] = [];
	registerUndoRedo(entry(log, "a"));
	registerUndoRedo(entry(log, "b"));
	undo();
	log.length = 0;
	// The redo throws before anything is recorded, so "b" isn't cut off. The failed entry is told
	// that it is lost, to release what it holds.
	expect(() => registerUndoRedo({ ...entry(log, "c", true), redo: fail })).toThrow("no such texture");
	expect(stack).toHaveLength(2);
	redo();
	undo();
	undo();
	expect(log).toEqual(["c lost", "b redo", "b refresh", "b undo", "b refresh", "a undo", "a refresh"]);
});

test("a failed redo can be tried again, and undo takes back what came before it", () => {
	const log: string[] = [];
	registerUndoRedo(entry(log, "a"));
	const redoOnce = vi.fn(fail);
	registerUndoRedo({ ...entry(log, "b"), redo: redoOnce });
	undo();
	log.length = 0;
	// The cursor moves only after a redo succeeds. The second try therefore meets "b" again, and
	// the undo below takes back "a".
	expect(redo).toThrow("no such texture");
	expect(redo).toThrow("no such texture");
	expect(redoOnce).toHaveBeenCalledTimes(2);
	undo();
	expect(log).toEqual(["a undo", "a refresh"]);
});

test("an edit that was made and can't be shown can be undone, once", () => {
	const log: string[] = [];
	// The redo has succeeded and is recorded before the refresh throws. The undo likewise moves
	// the cursor before its own refresh fails, which is why the next one finds nothing.
	expect(() => registerUndoRedo({ ...entry(log, "a", true), action: fail })).toThrow("no such texture");
	expect(undo).toThrow("no such texture");
	expect(log).toEqual(["a redo", "a undo"]);
	undo();
	expect(beep).toHaveBeenCalledTimes(1);
});

test("a failed undo leaves the edit where it was", () => {
	const log: string[] = [];
	registerUndoRedo({ ...entry(log, "a"), action: () => log.push("told") });
	const failing = vi.fn(fail);
	registerUndoRedo({ ...entry(log, "b"), undo: failing });
	expect(undo).toThrow("no such texture");
	// A cursor that had moved despite the error would lead this second try to "a".
	expect(undo).toThrow("no such texture");
	expect(failing).toHaveBeenCalledTimes(2);
});

test.each(["__proto__.polluted", "constructor.name", "a.prototype"])("the path %s is refused", (property) => {
	// Registering only stores the values. The path is refused when undo first writes through it.
	registerSimpleUndoRedo({ object: { a: {} }, property, oldValue: 1, newValue: 2 });
	expect(undo).toThrow("not allowed");
	expect(Object.hasOwn(Object.prototype, "polluted")).toBe(false);
});

test("edits are unsaved until a save or an undo takes them in, however long the history", () => {
	clearUndoRedo();
	const edit = () => registerUndoRedo({ undo() {}, redo() {} });
	expect(hasUnsavedEdits()).toBe(false);
	edit();
	const state = getEditState();
	edit();
	// The newest step is the second edit, while the saved state names the first. One undo makes
	// them equal, and another goes back past the save.
	noteSavedState(state); // a save that began before the last edit
	expect(hasUnsavedEdits()).toBe(true);
	undo();
	expect(hasUnsavedEdits()).toBe(false);
	undo();
	expect(hasUnsavedEdits()).toBe(true);
	clearUndoRedo();
	for (let count = 0; count < 201; count++) {
		edit();
	}
	// All 200 remaining steps are undone, but the first edit has left the history and can't be.
	// Its number now marks the beginning, which differs from the state saved on clearing.
	for (let count = 0; count < 200; count++) {
		undo();
	}
	expect(hasUnsavedEdits()).toBe(true);
});
