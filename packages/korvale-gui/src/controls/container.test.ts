/*
 * Checks how controls are measured, placed, found, painted and written to files, without a real
 * canvas. Proxies stand in for the drawing context, and letters of a fixed width let line breaks
 * and sizes be worked out by hand. Tests that look up points draw first, so that the controls have
 * their places by then. The image test also replaces a global function and puts it back at its
 * end.
 */
import { expect, test, vi } from "vitest";
import { Button } from "./button.ts";
import { Column, Row } from "./container.ts";
import { type CanvasContext, Control } from "./control.ts";
import { Image } from "./image.ts";
import { Text } from "./text.ts";

/** Whatever is painted with it leaves no trace. Each letter is ten units wide. */
const context = new Proxy(
	{ globalAlpha: 1 },
	{ get: (own, name) => (name in own ? own.globalAlpha : (text: string) => ({ width: 10 * text?.length })), set: () => true },
) as unknown as CanvasContext;

test("a dialog of fixed width is as high as its lines and its button need, within its padding", () => {
	const dialog = Object.assign(new Column(), { width: 140, padding: 20, gap: 10 });
	dialog.add(new Text("", "do you really want to leave")).fontSize = 16;
	const button = dialog.add(new Button("leave"));
	// The button's own padding of 10 on each side and one line of 16 * 1.25 = 20 make it 40 high.
	button.add(new Text("", "leave")).fontSize = 16;
	// Four lines of at most ten letters, and a button with one.
	expect(dialog.getSize(context, { width: 1000, height: 600 })).toEqual({ width: 140, height: 20 + 4 * 20 + 10 + 40 + 20 });
	// 14% of 1000 is 140 again, so the text must break at the same places and the height stay 20 +
	// 80 + 10 + 40 + 20 = 170.
	Object.assign(dialog, { width: "14%" });
	expect(dialog.getSize(context, { width: 1000, height: 600 }).height).toBe(170);
});

test("a panel that is disposed of is no longer shown, nor is anything in it", () => {
	const screen = new Column();
	const [panel, rest] = [screen.add(new Column("panel")), screen.add(new Text("score"))];
	const buttons = ["yes", "no"].map((name) => panel.add(new Button(name)));
	// Disposing of the panel takes its buttons out of its list one by one, which is why the
	// container goes through a copy of that list.
	panel.dispose();
	expect(screen.children).toEqual([rest]);
	expect(buttons.map(({ parent }) => parent)).toEqual([null, null]);
});

// At ten units a letter, 60 units hold six signs: the ten Japanese ones break without any space,
// into two lines. A single word that is too long, 110 units in 50, stays whole on one line.
test.each([
	["do you really leave", 100, 3],
	["本当に終了しますか。", 60, 2],
	["saved。 本当", 60, 2],
	["unbreakable", 50, 1],
])("%s has its lines", (text, width, lines) => {
	// Divided by the height of one line, the default font size of 18 times 1.25, the height
	// becomes a number of lines.
	expect(new Text("", text).getSize(context, { width, height: 600 }).height / (18 * 1.25)).toBe(lines);
});

// A leading digit and dot don't settle the direction; the Hebrew letters after them do. With the
// wrong one, the closing dot would stand at the other end.
test.each([
	["Do you leave?", "ltr"],
	["هل تغادر؟", "rtl"],
	["2. יציאה.", "rtl"],
])("the signs of %s stand where its readers expect them", (text, direction) => {
	const painted: Record<string | symbol, unknown> = {};
	// A set trap has to return something truthy, or the assignment throws in a module; the
	// comparison with null makes it so.
	const noting = new Proxy(context, { set: (_, name, value) => Object.assign(painted, { [name]: value }) !== null });
	new Text("", text).draw(noting, { left: 0, top: 0, width: 300, height: 100 });
	expect(painted["direction"]).toBe(direction);
});

// Shares of 25% and 75% make 75 and 225 of the 300 units, so 80 lies just behind the border
// between the two buttons.
test.each([
	["row", new Row(), "width", [10, 0], [290, 0]],
	["column", new Column(), "height", [0, 10], [0, 290]],
] as const)("what stands in a %s takes its share of the whole", (_, line, along, first, last) => {
	Object.assign(line, { width: 300, height: 300 });
	const [quarter, rest] = [line.add(new Button("quarter")), line.add(new Button("rest"))];
	// The computed key comes last and thus replaces the 100% along the line, while the share
	// across it stays.
	Object.assign(quarter, { width: "100%", height: "100%", [along]: "25%" });
	Object.assign(rest, { width: "100%", height: "100%", [along]: "75%" });
	line.draw(context, { left: 0, top: 0, width: 300, height: 300 });
	const at = ([x, y]: readonly [number, number]) => line.findAt(x, y)?.name;
	const middle = along === "width" ? ([80, 0] as const) : ([0, 80] as const);
	expect([at(first), at(middle), at(last)]).toEqual(["quarter", "rest", "rest"]);
});

test("what a later version has written into a control stays in the file", () => {
	const record = { className: "Row", name: "row", glow: { size: 3 }, children: [{ className: "Button", sound: "click.wav" }] };
	expect(Control.Parse(record).serialize()).toMatchObject(record);

	// Here the keys are known but the values can't be read: the control works with its default,
	// yet writes back what it was given.
	const text = Control.Parse({ className: "Text", width: { least: 100 }, alpha: "half" });
	expect([text.width, text.serialize()]).toEqual(["auto", expect.objectContaining({ width: { least: 100 }, alpha: "half" })]);
	// Setting a value replaces only what was kept for that key; the unreadable alpha remains.
	text.width = 50;
	expect(text.serialize()).toMatchObject({ width: 50, alpha: "half" });
});

test("a control lies in one container, in the order of the files, and is found wherever the pointer is", () => {
	const [root, panel] = [new Row("root"), new Row("panel")];
	Object.assign(root, { width: 300, height: 300 });
	Object.assign(panel, { width: 100, height: 100 });
	root.add(new Button("last"));
	root.add(panel, 0);
	const button = root.add(new Button("button"));
	// The button is still in the root here, so adding it to the panel has to remove it there
	// first.
	panel.add(button);
	expect([root.children.map(({ name }) => name), button.parent?.name]).toEqual([["panel", "last"], "panel"]);
	// The parent points back up the tree, so whatever goes over a control's enumerable values must
	// not come across it.
	expect(Object.keys(button)).not.toContain("parent");
	root.draw(context, { left: 0, top: 0, width: 300, height: 300 });
	const { left, top, width } = panel.box;
	expect(width).toBe(100);
	// The corner of the panel is free of the button. A panel doesn't answer clicks by itself, so
	// only a test that accepts everything finds it.
	expect(root.findAt(left + 1, top + 1)).toBeNull();
	expect(root.findAt(left + 1, top + 1, () => true)?.name).toBe("panel");
});

test("a photo in a column is as high as it shows, and never larger than its file; one that has changed is loaded again", async () => {
	const sizes = [3000, 2000];
	const load = vi.fn(async () => ({ width: sizes[0], height: sizes[1], close() {} }));
	vi.stubGlobal("createImageBitmap", load);
	const photo = new Image("photo", "data:image/png;base64,AA==");
	await photo.whenLoaded();
	// Each call first resets both sizes and the stretch, so no case depends on the one before it.
	const measure = (values: Partial<Image>) => {
		const { width, height } = Object.assign(photo, { width: "auto", height: "auto", stretch: "contain" }, values).getSize(context, {
			width: 1000,
			height: 1000,
		});
		return [width, height];
	};
	// The missing side follows the file's 3 to 2 ratio: a width of 300 gives 200, and 10% of 1000,
	// a height of 100, gives 150.
	expect(measure({ width: 300 })).toEqual([300, 200]);
	expect(measure({ height: "10%" })).toEqual([150, 100]);
	// In proportion the height would be 4000, but it stops at the 2000 of the file.
	expect(measure({ width: 6000 })).toEqual([6000, 2000]);
	expect(measure({ width: 300, stretch: "fill" })).toEqual([300, 2000]);
	expect(measure({})).toEqual([3000, 2000]);
	photo.reload();
	await photo.whenLoaded();
	// One call for the first load and one for the reload; measuring in between starts none.
	expect(load).toHaveBeenCalledTimes(2);
	vi.unstubAllGlobals();
});

// A word that begins with a digit, such as 2P, isn't a valid unquoted name, and a canvas ignores a
// font it can't parse. Generic families stay unquoted, since quotes would turn them into names of
// ordinary fonts.
test.each([
	["Press Start 2P", '"Press Start 2P"'],
	["Arial, Exo 2,  sans-serif", 'Arial,"Exo 2",sans-serif'],
	['"Exo 2", serif', '"Exo 2",serif'],
	["Open Sans", "Open Sans"],
	[" ", "sans-serif"],
])("the canvas understands the font %s", (fontFamily, expected) => {
	const fonts: string[] = [];
	const canvas = {
		measureText: () => ({ width: 1 }),
		set font(font: string) {
			fonts.push(font);
		},
	} as unknown as CanvasContext;
	Object.assign(new Text("", "a"), { fontFamily }).getSize(canvas, { width: 100, height: 100 });
	expect(fonts).toEqual([`normal 18px ${expected}`]);
});

// A canvas ignores a line width of 0 and keeps the former one, so stroking anyway would paint a
// visible border.
test("a border without width isn't painted", () => {
	const stroke = vi.fn();
	const canvas = new Proxy({ stroke } as object, {
		get: (_, name) => (name === "stroke" ? stroke : () => ({ width: 0 })),
		set: () => true,
	});
	const panel = Object.assign(new Column(), { borderColor: "red", borderWidth: 0, width: 10, height: 10 });
	panel.draw(canvas as unknown as CanvasContext, { left: 0, top: 0, width: 10, height: 10 });
	expect(stroke).not.toHaveBeenCalled();
	// The same panel with a width of 1 shows that it was the width that held the stroke back.
	panel.borderWidth = 1;
	panel.draw(canvas as unknown as CanvasContext, { left: 0, top: 0, width: 10, height: 10 });
	expect(stroke).toHaveBeenCalledOnce();
});
