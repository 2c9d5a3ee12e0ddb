/*
 * Tests the edits behind the list of animation groups on a real scene with a NullEngine, which
 * needs no canvas. Each test begins with four new groups and an empty undo history, which is
 * shared by the whole module and would otherwise carry steps from one test to the next. As two
 * groups are called "walk", results are compared by index in the array of created groups and not
 * by name.
 */
import { Animation, AnimationGroup, NullEngine, Scene, TransformNode } from "korvale";
import { beforeEach, expect, test } from "vitest";
import { SceneLinkNode } from "../../../../../kinds/scene-link/scene-link-node.ts";
import { giveToLink } from "../../../../../tools/scene/contents.ts";
import { clearUndoRedo, hasUnsavedEdits, redo, undo } from "../../../../../tools/undoredo.ts";
import { leaveOutOfGames, mergeGroups, removeGroups, renameGroup, reorderGroups, selectByClick } from "./edits.ts";

let scene: Scene;
let groups: AnimationGroup[];

beforeEach(() => {
	clearUndoRedo();
	scene = new Scene(new NullEngine());
	// Two have one name.
	groups = ["walk", "run", "walk", "jump"].map((name) => new AnimationGroup(name, scene));
});

/**
 * The scene's present order as indices of creation: untouched it reads [0, 1, 2, 3], and a removed
 * group's index is missing.
 */
const order = () => scene.animationGroups.map((group) => groups.indexOf(group));

// The columns are the selection before, the clicked group, the keys and the selection after. In
// the Shift row [3, 1] with a click on 0, the range runs from 1, selected last, to 0. It adds 0 at
// the end, as 1 is already in.
test.each([
	["alone", [1, 2], 0, {}, [0]],
	["added with Ctrl", [1], 0, { toggle: true }, [1, 0]],
	["taken away with Ctrl", [1, 0], 1, { toggle: true }, [0]],
	["up to the clicked one with Shift, from the last selected", [3, 1], 0, { range: true }, [3, 1, 0]],
	["alone with Shift, when nothing was selected", [], 2, { range: true }, [2]],
])("a group is selected %s", (_, before, clicked, keys, after) => {
	const selected = selectByClick(
		groups,
		before.map((index) => groups[index]!),
		groups[clicked]!,
		{ toggle: false, range: false, ...keys },
	);
	expect(selected.map((group) => groups.indexOf(group))).toEqual(after);
});

test("a range reaches from the last selected group that wasn't removed", () => {
	const [walk, run, other, jump] = groups as [AnimationGroup, AnimationGroup, AnimationGroup, AnimationGroup];
	// "jump" was selected last but isn't listed, so the range starts at "run". "jump" stays in the
	// selection all the same.
	expect(selectByClick([walk, run, other], [run, jump], walk, { toggle: false, range: true })).toEqual([run, jump, walk]);
});

test("another order of the groups that a search shows leaves the hidden ones where they are", () => {
	// The two groups hold positions 0 and 2, which are filled again in the given order: 2 goes
	// first, 0 goes third, and 1 and 3 aren't touched.
	reorderGroups(scene, [groups[2]!, groups[0]!]);
	expect(order()).toEqual([2, 1, 0, 3]);
});

// These two edits add no undo step. They just report that something changed, so this report is all
// that keeps them from being lost on closing.
test.each<[string, () => unknown]>([
	["another order", () => reorderGroups(scene, [groups[2]!, groups[0]!])],
	["a merged group", () => mergeGroups(scene, "both", groups.slice(0, 2))],
])("%s is saved, or asked about when the window closes", (_, edit) => {
	expect(hasUnsavedEdits()).toBe(false);
	edit();
	expect(hasUnsavedEdits()).toBe(true);
});

test("a script goes on naming a group that is renamed, but for a name that others have, too", () => {
	const values = Object.fromEntries(["walk", "run"].map((value) => [value, { type: "entity", value }]));
	scene.metadata = { scripts: [{ key: "robot.ts", enabled: true, values }] };
	// Those of a linked scene mean its own groups.
	const linked = new TransformNode("robot", scene);
	// A copy, because a shared object would change along with the scene's own scripts and the
	// check below would prove nothing.
	linked.metadata = structuredClone(scene.metadata);
	const before = JSON.stringify(linked.metadata);
	giveToLink([linked], new SceneLinkNode("yard", scene));
	const read = () => [values["walk"]!.value, values["run"]!.value];
	renameGroup(groups[0]!, "stroll");
	renameGroup(groups[1]!, "sprint");
	expect(read()).toEqual(["walk", "sprint"]);
	expect(JSON.stringify(linked.metadata)).toBe(before);
	undo();
	expect(read()).toEqual(["walk", "run"]);
});

test("of two groups with one name, the scripts of its own figure follow the one that is renamed", () => {
	const figures = ["knight", "mage"].map((name) => {
		const figure = new TransformNode(name, scene);
		figure.metadata = { scripts: [{ key: "figure.ts", enabled: true, values: { clip: { type: "entity", value: "idle" } } }] };
		const idle = new AnimationGroup("idle", scene);
		// The animation's target is what ties each "idle" to its figure. Without it, nothing would
		// tell the two groups apart for a script.
		idle.addTargetedAnimation(new Animation("x", "position.x", 30, Animation.ANIMATIONTYPE_FLOAT), figure);
		return { figure, idle };
	});
	const read = () => figures.map(({ figure }) => figure.metadata!.scripts[0].values.clip.value);
	renameGroup(figures[1]!.idle, "rest");
	expect(read()).toEqual(["idle", "rest"]);
	undo();
	expect(read()).toEqual(["idle", "idle"]);
});

test("removed groups come back once, at the end", () => {
	removeGroups(scene, [groups[0]!, groups[1]!]);
	// Group 1 is already gone, so this step removes and later restores group 2 alone. The first
	// undo gives [3, 2], the second appends 0 and 1, and the redo takes those two away again.
	removeGroups(scene, [groups[1]!, groups[2]!]);
	expect(order()).toEqual([3]);
	undo();
	undo();
	expect(order()).toEqual([3, 2, 0, 1]);
	redo();
	expect(order()).toEqual([3, 2]);
});

test("what was left out of games before stays out when the others come back", () => {
	const flags = () => groups.map(({ doNotSerialize }) => doNotSerialize);
	// Set before the edit, so that an undo which simply cleared the flag of both groups would fail
	// here.
	groups[1]!.doNotSerialize = true;
	leaveOutOfGames(groups.slice(0, 2), true);
	expect(flags()).toEqual([true, true, false, false]);
	undo();
	expect(flags()).toEqual([false, true, false, false]);
});
