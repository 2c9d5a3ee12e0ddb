/*
 * Checks the editing of a design without a real canvas: controls are parsed, laid out and changed
 * through the functions behind the canvas, the outline and the inspector. Drawing goes to a
 * context that leaves no trace, but it still has to happen, because it updates the boxes that
 * picking, dragging and the expectations read. That is why tests paint between an edit and a look
 * at a box. The design and the undo stack are shared by the module and start afresh before each
 * test.
 */
import { FileReading } from "korvale";
import { type Button, type Column, type Container, Control, type Image, type Text } from "korvale-gui";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { editField, listShownFields } from "../../../../tests/support/fields.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { clearUndoRedo, onEditedObservable, redo, stack, undo } from "../../../tools/undoredo.ts";
import type { Row } from "../../fields/row-kinds.ts";
import { overlap } from "./control-layout.ts";
import { Design } from "./design.ts";
import { DesignCanvas } from "./design-canvas.ts";
import { type Handle, isBackground, pick, startMove, startResizing, startSelecting } from "./drags.ts";
import { getControlRows } from "./inspector.tsx";
import { newControls } from "./new-controls.ts";
import { findDrop, selectRow } from "./outline.tsx";
import { addControl, canHold, copySelected, moveSelected, paste, removeSelected, shiftSelected } from "./tree-edits.ts";

// Vitest hoists this call above the imports, so the modules imported above already get the
// replacement.
vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

/** Whatever is painted with it leaves no trace. A letter is as wide as it is high. */
const context = new Proxy(
	{ globalAlpha: 1 },
	{
		// Text gets 20 pixels per letter, so "0" is 20 wide. The alpha reads as a number, and the
		// other drawing calls get a function that does nothing.
		get: (own, name) =>
			name === "measureText" ? (text: string) => ({ width: text.length * 20 }) : name in own ? own.globalAlpha : () => {},
		// Assignments are dropped, so the alpha stays 1. The trap must return true, or an
		// assignment in a module would throw a TypeError.
		set: () => true,
	},
) as unknown as CanvasRenderingContext2D;

// placeFreely creates such a canvas to update the layout before it looks for a free position. Its
// size doesn't matter here, as the context is shared.
vi.stubGlobal(
	"OffscreenCanvas",
	class {
		getContext = () => context;
	},
);

let design: Design;

beforeEach(() => {
	clearUndoRedo();
	design = new Design();
	// The observable outlives a test, so the handler that refreshes the previous design has to go
	// before the new one is added.
	onEditedObservable.clear();
	onEditedObservable.add(() => design.refresh());
});

/**
 * Lays out the root over the full design size from 0, 0, so boxes are in the units of the menu,
 * without zoom or pan.
 */
function paint(): void {
	design.root.draw(context, { left: 0, top: 0, ...design.gui.designSize });
}

/**
 * Puts a control straight into its container, without an undo step and without searching for a
 * free position, so a test decides exactly where it lies. Its box is up to date on return.
 */
const add = <T extends Control>(parent: Container, record: object): T => {
	const control = parent.add(Control.Parse(record)) as T; // the caller names its class
	paint();
	return control;
};

const box = ({ box: { left, top, width, height } }: Control) => [left, top, width, height];

// The last value is the width that must survive a move: pixels stay pixels, and "50%" stays "50%"
// instead of becoming 960.
test.each([
	["in the middle", { width: 400, height: 200 }, 400],
	["at the right", { width: 400, height: 200, horizontalAlignment: "right", verticalAlignment: "bottom" }, 400],
	["with a share of the room", { width: "50%", height: "50%" }, "50%"],
])("a control %s is moved and pulled by any handle, and the other sides stay", (_, record, width) => {
	const panel = add(design.root, { className: "Container", ...record });
	const before = panel.serialize();
	design.select([panel]);
	const [left, top, wide, high] = box(panel) as [number, number, number, number];
	const move = startMove(design, { x: 0, y: 0 });
	move.move(30, -20);
	paint();
	expect(box(panel)).toEqual([left + 30, top - 20, wide, high]);
	expect(panel.width).toBe(width);
	move.cancel();
	expect(panel.serialize()).toEqual(before);
	expect(stack).toHaveLength(0);

	// A handle names the edges that it pulls: x of 1 is the right one, -1 the left one, and 0
	// leaves the width alone. For the centred panel to keep its left edge while it grows by 96,
	// its offset has to rise by 48, since half of the growth would go to the left.
	for (const [handle, expected] of [
		[{ x: 1, y: 1 }, [left, top, wide + 96, high + 54]],
		[{ x: -1, y: 0 }, [left + 96, top, wide - 96, high]],
		[{ x: 0, y: -1 }, [left, top + 54, wide, high - 54]],
	] as [Handle, number[]][]) {
		const pull = startResizing(design, handle);
		pull.move(96, 54);
		pull.finish(true);
		paint();
		expect(box(panel)).toEqual(expected);
		// A share stays a string: 960 of 1920 pixels plus 96 is 1056, or "55%". A width in pixels
		// stays a number.
		expect(typeof panel.width).toBe(typeof width);
		undo();
		expect(panel.serialize()).toEqual(before);
		// The next handle starts from the box of the last painting, so the restored size has to be
		// laid out first.
		paint();
	}
});

// The two lie from 710 to 810 and from 1010 to 1110, 400 wide together. Pulling by 400 doubles
// that: both become 200 wide, and the distance of 300 between their left edges becomes 600. They
// are selected in reverse, so the order of the selection must not matter.
test("several are moved and pulled as one", () => {
	const [one, other] = [
		add(design.root, { className: "Button", width: 100, height: 100, left: -200 }),
		add(design.root, { className: "Button", width: 100, height: 100, left: 100 }),
	];
	design.select([other!, one!]);
	const before = [box(one!), box(other!)] as number[][];
	const pull = startResizing(design, { x: 1, y: 0 });
	pull.move(400, 0);
	pull.finish(true);
	paint();
	expect([box(one!), box(other!)]).toEqual([
		[before[0]![0], before[0]![1], 200, 100],
		[before[0]![0]! + 600, before[1]![1], 200, 100],
	]);
	undo();
	paint();
	expect([box(one!), box(other!)]).toEqual(before);
});

test("in a line a drag changes the order, and Escape takes it back", () => {
	const column = add<Column>(design.root, { className: "Column", width: 200, height: 600 });
	const buttons = ["a", "b", "c"].map((name) => add(column, { className: "Button", name, width: 100, height: 100 }));
	const names = () => column.children.map(({ name }) => name).join("");
	design.select([buttons[0]!]);
	// The middle of the first button. From here 130 down passes the second button but not the
	// third, and 500 passes both.
	const start = { x: buttons[0]!.box.left + 50, y: buttons[0]!.box.top + 50 };
	const drag = startMove(design, start);
	drag.move(0, 130);
	expect(names()).toBe("bac");
	drag.cancel();
	expect(names()).toBe("abc");
	const again = startMove(design, start);
	again.move(0, 500);
	again.finish(true);
	expect(names()).toBe("bca");
	undo();
	// The undo must bring back the order and leave the button in the same column, still selected,
	// because shiftSelected works on the selection next.
	expect([names(), buttons[0]!.parent]).toEqual(["abc", column]);
	shiftSelected(design, 1);
	expect(names()).toBe("bac");
});

test("a click means what is seen, a button as a whole, and what lies in it after that", () => {
	const panel = add<Container>(design.root, { className: "Container", width: 600, height: 600, background: "black" });
	const button = add<Button>(panel, { className: "Button", width: 200, height: 100 });
	const label = add<Text>(button, { className: "Text", text: "Go" });
	// This column covers everything and comes last, so it is on top. It paints nothing, though,
	// and a click has to go through it.
	add(design.root, { className: "Column", width: "100%", height: "100%" });
	const middle = { x: 960, y: 540 };
	expect(pick(design, middle, false)).toBe(button);
	expect(pick(design, middle, true)).toBe(label);
	// Once the label is selected, a plain click on it keeps it instead of going back to the whole
	// button.
	design.select([label]);
	expect(pick(design, middle, false)).toBe(label);
	expect(pick(design, { x: 700, y: 300 }, false)).toBe(panel);
	// The numbers are distances, so the rectangle ends at 1000, 600. The button reaches from 860
	// to 1060: touching it is enough, and the button is taken rather than its label.
	startSelecting(design, { x: 700, y: 300 }, panel, () => {}).move(300, 300);
	expect(design.selected).toEqual([button]);
});

test("controls are added, nested, copied and removed; every step is undone with what was selected", () => {
	addControl(design, { className: "Container", width: 500, height: 500 });
	const [panel] = design.root.children as [Container];
	addControl(design, { className: "Button", children: [{ className: "Text", name: "Label" }] });
	// As somebody does who has just written the text of a button.
	design.select([(panel.children[0] as Button).children[0]!]);
	// With the label selected, the new button goes beside the button that holds the label, not
	// into it, and gets the next free name.
	addControl(design, { className: "Button" });
	expect(panel.children.map(({ name }) => name)).toEqual(["Button", "Button 2"]);
	// The pasted copy is shifted by 20, so that it doesn't hide the one it was made from.
	expect(paste(design, copySelected(design))).toBe(true);
	expect(panel.children.map(({ name, left }) => [name, left])).toEqual([
		["Button", 0],
		["Button 2", 0],
		["Button 3", 20],
	]);
	// Text from elsewhere is refused with false, and leaves no undo step either.
	expect(paste(design, "some text")).toBe(false);

	design.select([panel]);
	// A container can't be moved into itself, and here it is the selection.
	expect(canHold(design, panel)).toBe(false);
	// Selected from last to first, yet they arrive in the order that they had in the tree.
	design.select([panel.children[2]!, panel.children[0]!]);
	moveSelected(design, design.root, 0);
	expect(design.root.children.map(({ name }) => name)).toEqual(["Button", "Button 3", "Container"]);
	// The button is removed along with the panel that holds it, though both are selected. The undo
	// has to restore the nesting as well as this selection.
	design.select([panel, panel.children[0]!]);
	removeSelected(design);
	expect([...design.root.walk()].map(({ name }) => name)).toEqual(["root", "Button", "Label", "Button 3"]);
	undo();
	expect(design.selected).toEqual([panel, panel.children[0]]);
	redo();
	expect(design.selected).toEqual([]);
	while (design.root.children.length > 0) {
		undo();
	}
	// Three additions, a paste, a move and a removal make six. Undone steps stay on the stack for
	// a redo, and selecting adds none.
	expect(stack).toHaveLength(6);
});

test("a new control covers no other: it comes below what is there, and beside it where no room is left", () => {
	add(design.root, { className: "Container", name: "ground", width: "100%", height: "100%" });
	for (const { record } of Array(4).fill(newControls.slice(0, 3)).flat()) {
		// Without this, a new control could go into the one that was added before it instead of
		// into the root.
		design.select([]);
		addControl(design, record);
	}
	paint();
	// The ground is left out: it fills the root, so whatever is added lies on it by design.
	const [, ...added] = design.root.children;
	const [first, second] = added.map(({ box }) => box);
	expect(second!.top).toBeGreaterThanOrEqual(first!.top + first!.height);
	expect(second!.left + second!.width / 2).toBe(960);
	// An offset other than 0 shows that the middle column was full and that the search went on
	// beside it.
	expect(added.some(({ left }) => left !== 0)).toBe(true);
	for (const { box } of added) {
		// Each box overlaps itself, so one match means that there is no other.
		expect(added.filter((other) => overlap(other.box, box))).toHaveLength(1);
		// Takes the largest overshoot over the four edges of the 1920 by 1080 design. Zero or less
		// means that the box is inside.
		expect(Math.max(box.left + box.width - 1920, box.top + box.height - 1080, -box.left, -box.top)).toBeLessThanOrEqual(0);
	}
});

test("a control that moves into its neighbour comes out again by an undo", () => {
	const [panel, text] = ["Container", "Text"].map((className) => add(design.root, { className, name: className })) as [Container, Text];
	design.select([text]);
	moveSelected(design, panel, 0);
	expect(text.parent).toBe(panel);
	// The undo changes two lists of children, that of the panel and that of the root, and the text
	// has to return to its old index.
	undo();
	expect(design.root.children).toEqual([panel, text]);
});

/**
 * Loads a record and collects what would be written. If loading rejects, nothing is collected and
 * the caller gets the reason.
 */
const open = async (record: object) => {
	const { show, collect } = design.getFileOptions("/project/menu.gui");
	await show(record);
	return collect();
};

test("a menu that was opened and not edited is the same in the file", async () => {
	// The field "fromLater" is one that no control knows. It has to come through opening and
	// collecting unchanged, here on the controls and below on the content.
	for (const { record } of Array.from({ length: 7 }, () => newControls).flat()) {
		addControl(design, { ...record, fromLater: 1 });
	}
	const content = { ...design.gui.serializeContent(), fromLater: 1 };
	const record = { name: "Menu", uniqueId: 7, guiType: "fullscreen", wrapU: 1, content };
	// Comparing the texts also compares the order of the fields. Of the whole record, base64String
	// alone isn't written again.
	expect(JSON.stringify(await open(JSON.parse(JSON.stringify({ ...record, base64String: "data:" }))))).toBe(JSON.stringify(record));
	// The root and seven rounds of seven controls, counting those nested in others.
	expect([...design.root.walk()]).toHaveLength(50);
});

// Each case gives the source, what the file says, and where the picture is loaded from. Only a
// path below the folder of the project is shortened: a folder that is merely called "project"
// elsewhere doesn't count.
test.each([
	["of the project", "/project/assets/sign.png", "assets/sign.png", "/project/assets/sign.png"],
	["named relative to the project", "assets/sign.png", "assets/sign.png", "/project/assets/sign.png"],
	["in a folder of the same name elsewhere", "/backup/project/sign.png", "/backup/project/sign.png", "/backup/project/sign.png"],
	[
		"from the web",
		"https://pictures.test/project/sign.png",
		"https://pictures.test/project/sign.png",
		"https://pictures.test/project/sign.png",
	],
	["that is embedded", "data:image/png;base64,AA==", "data:image/png;base64,AA==", "data:image/png;base64,AA=="],
])("a picture %s is found, and named in the file so that it is found again", (_, source, stored, url) => {
	projectConfiguration.path = "/project/project.kvleditor";
	const image = add<Image>(design.root, { className: "Image", source });
	expect([image.urlRewriter!(source), image.serialize()["source"]]).toEqual([url, stored]);
	// beforeEach doesn't reset this path, and it would otherwise carry over into the next tests.
	projectConfiguration.path = null;
});

test("who comes back from a paint program sees the pictures as they are now", async () => {
	const read = vi.fn(async () => new ArrayBuffer(1));
	FileReading.read = read;
	vi.stubGlobal("createImageBitmap", async () => ({ width: 1, height: 1, close() {} }));
	const image = add<Image>(design.root, { className: "Image", source: "/project/assets/sign.png" });
	await image.whenLoaded();
	design.reloadImages();
	// The reload starts a second load, so it has to be awaited again before the reads are counted.
	await image.whenLoaded();
	expect(read).toHaveBeenCalledTimes(2);
	FileReading.read = null;
});

// Each record is wrong in one way, and the pattern is the part of the message that tells the user
// which.
test.each([
	["of another type", { guiType: "mesh", content: {} }, /"mesh"/],
	["of no type", { content: {} }, /none/],
	["without controls", { guiType: "fullscreen" }, /missing/],
	["with a control that nobody knows", { guiType: "fullscreen", content: { root: { className: "Hologram" } } }, /Hologram/],
	["whose outermost control holds nothing", { guiType: "fullscreen", content: { root: { className: "Text" } } }, /can't hold/],
])("a menu %s isn't opened, and the one before stays", async (_, record, reason) => {
	// Gives the design something to lose: one child must still be there after the refusal.
	addControl(design, { className: "Text" });
	await expect(open(record)).rejects.toThrow(reason);
	expect(design.root.children).toHaveLength(1);
});

// A column fitted to its content and a button sized as a share of that column would depend on each
// other. So the column is fixed at its present 200 pixels, and "50%" makes the button 100 wide.
test("a column that is fitted to its content keeps its width while a button takes a share of it", () => {
	const column = add<Column>(design.root, { className: "Column", width: "auto" });
	const button = add<Button>(column, { className: "Button", width: 200, height: 50 });
	paint();
	const setWidth = (width: number | string) => {
		const { rows } = getControlRows(design, button).at(-1) as unknown as { rows: Row<never>[] };
		editField(listShownFields(rows, button, null!).find(({ row }) => row.label === "Width")!, width, null!);
		paint();
	};
	setWidth("50%");
	expect([column.width, column.box.width, button.box.width]).toEqual([200, 200, 100]);
	// One undo reverts both widths, since they were changed in a single step.
	undo();
	expect([column.width, button.width]).toEqual(["auto", 200]);
});

test("a control stays where it is seen when its alignment changes, and undo restores both", () => {
	const score = add<Text>(design.root, { className: "Text", text: "0", left: -900, top: 12.5 });
	const align = (label: string, alignment: string) => {
		const { rows } = getControlRows(design, score).at(-1) as unknown as { rows: Row<never>[] };
		editField(listShownFields(rows, score, null!).find(({ row }) => row.label === label)!, alignment, null!);
		paint();
	};
	const before = box(score);
	align("Horizontal", "left");
	// Centred, the text of 20 pixels starts at 950 - 900 = 50, which becomes its offset from the
	// left edge. The top keeps its 12.5: only the correction is rounded, and there it is 0.
	expect([box(score), score.left, score.top]).toEqual([before, 50, 12.5]);
	undo();
	expect([score.horizontalAlignment, score.left]).toEqual(["center", -900]);
	score.left = 0;
	align("Horizontal", "right");
	// An offset of 0 is kept on purpose, so the text does move to the edge: 1920 - 20 = 1900.
	expect([score.left, score.box.left]).toEqual([0, 1900]);
	// It may be indented.
	const line = add<Column>(design.root, { className: "Column", width: 400, height: 400 });
	// In a column the left value is an indentation, so another alignment must leave it at 30
	// instead of converting it.
	line.add(Object.assign(score, { left: 30 }));
	paint();
	align("Horizontal", "left");
	expect(score.left).toBe(30);
});

test("a control stays where it is seen in another container, and takes its place in a column, each in one step", () => {
	const panel = add<Container>(design.root, { className: "Container", width: 400, height: 400, left: 500, padding: 10 });
	const column = add<Column>(design.root, { className: "Column", width: 400, height: 600, left: -500 });
	const [first, button] = [
		add(column, { className: "Button", width: 90, height: 50, left: 25 }),
		add(design.root, { className: "Button", width: 90, height: 50, left: 480, top: 100 }),
	];
	const before = box(button);
	design.select([button]);
	moveSelected(design, panel, 0);
	paint();
	// The inside of the panel starts at 1270 and is 380 wide, so a centred button of 90 would lie
	// at 1415. It was seen at 1395, hence -20.
	expect([box(button), button.left]).toEqual([before, -20]);
	moveSelected(design, column, 1);
	// A column places its children by their order, so the offsets from the old container are
	// dropped.
	expect([button.left, button.top]).toEqual([0, 0]);
	design.select([first]);
	moveSelected(design, column, 2);
	// Moving within the same column is a change of order, and the indentation stays.
	expect(first.left).toBe(25);
	const pull = startResizing(design, { x: 1, y: 0 });
	pull.move(40, 0);
	pull.finish(true);
	expect([first.width, first.left]).toEqual([130, 25]);
	// Two moves into other containers, one change of order and one pull, each a single step.
	for (let step = 0; step < 4; step++) {
		undo();
	}
	expect([button.parent, button.left, button.top]).toEqual([design.root, 480, 100]);
	// The copied button has its offsets of 480 and 100 again, so pasting it into the column has to
	// drop them as a move does.
	const copied = copySelected(Object.assign(design, { selected: [button] }));
	design.select([column]);
	paste(design, copied);
	expect([column.children.length, column.children[1]!.left]).toEqual([2, 0]);
});

test("each copy of a panel lies beside it, also after it was moved, and its buttons get names of their own", () => {
	const panel = add<Container>(design.root, { className: "Container", name: "Panel", width: 400, height: 400 });
	add(panel, { className: "Button", name: "Play" });
	design.select([panel]);
	// Copied before the panel is moved, so the text still holds the old position when it is pasted
	// twice.
	const text = copySelected(design);
	nudgeOnce(panel);
	for (let copy = 0; copy < 2; copy++) {
		paste(design, text);
	}
	// The panel is selected, yet the copies go beside it into the root, not into it. Nested
	// controls are renamed, too.
	expect(design.root.children.map((control) => [control.name, (control as Container).children[0]!.name])).toEqual([
		["Panel", "Play"],
		["Panel 2", "Play 2"],
		["Panel 3", "Play 3"],
	]);
});

/**
 * A complete drag, from press to release, that moves the control 50 to the right.
 */
function nudgeOnce(control: Control): void {
	design.select([control]);
	const move = startMove(design, { x: 0, y: 0 });
	move.move(50, 0);
	move.finish(true);
}

test("an arrow key that is held down makes one step, though systems wait before they repeat it", async () => {
	// This target takes the place of window before the module is loaded, and it gets the keyup
	// below.
	vi.stubGlobal("window", new EventTarget());
	const { nudge } = await import("./nudge.ts");
	vi.useFakeTimers();
	// Runs even if an expectation fails, so that fake timers don't reach the following tests.
	onTestFinished(() => void vi.useRealTimers());
	const button = add(design.root, { className: "Button", left: 5 });
	design.select([button]);
	nudge(design, 1, 0);
	// The pause before a held key repeats must not end the step; the keyup does. So 5 + 1 + 1 = 7,
	// and one undo goes back to 5.
	vi.advanceTimersByTime(660);
	nudge(design, 1, 0);
	window.dispatchEvent(new Event("keyup"));
	expect(button.left).toBe(7);
	undo();
	expect(button.left).toBe(5);
});

test("a rectangle over a background picture selects what lies on it", () => {
	const picture = add<Image>(design.root, { className: "Image", width: "100%", height: "100%" });
	// On its own a picture that fills the root is an ordinary control. It becomes a background
	// once something else lies there.
	expect(isBackground(picture)).toBe(false);
	const button = add(design.root, { className: "Button", width: 90, height: 50 });
	expect([isBackground(picture), isBackground(button)]).toEqual([true, false]);
	startSelecting(design, { x: -10, y: -10 }, design.root, () => {}).move(1900, 1000);
	expect(design.selected).toEqual([button]);
});

test("in the outline, a drop is before, in, behind or at the first place, and a range takes the outermost controls", () => {
	const column = add<Column>(design.root, { className: "Column" });
	const buttons = ["a", "b", "c"].map((name) => add<Button>(column, { className: "Button", name }));
	const text = add(buttons[0]!, { className: "Text" });
	const drop = (control: Control, isOpen: boolean, share: number) => {
		const { container, index } = findDrop(control, isOpen, share);
		return [container, index];
	};
	// The number is how far down the row the pointer is. Near the top means before the control,
	// the middle means in it at the end, and near the bottom means behind it, or at the first
	// place if it is an open column.
	expect(drop(column, true, 0.1)).toEqual([design.root, 0]);
	expect(drop(column, true, 0.5)).toEqual([column, 3]);
	expect(drop(column, true, 0.9)).toEqual([column, 0]);
	expect(drop(column, false, 0.9)).toEqual([design.root, 1]);
	expect(drop(buttons[0]!, true, 0.9)).toEqual([column, 1]);
	// A text can't hold anything, so a drop on its middle goes behind it.
	expect(drop(text, false, 0.5)).toEqual([buttons[0], 1]);

	const rows = [column, buttons[0]!, text, buttons[1]!, buttons[2]!].map((control) => ({ control, isSelected: false, isExpanded: true }));
	const shift = { shiftKey: true, ctrlKey: false, metaKey: false };
	// The range from "a" to "c" also covers the row of the text. It is left out, because the
	// button around it is already taken.
	expect(selectRow([buttons[0]!], buttons[2]!, shift, () => rows)).toEqual(buttons);
	expect(selectRow([buttons[0]!], buttons[2]!, { ...shift, shiftKey: false, ctrlKey: true }, () => rows)).toEqual([buttons[0], buttons[2]]);
});

test("the canvas has a pixel for each of the screen's, also after its window has moved to a screen of another scale", () => {
	const moves: (() => void)[] = [];
	// Browsers tell of another scale only those who observe the screen's pixels.
	vi.stubGlobal(
		"ResizeObserver",
		class {
			constructor(private readonly tell: () => void) {}
			observe(_: unknown, { box }: ResizeObserverOptions = {}) {
				// An observer of any other box is never told here. The canvas would then get no
				// size, and the expectation below would fail.
				box === "device-pixel-content-box" && moves.push(this.tell);
			}
		},
	);
	// Without a context, painting stops before it touches the design, so the canvas needs no more
	// than its size and its parent.
	const canvas = { parentElement: { clientWidth: 400, clientHeight: 300 }, addEventListener() {}, getContext: () => null };
	new DesignCanvas(design).mount({ canvas } as never); // it paints nothing
	// Painting first cancels a pending frame, even if it then has no context to paint with.
	vi.stubGlobal("cancelAnimationFrame", () => {});
	for (const scale of [1, 2]) {
		vi.stubGlobal("devicePixelRatio", scale);
		for (const tell of moves) {
			tell();
		}
		expect(canvas).toMatchObject({ width: 400 * scale, height: 300 * scale });
	}
});
