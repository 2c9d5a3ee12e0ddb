/*
 * Checks how objects are picked and handled in the viewport: clicks, the menu of the right button,
 * resting, and the gizmos that move, turn and stretch. One editor window serves all tests, and the
 * viewport is reset before each. The gizmo tests work on a box under a crooked parent, so that a
 * mix-up of world and local axes shows in the numbers. They drag a handle between points given in
 * the scene, then compare the object with the inspector's fields and undo the drag. The last two
 * tests press keys while the mouse button is still down.
 */
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { type Point, Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("empty");
	viewport = await Viewport.of(editor);
});

beforeEach(() => viewport.reset());

// Escape closes what a failed test has left open, since the next test goes on in the same window.
afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
		await editor.keys("Escape", "Escape");
	}
});

// An open menu hides the rest from those who don't see.
const row = (name: string) => editor.page.getByRole("treeitem", { name, exact: true, includeHidden: true });
/**
 * Gives the attribute as text, so it has to be compared with "true" and "false" and not with
 * booleans.
 */
const isSelected = (name: string) => row(name).getAttribute("aria-selected");

/** Which object the gizmo stands on. */
const gizmoOn = () => viewport.editor.evaluate(({ layout }) => layout.preview.gizmo.attachedNode?.name ?? null);

/**
 * Waits for the picture after the last item. That item is selected then, and fields typed next
 * belong to it.
 */
async function add(...items: string[]) {
	for (const item of items) {
		await editor.click("Add", item);
	}
	await viewport.drawn();
}

test("a click selects what it hits in tree, inspector and gizmo", async () => {
	await add("Sphere Mesh", "Box Mesh");
	// Moves the box, which was added last, and leaves the sphere alone in the origin.
	await editor.type("Position x", "300");
	await editor.click(await viewport.toPage([0, 0, 0]));
	await expect.poll(() => isSelected("New Sphere")).toBe("true");
	expect(await isSelected("New Box")).toBe("false");
	expect(await viewport.field("Name")).toBe("New Sphere");
	expect(await gizmoOn()).toBe("New Sphere");

	// Beside everything: nothing changes.
	await editor.click(await viewport.toPage([-200, 0, 0]));
	expect(await isSelected("New Sphere")).toBe("true");

	// Shift adds to the selection, so the sphere stays selected beside the box. The key is held by
	// hand because it has to be down during the click.
	await editor.page.keyboard.down("Shift");
	await editor.click(await viewport.toPage([300, 0, 0]));
	await editor.page.keyboard.up("Shift");
	await expect.poll(() => isSelected("New Box")).toBe("true");
	expect(await isSelected("New Sphere")).toBe("true");
});

test("a click hits what is in front, never what is hidden; a locked object gets no gizmo", async () => {
	await add("Box Mesh", "Sphere Mesh");
	// On the way from the eye to the box.
	await editor.type("Position x", "60");
	await editor.type("Position y", "50");
	await editor.type("Position z", "-100");
	await viewport.drawn();
	const place = await viewport.toPage([0, 0, 0]);
	// Scene is selected before the place is clicked, so a selection left from earlier cannot pass
	// for the result of the click.
	await editor.click("Scene", place);
	expect(await viewport.field("Name")).toBe("New Sphere");

	await editor.press("New Sphere", { button: "right" });
	await editor.click("Locked");
	await editor.click("Scene", place);
	// A locked object can still be selected by a click. It only goes without the gizmo.
	await expect.poll(() => isSelected("New Sphere")).toBe("true");
	expect(await gizmoOn()).toBeNull();

	// Disabled, the sphere is not drawn any more, and the same click has to go through to the box
	// behind it.
	await viewport.editor.evaluate(({ layout }) => layout.preview.scene!.getNodeByName("New Sphere")!.setEnabled(false));
	await editor.click("Scene", place);
	await expect.poll(() => isSelected("New Box")).toBe("true");
});

test("the right button opens the menu of what it hits, and the camera steers again afterwards", async () => {
	await add("Box Mesh", "Sphere Mesh");
	await editor.type("Position x", "-250");
	await viewport.drawn();
	const { x, y } = await viewport.toPage([0, 0, 0]);
	await editor.page.mouse.click(x, y, { button: "right" });
	await expect.poll(() => isSelected("New Box")).toBe("true");
	// The next object's menu replaces this one.
	const sphere = await viewport.toPage([-250, 0, 0]);
	// The first menu is still open at this click. Exactly one menu may be left, the one of the
	// sphere.
	await editor.page.mouse.click(sphere.x, sphere.y, { button: "right" });
	await expect.poll(() => isSelected("New Sphere")).toBe("true");
	expect(await editor.page.getByRole("menu").count()).toBe(1);
	await editor.click("Clone", "Cancel");

	const before = await viewport.view();
	// Starts 80 pixels below the middle of the box, so that the drag begins beside it and steers
	// the camera.
	await editor.drag({ x, y: y + 80 }, { x: x + 50, y: y + 80 });
	await viewport.drawn();
	expect((await viewport.view()).ahead).not.toEqual(before.ahead);

	// Beside everything there is nothing to offer.
	const empty = await viewport.toPage([250, 0, 0]);
	await editor.page.mouse.click(empty.x, empty.y, { button: "right" });
	expect(await editor.page.getByRole("menu").count()).toBe(0);
});

test("a viewport that rests has all its frames again as soon as the user does something", async () => {
	await viewport.rests();
	expect(await viewport.countFrames(30)).toBeLessThan(15);
	// Moving the mouse is enough to end the rest. Nothing is clicked and nothing in the scene
	// changes.
	await editor.page.mouse.move(600, 300);
	expect(await viewport.countFrames(30)).toBeGreaterThan(25);
});

test("a viewport that rests shows what a script changes in the scene", async () => {
	await add("Box Mesh");
	await viewport.rests();
	const before = await viewport.colorNow([0, 0, 0]);
	// The change comes from a script, without mouse or key, so the viewport has to notice it in
	// the scene itself.
	await viewport.editor.evaluate(({ layout }) => layout.preview.scene!.getNodeByName("New Box")!.setEnabled(false));
	await expect.poll(() => viewport.colorNow([0, 0, 0])).not.toEqual(before);
});

/**
 * The factor stretches the offset before it is added. With -1 it gives the difference of two
 * points, with 83 a way of that length along an axis of length 1.
 */
const plus = (point: Point, offset: Point, factor = 1) => point.map((value, at) => value + offset[at]! * factor) as Point;
/** The mouse aims at whole pixels. */
const close = (point: Point) => point.map((value) => expect.closeTo(value, 0)) as unknown as Point;

/** A box of which everything is crooked: its parent is turned, stretched and elsewhere. */
async function addChild() {
	// The parent is stretched by 2 along both x and z. One local unit of the box along these axes
	// is therefore two units in the scene, and a turn about y stays free of distortion.
	await add("Transform Node");
	await editor.type("Position x", "50");
	await editor.type("Rotation y", "30");
	await editor.type("Scaling x", "2");
	await editor.type("Scaling z", "2");
	await editor.press("New Transform Node", { button: "right" });
	await editor.click(editor.page.getByRole("menu").getByText("Add", { exact: true }), "Meshes", "Box Mesh");
	await editor.select("New Box");
	// It was added in its usual size.
	for (const axis of "xyz") {
		// With its own scaling back at 1, the box takes on the full stretch of its parent.
		await editor.type(`Scaling ${axis}`, "1");
	}
	await viewport.drawn();
}

/**
 * The order has to be that of the text boxes in the dialog, because setSnapping finds a box by the
 * index of its kind here.
 */
const snapKinds = ["Translation", "Rotation (°)", "Scaling"] as const;

/**
 * A step turns the snapping on and is typed in, null turns it off. The switch is set to a state
 * and not just clicked, so it does not matter how an earlier test has left it.
 */
async function setSnapping(kind: (typeof snapKinds)[number], step: string | null) {
	await editor.click("Snap");
	const settings = editor.page.getByRole("dialog");
	await settings.getByRole("switch", { name: kind }).setChecked(step !== null);
	if (step !== null) {
		await editor.type(settings.getByRole("textbox").nth(snapKinds.indexOf(kind)), step);
	}
	await editor.keys("Escape");
}

async function setSpace(space: "World" | "Local") {
	await editor.click(editor.page.getByRole("combobox", { name: "Coordinate space" }), editor.page.getByRole("option", { name: space }));
}

/** The parent's x axis. */
const slanted: Point = [Math.cos(Math.PI / 6), 0, -Math.sin(Math.PI / 6)];

// The pointer goes 83 units each time. In steps of 25 that is 3.32 steps, which snaps to 3 and so
// to 75.
test.each<{ space: "World" | "Local"; axis: Point; snap: string | null; moved: number }>([
	{ space: "World", axis: [1, 0, 0], snap: null, moved: 83 },
	{ space: "Local", axis: slanted, snap: null, moved: 83 },
	{ space: "World", axis: [1, 0, 0], snap: "25", moved: 75 },
	{ space: "Local", axis: slanted, snap: "25", moved: 75 },
])("the position gizmo moves a child along the axes of $space, snapping to $snap", async ({ space, axis, snap, moved }) => {
	await addChild();
	await editor.click(editor.page.getByRole("radio", { name: "Toggle position gizmo" }));
	await setSpace(space);
	await setSnapping("Translation", snap);
	await viewport.drawn();
	const before = await viewport.worldPosition("New Box");
	const { center } = await viewport.handle("xGizmo");
	await viewport.drag(center, plus(center, axis, 83));
	// Compared in the scene, where the pointer's way was measured. Along the parent's own x axis
	// the local position changes by only half of it, 41.5 for a way of 83.
	expect(await viewport.worldPosition("New Box")).toEqual(close(plus(before, axis, moved)));
	const [x] = await viewport.read("New Box", "position");
	expect(Number(await viewport.field("Position x"))).toBeCloseTo(x, 2);

	// One undo has to take back the whole drag, however many movements it was made of.
	await editor.keys("Control+Z");
	expect(await viewport.worldPosition("New Box")).toEqual(before);
	await expect.poll(() => viewport.field("Position x")).toBe("0");
	await editor.keys("Control+Y");
	expect((await viewport.read("New Box", "position"))[0]).toBe(x);
});

// The pointer goes from 30 to 70 degrees, which makes 40. In steps of 15 that is 2.67 steps, which
// snaps to 3 and so to 45.
test.each([
	{ snap: null, turned: 40 },
	{ snap: "15", turned: 45 },
])("the rotation gizmo turns a child by what the pointer goes round, snapping to $snap", async ({ snap, turned }) => {
	await addChild();
	await editor.click(editor.page.getByRole("radio", { name: "Toggle rotation gizmo" }));
	await setSpace("World");
	await setSnapping("Rotation (°)", snap);
	await viewport.drawn();
	const { center, radius } = await viewport.handle("yGizmo");
	// Gives the point at an angle on the ring around the y axis, slightly inside its radius.
	const onRing = (degrees: number): Point => {
		const angle = (degrees * Math.PI) / 180;
		return plus(center, [Math.cos(angle), 0, -Math.sin(angle)], radius * 0.97);
	};
	await viewport.drag(onRing(30), onRing(70));
	const [x, y, z] = (await viewport.read("New Box", "rotation")).map((angle) => (angle * 180) / Math.PI);
	// Only the amount of the turn is checked, not its sense, while x and z have to stay near 0.
	expect([x, Math.abs(y!), z]).toEqual(close([0, turned, 0]));
	expect(Number(await viewport.field("Rotation y"))).toBeCloseTo(y!, 1);
	await editor.keys("Control+Z");
	expect(await viewport.read("New Box", "rotation")).toEqual([0, 0, 0]);
});

test.each([
	{ snap: null, scale: 1.6 },
	{ snap: "0.25", scale: 1.5 },
])("the scaling gizmo stretches a child along one of its axes, snapping to $snap", async ({ snap, scale }) => {
	await addChild();
	await editor.click(editor.page.getByRole("radio", { name: "Toggle scaling gizmo" }));
	await setSnapping("Scaling", snap);
	await viewport.drawn();
	const origin = await viewport.worldPosition("New Box");
	const { center } = await viewport.handle("xGizmo");
	// The way from the box to its handle. Pulling the handle 1.6 times as far out stretches the
	// box by 1.6, which steps of 0.25 turn into 1.5.
	const offset = plus(center, origin, -1);
	await viewport.drag(center, plus(origin, offset, 1.6));
	const [x, y, z] = await viewport.read("New Box", "scaling");
	// The other two axes have to stay at exactly 1.
	expect([x, y, z]).toEqual([expect.closeTo(scale, 1), 1, 1]);
	expect(Number(await viewport.field("Scaling x"))).toBeCloseTo(x, 2);
	await editor.keys("Control+Z");
	expect(await viewport.read("New Box", "scaling")).toEqual([1, 1, 1]);
});

test("Escape takes a drag back and leaves nothing to undo", async () => {
	await add("Box Mesh");
	// This edit is the last step to undo before the drag. It is what the undo at the end has to
	// find.
	await editor.type("Position x", "10");
	await editor.click(editor.page.getByRole("radio", { name: "Toggle position gizmo" }));
	await setSnapping("Translation", null);
	await viewport.drawn();
	const { center } = await viewport.handle("yGizmo");
	const [from, to] = [await viewport.toPage(center), await viewport.toPage(plus(center, [0, 50, 0]))];
	// The mouse is led by hand, because Escape has to come while the button is still down.
	const { mouse } = editor.page;
	await mouse.move(from.x, from.y);
	await mouse.down();
	await mouse.move(to.x, to.y, { steps: 5 });
	// Makes sure that the drag has taken hold. Otherwise Escape would have nothing to take back
	// and the test would prove nothing.
	await expect.poll(async () => (await viewport.read("New Box", "position"))[1]).toBeGreaterThan(40);
	await editor.keys("Escape");
	await mouse.up();
	expect(await viewport.read("New Box", "position")).toEqual([10, 0, 0]);
	// Goes straight back to x 0. A step left behind by the cancelled drag would be undone in its
	// place, and x would still be 10.
	await editor.keys("Control+Z");
	expect(await viewport.read("New Box", "position")).toEqual([0, 0, 0]);
});

test("what is being dragged can neither be undone nor deleted", async () => {
	await add("Box Mesh");
	await editor.type("Position x", "10");
	await editor.click(editor.page.getByRole("radio", { name: "Toggle position gizmo" }));
	await viewport.drawn();
	const { center } = await viewport.handle("yGizmo");
	const [from, to] = [await viewport.toPage(center), await viewport.toPage(plus(center, [0, 50, 0]))];
	const { mouse } = editor.page;
	await mouse.move(from.x, from.y);
	await mouse.down();
	await mouse.move(to.x, to.y, { steps: 5 });
	await expect.poll(async () => (await viewport.read("New Box", "position"))[1]).toBeGreaterThan(40);
	// Both keys arrive in the middle of the drag and must do nothing: an undo would set x back to
	// 0, and a delete would leave no box to read.
	await editor.keys("Control+Z", "Delete");
	await mouse.up();
	const [x, y] = await viewport.read("New Box", "position");
	expect([x, y > 40]).toEqual([10, true]);
	// Takes back the drag alone. The x of 10 from before it stays.
	await editor.keys("Control+Z");
	expect(await viewport.read("New Box", "position")).toEqual([10, 0, 0]);
});
