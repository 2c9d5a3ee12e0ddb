/*
 * Checks how the viewport is looked at: steering the camera, the corner picture of another camera,
 * icons, axes, statistics and display options. All tests share one editor window, opened once, and
 * the viewport is reset before each of them, so that names such as "New Box" and the starting view
 * can be relied on. The helpers wait for drawn frames after an action, since positions and colours
 * are only worth reading once the picture has caught up. Directions are compared by the cosine of
 * the angle between them, which is 1 when they agree.
 */
import sharp from "sharp";
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { type Point, Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("empty");
	viewport = await Viewport.of(editor, { isSharp: true });
});

beforeEach(() => viewport.reset());

// The window is shared, so a menu or dialog left open by a failed test would get in the way of the
// next one. The screenshot comes first, while it still shows the failure.
afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
		await editor.keys("Escape", "Escape");
	}
});

const minus = (a: Point, b: Point) => a.map((value, at) => value - b[at]!) as Point;
const dot = (a: Point, b: Point) => a.reduce((sum, value, at) => sum + value * b[at]!, 0);
/**
 * A vector's dot product with itself is its squared length: for [3, 4, 0] that is 25, which gives
 * 5.
 */
const length = (a: Point) => Math.sqrt(dot(a, a));

/**
 * The object added last ends up selected. Tests that type into fields right after this call
 * therefore change the last item of the list.
 */
async function add(...items: string[]) {
	for (const item of items) {
		await editor.click("Add", item);
	}
	await viewport.drawn();
}

/**
 * Presses a key for four drawn frames and returns only when the camera rests, so callers can read
 * a final position straight afterwards.
 */
async function hold(key: string) {
	await editor.page.keyboard.down(key);
	await viewport.drawn(4);
	await editor.page.keyboard.up(key);
	// It glides on for a moment.
	let before: Point;
	let now = (await viewport.view()).position;
	// Compares the positions before and after one drawn frame and stops when they are exactly
	// equal. The body runs at least once, so there is a frame to compare even if the camera stands
	// still already.
	do {
		before = now;
		await viewport.drawn(1);
		now = (await viewport.view()).position;
	} while (length(minus(now, before)) > 0);
}

test("keys, wheel and pointer steer the editor's camera", async () => {
	// The view's direction has length 1, so dividing the dot product by the length of the offset
	// alone gives the cosine.
	const start = await viewport.view();
	// The first view shows the origin.
	expect(dot(minus([0, 0, 0], start.position), start.ahead) / length(start.position)).toBeCloseTo(1, 5);

	// The click gives the keyboard to the canvas. In the empty scene there is nothing it could
	// select.
	await editor.click(await viewport.toPage([0, 0, 0]));
	await hold("w");
	const ahead = minus((await viewport.view()).position, start.position);
	expect(length(ahead)).toBeGreaterThan(10);
	expect(dot(ahead, start.ahead) / length(ahead)).toBeCloseTo(1, 5);
	// The axis is an index into the point, so 1 means y: e has to raise the camera and q to lower
	// it.
	for (const [key, axis, sign] of [
		["e", 1, 1],
		["q", 1, -1],
	] as const) {
		const before = (await viewport.view()).position;
		await hold(key);
		expect(Math.sign(minus((await viewport.view()).position, before)[axis])).toBe(sign);
	}

	const beforeWheel = (await viewport.view()).position;
	await editor.page.mouse.wheel(0, 100);
	await viewport.drawn(4);
	// Measured along the view, a negative way is one backwards. The direction from the start still
	// holds, because the keys have moved the camera without turning it.
	expect(dot(minus((await viewport.view()).position, beforeWheel), start.ahead)).toBeLessThan(-5);

	const beforePan = await viewport.view();
	// Wherever the flight has ended.
	const canvas = (await editor.page.getByTestId("preview").boundingBox())!;
	const [x, y] = [canvas.x + canvas.width / 2, canvas.y + canvas.height / 2];
	await editor.page.mouse.move(x, y);
	await editor.page.mouse.down({ button: "middle" });
	// Three steps make it a movement with the button down and not a single jump.
	await editor.page.mouse.move(x + 30, y, { steps: 3 });
	await editor.page.mouse.up({ button: "middle" });
	const panned = await viewport.view();
	expect(length(minus(panned.position, beforePan.position))).toBeGreaterThan(1);
	// Panning shifts the camera sideways and must leave its direction exactly as it was.
	expect(panned.ahead).toEqual(beforePan.ahead);

	await editor.drag({ x, y }, { x: x + 40, y });
	await viewport.drawn(4);
	expect((await viewport.view()).ahead).not.toEqual(panned.ahead);
});

test("the same keys still fly the camera after the toolbar or the palette was used", async () => {
	const { page } = editor;
	await add("Box Mesh");
	// Measured once, which is enough: only the click below and the first entry of the list use it,
	// both before the camera flies off.
	const place = await viewport.toPage([0, 0, 0]);
	await editor.click(place);
	for (const use of [
		async () => {
			await page.mouse.click(place.x, place.y, { button: "right" });
			await editor.click("Clone", "Cancel");
		},
		() => editor.keys("Control+P", "Escape"),
		() => editor.click(page.getByRole("radio", { name: "Select mode" })),
		() => editor.click(page.getByRole("combobox", { name: "Coordinate space" }), page.getByRole("option", { name: "Local" })),
		async () => {
			await editor.click("Statistics");
			await page.getByRole("menu").waitFor();
			await editor.keys("Escape");
		},
	]) {
		await use();
		// Keys go to the focused element, so the canvas must have got the focus back before w is
		// held. Without this wait the key could land in the control just used.
		await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe("CANVAS");
		const before = (await viewport.view()).position;
		await hold("w");
		expect(length(minus((await viewport.view()).position, before))).toBeGreaterThan(1);
	}
});

/** The camera looks at the point. */
async function expectToSee(point: Point) {
	// Polled, as the camera may need several frames to get there. A cosine of 0.9999 allows a
	// deviation of about 0.8 degrees.
	await expect
		.poll(async () => {
			const { position, ahead } = await viewport.view();
			const offset = minus(point, position);
			return dot(offset, ahead) / length(offset);
		})
		.toBeGreaterThan(0.9999);
}

test("Ctrl+F and a double click bring an object into view", async () => {
	await add("Box Mesh");
	await editor.type("Position x", "100");
	await viewport.drawn();
	await editor.doubleClick(await viewport.toPage([100, 0, 0]));
	await expectToSee([100, 0, 0]);
	await add("Sphere Mesh");
	await editor.type("Position z", "900");
	// Acts on the selected object, which is the sphere just added. It stands far from the box, so
	// the camera has to move again to pass.
	await editor.keys("Control+F");
	await expectToSee([0, 0, 900]);
});

test("another camera shows in a corner when it is selected, and fills the viewport when it is chosen", async () => {
	await add("Box Mesh", "Free Camera");
	// The fields belong to the camera, which was added last. At z -1000 without any rotation it
	// looks along the z axis straight at the box in the origin.
	await editor.type("Position x", "0");
	await editor.type("Position y", "0");
	await editor.type("Position z", "-1000");
	await editor.type("Rotation x", "0");
	await editor.type("Rotation y", "0");
	await editor.select("New Free Camera");
	const corner = editor.page.getByTestId("camera-preview");
	await corner.getByText("New Free Camera").waitFor();
	// The box stands in its middle, in front of the sky.
	await viewport.drawn();
	const frame = await corner.locator("canvas").screenshot();
	const { data, info } = await sharp(frame).greyscale().raw().toBuffer({ resolveWithObject: true });
	// Takes shares of the width and height and reads the one byte a grey pixel has. In a picture
	// of 100 × 60, the call (0.5, 0.5) reads row 30 and column 50, at index 3050.
	const brightness = (right: number, down: number) => data[Math.round(info.height * down) * info.width + Math.round(info.width * right)]!;
	// No light has been added, so the box comes out nearly black, while the sky below it is
	// brighter.
	expect(brightness(0.5, 0.5)).toBeLessThan(10);
	expect(brightness(0.5, 0.8)).toBeGreaterThan(30);

	await editor.click(editor.page.getByRole("combobox", { name: "Camera" }), editor.page.getByRole("option", { name: "New Free Camera" }));
	await corner.waitFor({ state: "detached" });
	// One view is left, that of the viewport itself. A second one would mean that the corner's
	// canvas is still being drawn to after it has gone.
	expect(await viewport.editor.evaluate(({ layout }) => layout.preview.engine!.views.length)).toBe(1);
	expect((await viewport.view()).position).toEqual([0, 0, -1000]);
	// Its fields follow once it has come to rest.
	await hold("ArrowUp");
	const [, , z] = (await viewport.view()).position;
	expect(z).toBeGreaterThan(-1000);
	await expect.poll(async () => Number(await viewport.field("Position z"))).toBeCloseTo(z, 2);
});

test("a selected camera's picture costs no new shaders from frame to frame", async () => {
	await add("Box Mesh", "Free Camera");
	await editor.type("Position x", "100");
	await editor.select("New Free Camera");
	await editor.page.getByTestId("camera-preview").waitFor();
	// Counts the shader programs linked during eight frames by wrapping linkProgram inside the
	// page. The wrapper still calls the real function, so drawing goes on as usual.
	const countNewShaders = () =>
		viewport.editor.evaluate(async ({ layout: { preview } }) => {
			const { prototype } = WebGL2RenderingContext;
			const { linkProgram } = prototype;
			let count = 0;
			prototype.linkProgram = function (program) {
				count++;
				linkProgram.call(this, program);
			};
			// Each frame draws the scene for both cameras.
			for (let frame = 0; frame < 8; frame++) {
				await new Promise<void>((resolve) => void preview.scene!.onAfterRenderObservable.addOnce(() => resolve()));
			}
			// The real function is put back, otherwise each further poll would wrap the wrapper of
			// the one before.
			prototype.linkProgram = linkProgram;
			return count;
		});
	// Programs may still be built just after the camera was selected. The test passes with the
	// first round of eight frames that links none.
	await expect.poll(countNewShaders).toBe(0);
});

test("lights and cameras have icons to click on, which go with their objects", async () => {
	await add("Box Mesh", "Point Light", "Free Camera");
	await editor.type("Position x", "-200");
	await editor.type("Position z", "0");
	await editor.type("Position y", "50");
	// It came into view by itself.
	await editor.page.getByRole("button", { name: "New Free Camera" }).waitFor();
	await editor.click(await viewport.toPage([0, 0, 0]));
	await editor.page.mouse.wheel(0, 200);
	const light = editor.page.getByRole("button", { name: "New Point Light" });
	await light.waitFor();
	// The wheel lets the camera glide on for a while.
	const getDistance = async () => {
		// A new point light stands at [100, 100, 100]. The distance is measured in pixels, from
		// there to the middle of its icon.
		const { x, y } = await viewport.toPage([100, 100, 100]);
		const box = (await light.boundingBox())!;
		return Math.hypot(box.x + box.width / 2 - x, box.y + box.height / 2 - y);
	};
	// Both places are read one after the other, so they can differ while the camera glides.
	// Polling waits until they agree.
	await expect.poll(getDistance).toBeLessThan(5);
	await light.click();
	expect(await viewport.field("Name")).toBe("New Point Light");
	await light.dblclick();
	await expectToSee([100, 100, 100]);
	await editor.keys("Delete");
	await light.waitFor({ state: "detached" });
});

test("the camera is steered from where an icon lies, too", async () => {
	await add("Point Light");
	const icon = editor.page.getByRole("button", { name: "New Point Light" });
	await icon.waitFor();
	const { x, y, width } = (await icon.boundingBox())!;
	// The icon is taken to be as high as it is wide.
	const middle = { x: x + width / 2, y: y + width / 2 };
	// The light must not be selected yet, because the check further down wants to see that neither
	// wheel nor drag on its icon has selected it.
	await editor.select("Scene");
	const start = await viewport.view();
	await editor.page.mouse.move(middle.x, middle.y);
	await editor.page.mouse.wheel(0, 100);
	await expect.poll(async () => length((await viewport.view()).position)).toBeGreaterThan(length(start.position) + 10);
	await editor.drag(middle, { x: middle.x + 100, y: middle.y });
	// The drag has turned the camera by more than about 2.6 degrees, the angle whose cosine is
	// 0.999.
	await expect.poll(async () => dot((await viewport.view()).ahead, start.ahead)).toBeLessThan(0.999);
	const isSelected = (name: string) => editor.page.getByRole("treeitem", { name, exact: true }).getAttribute("aria-selected");
	// A drag that begins on an icon belongs to the camera. Only the plain click below selects the
	// light.
	expect(await isSelected("Scene")).toBe("true");
	await icon.click();
	await expect.poll(() => isSelected("New Point Light")).toBe("true");
	const { position } = await viewport.view();
	await hold("w");
	expect(length(minus((await viewport.view()).position, position))).toBeGreaterThan(10);
});

test("an icon goes with its object and leaves the gizmo's handles to the pointer", async () => {
	await add("Point Light");
	const icon = editor.page.getByRole("button", { name: "New Point Light" });
	await icon.waitFor();
	const gizmo = editor.page.getByRole("radio", { name: "Toggle position gizmo" });
	await editor.click(gizmo);
	await viewport.drawn();
	// Seen from here this axis stands behind the icon.
	const { center } = await viewport.handle("zGizmo");
	// Pulls the handle 150 units along z. The light starts at z 100 and should come to about 250,
	// so the bound of 200 leaves room for an inexact pointer.
	await viewport.drag(center, [center[0], center[1], center[2] + 150]);
	const moved = await viewport.worldPosition("New Point Light");
	expect(moved[2]).toBeGreaterThan(200);
	const distance = async () => {
		const { x, y } = await viewport.toPage(moved);
		const box = (await icon.boundingBox())!;
		return Math.hypot(box.x + box.width / 2 - x, box.y + box.height / 2 - y);
	};
	await expect.poll(distance).toBeLessThan(2);
	// Another window size changes where the light appears on the page, though nothing in the scene
	// has moved. The icon has to follow all the same.
	await editor.page.setViewportSize({ width: 1600, height: 900 });
	await expect.poll(distance).toBeLessThan(2);
	// Size and tool are set back, since the following tests use the same window.
	await editor.page.setViewportSize({ width: 1280, height: 720 });
	await editor.click(editor.page.getByRole("radio", { name: "Select mode" }));
});

test("in a new scene, the letters of the axes come with them, and the gizmo keeps the chosen axes", async () => {
	const space = editor.page.getByRole("combobox", { name: "Coordinate space" });
	await editor.click(space, editor.page.getByRole("option", { name: "World" }));
	// The reset brings the new scene. The choice of World made before it has to survive.
	await viewport.reset();
	expect(await space.textContent()).toContain("World");
	const letter = editor.page.getByTestId("preview").getByText("X", { exact: true });
	await letter.waitFor();
	const { x, y, height } = (await letter.boundingBox())!;
	// Cuts out a single pixel just left of the letter, at half its height. A letter at x 100.6 and
	// y 40 that is 12 high gives the pixel 98, 46, which has to show the colour of the x axis.
	const picture = await editor.page.screenshot({ clip: { x: Math.floor(x) - 2, y: Math.floor(y + height / 2), width: 1, height: 1 } });
	const [red, green, blue] = await sharp(picture).removeAlpha().raw().toBuffer();
	expect([red, green, blue]).toEqual([0xff, 0x44, 0x66]);
});

test("the axes in the corner turn with the view; a click on an end looks along it", async () => {
	await add("Box Mesh");
	// A click on an end puts the camera on that side looking back, hence the negative directions.
	for (const [name, direction] of [
		["X", [-1, 0, 0]],
		["Y", [0, -1, 0]],
		["Z", [0, 0, -1]],
	] as [string, Point][]) {
		const letter = editor.page.getByTestId("preview").getByText(name, { exact: true });
		// Measured inside the loop, because each click turns the axes and moves the letters.
		const box = (await letter.boundingBox())!;
		await editor.page.mouse.move(box.x + box.width / 2, box.y + box.height / 2);
		await viewport.drawn();
		await editor.click({ x: box.x + box.width / 2, y: box.y + box.height / 2 });
		await expect.poll(async () => dot((await viewport.view()).ahead, direction)).toBeGreaterThan(0.999);
		await viewport.drawn();
	}
	// After a turn to the left the way back is short, not once around.
	const turn = () => viewport.editor.evaluate(({ layout }) => layout.preview.camera!.rotation.y);
	await viewport.editor.evaluate(({ layout }) => layout.preview.camera!.rotation.set(0.3, -2.6, 0));
	await viewport.drawn();
	const z = (await editor.page.getByTestId("preview").getByText("Z", { exact: true }).boundingBox())!;
	await editor.page.mouse.move(z.x + z.width / 2, z.y + z.height / 2);
	await viewport.drawn();
	await editor.click({ x: z.x + z.width / 2, y: z.y + z.height / 2 });
	// From -2.6 it is 0.54 to -π but 5.74 to π, so ending at -π proves the short way.
	await expect.poll(turn).toBeCloseTo(-Math.PI, 3);

	// What lies behind is not selected.
	expect(await editor.page.getByRole("treeitem", { name: "New Box" }).getAttribute("aria-selected")).toBe("true");
});

test("the statistics tell what the scene holds", async () => {
	await add("Box Mesh", "Ground Mesh", "Point Light");
	await editor.click("Statistics");
	// The number stands in the element right after its label.
	const value = (label: string) => editor.page.getByRole("menu").getByText(label, { exact: true }).locator("+ *");
	await expect.poll(() => value("Total Meshes").textContent()).toBe("2");
	// A box has 12 faces, a ground of 32 × 32 quads 2048.
	await expect.poll(() => value("Active Faces").textContent()).toBe("2060");
	// Three indices for each of the 2060 faces.
	expect(await value("Active Indices").textContent()).toBe("6180");
	expect(await value("Active Meshes").textContent()).toBe("2");
	// Both have a surface of the same kind, so that they are drawn together.
	expect(Number(await value("Draw Calls").textContent())).toBe(1);
	expect(Number(await value("Average FPS").textContent())).toBeGreaterThan(0);
	await editor.keys("Escape");
});

const option = (name: string) => editor.page.getByRole("menuitemcheckbox", { name, exact: true });

/** Chooses options of the viewport's menu, which stays open meanwhile. */
async function choose(...names: string[]) {
	// One visit to the menu serves all the names. Escape closes it, and the frame drawn afterwards
	// lets callers read the changed picture.
	await editor.click("Options");
	for (const name of names) {
		await option(name).click();
	}
	await editor.keys("Escape");
	await viewport.drawn();
}

test("the options change the picture", async () => {
	await add("Ground Mesh", "Point Light");
	// A place on the ground straight below the light, which stands at [100, 100, 100], so
	// switching the light off makes a clear difference.
	const spot: Point = [100, 0, 100];
	const lit = await viewport.color(spot);
	expect(lit[0]).toBeGreaterThan(100);
	await choose("Lights enabled");
	await expect.poll(async () => (await viewport.color(spot))[0]).toBeLessThan(20);
	await editor.page.getByTitle("Switched off: Lights").waitFor();
	await choose("Lights enabled");
	// Exactly the former colour has to return, which shows that the option leaves nothing behind.
	await expect.poll(() => viewport.color(spot)).toEqual(lit);

	await editor.click(editor.page.getByRole("button", { name: "Toggle wireframe" }));
	// Between the lines the sky shows through.
	await expect.poll(() => viewport.color([105, 0, 111])).not.toEqual(lit);
	await editor.click(editor.page.getByRole("button", { name: "Toggle wireframe" }));

	const letter = editor.page.getByTestId("preview").getByText("X", { exact: true });
	await choose("Axis Helper");
	await letter.waitFor({ state: "hidden" });
	await choose("Axis Helper");
	await letter.waitFor();

	const icon = editor.page.getByRole("button", { name: "New Point Light" });
	await icon.waitFor();
	await choose("Icons Helper");
	await icon.waitFor({ state: "detached" });
});

test("a fixed size letterboxes the picture, and clicks still hit what they aim at", async () => {
	await add("Box Mesh");
	// The size of the canvas in pixels to draw, which can differ from the space it takes on the
	// page.
	const size = () => viewport.editor.evaluate(({ layout: { preview } }) => [preview.canvas!.width, preview.canvas!.height]);
	const fitted = await size();
	await choose("720p");
	expect(await size()).toEqual([1280, 720]);
	// Selects something else first, so that the name read afterwards can only come from the click
	// on the box.
	await editor.click("Scene");
	await editor.click(await viewport.toPage([0, 0, 0]));
	expect(await viewport.field("Name")).toBe("New Box");
	await choose("Fit", "50%");
	// Half of the fitted size, rounded: a width of 801 becomes 401.
	await expect.poll(size).toEqual(fitted.map((pixels) => Math.round(pixels / 2)));
	await choose("100%");
	await expect.poll(size).toEqual(fitted);
});
