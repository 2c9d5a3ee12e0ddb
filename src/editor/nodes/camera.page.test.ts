/*
 * Tests the editor camera with keyboard and mouse input in a page opened from camera.page.ts. All
 * tests share this page and its camera. The restart before each one resets position, rotation and
 * motion, but neither the keys and pan speed nor a wall that was added. The order therefore
 * matters: the drag test counts on the initial pan speed of 10, which the preferences test
 * changes.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../tests/support/test-page.ts";

let camera: TestPage<typeof import("./camera.page.ts")>;

beforeAll(async () => {
	camera = await openTestPage("src/editor/nodes/camera.page.ts");
});
afterAll(() => camera.close());
beforeEach(() => camera.call("restart"));

test("flies with the keys, a tenth as fast with Shift, and not at all with Ctrl", async () => {
	const { keyboard } = camera.page;
	const { speed } = await camera.call("state");
	await keyboard.down("w");
	await camera.call("render", 5);
	await keyboard.up("w");
	expect((await camera.call("state")).position[2]).toBeGreaterThan(0);

	await keyboard.down("Shift");
	// The second press stands for a key that repeats while held. It must neither slow the camera
	// to a hundredth nor replace the saved speed with the slow one.
	await keyboard.down("Shift");
	expect(await camera.call("state")).toMatchObject({ speed: speed * 0.1, savedSpeed: speed });
	await keyboard.up("Shift");
	expect((await camera.call("state")).speed).toBe(speed);

	await camera.call("restart");
	// Frames without a key use up any motion that is left, and the second restart undoes what they
	// moved.
	await camera.call("render", 20);
	await camera.call("restart");
	// Control goes down first, which detaches the inputs before W arrives.
	await keyboard.down("Control");
	await keyboard.down("w");
	await camera.call("render", 5);
	expect((await camera.call("state")).position).toEqual([0, 0, 0]);
	await keyboard.up("w");

	// A key released in another window is never heard of.
	await keyboard.down("Shift");
	// Control is still held, but that doesn't keep Shift from slowing the camera. The blur
	// restores the speed, so the release of Shift afterwards finds nothing to restore.
	await camera.call("blurWindow");
	expect((await camera.call("state")).speed).toBe(speed);
	await keyboard.up("Shift");
	await keyboard.up("Control");
});

test("the scene follows the pointer while the middle button is held", async () => {
	const { mouse } = camera.page;
	await mouse.move(200, 200);
	await mouse.down({ button: "middle" });
	await mouse.move(201, 200);
	const { position, cursor } = await camera.call("state");
	// One pixel, 10 units away: 2 × tan(fov / 2) × 10 ÷ 1000 × 10.
	expect(position[0]).toBeCloseTo(-0.2 * Math.tan(0.4), 4);
	expect([position[1], position[2], cursor]).toEqual([0, 0, "grabbing"]);
	// A jump of the pointer counts as 40 pixels.
	await mouse.move(401, 200);
	// The pointer moved 200 pixels, of which 40 count. With the one pixel before, that makes 41
	// steps of about 0.0846 units, or -3.467.
	expect((await camera.call("state")).position[0]).toBeCloseTo(-0.2 * Math.tan(0.4) * 41, 3);
	await mouse.up({ button: "middle" });
	expect((await camera.call("state")).cursor).toBe("default");
	// With the button released, the mouse input is attached again, but a mere movement must not
	// turn the camera.
	await mouse.move(300, 300);
	expect((await camera.call("state")).rotation).toEqual([0, 0, 0]);

	// Far things move as fast on the screen as near ones, up to a limit.
	await camera.call("restart");
	// At 100 units instead of the assumed 10, a pixel moves the camera ten times as far, about
	// 0.85 units. The pointer is off the centre, so the picked point is slightly farther away,
	// hence the low precision below.
	await camera.call("showWall", 100);
	await mouse.down({ button: "middle" });
	await mouse.move(301, 300);
	await mouse.up({ button: "middle" });
	expect((await camera.call("state")).position[0]).toBeCloseTo(-2 * Math.tan(0.4), 1);
});

test("takes the user's keys when all are there, and the pan speed in any case", async () => {
	const keys = { keysUp: [90], keysDown: [83], keysLeft: [81], keysRight: [68], keysUpward: [69], keysDownward: [65] };
	await camera.call("configure", { ...keys, panSensitivityMultiplier: 3 });
	expect(await camera.call("state")).toMatchObject({ keys: [90], pan: 3 });
	const others = { ...keys, keysUp: [70], panSensitivityMultiplier: 3 };
	// Another window has stored 70 for forward while this camera still uses 90. Since only the pan
	// speed changed here, 70 stays and just the 7 is written over it.
	expect(await camera.call("changeBeside", others)).toEqual({ ...others, panSensitivityMultiplier: 7 });
	// One list of six isn't enough, so forward falls back to W, code 87, while the pan speed is
	// applied regardless.
	await camera.call("configure", { keysUp: [90], panSensitivityMultiplier: 5 });
	expect(await camera.call("state")).toMatchObject({ keys: [87], pan: 5 });
	// Valid JSON, but a string and not an object: it counts as no preferences, and the pan speed
	// stays at 5.
	await camera.call("configure", "rubbish");
	expect(await camera.call("state")).toMatchObject({ keys: [87], pan: 5 });
	// The prompt for animation tracks lists enumerable fields, so the camera's internal ones must
	// not show up among them.
	expect((await camera.call("state")).fields.filter((name) => /pan|control/i.test(name))).toEqual([]);
});

test("the wheel moves it with Shift, too, though browsers then scroll sideways", async () => {
	// Only the event carries the Shift flag. No key is pressed, so the camera isn't slowed.
	for (const scrolled of [{ deltaY: -100 }, { deltaX: -100, shiftKey: true }]) {
		await camera.call("restart");
		await camera.page.locator("canvas").evaluate((canvas, scrolled) => {
			canvas.dispatchEvent(new WheelEvent("wheel", { cancelable: true, ...scrolled }));
		}, scrolled);
		await camera.call("render", 1);
		expect((await camera.call("state")).position[2]).toBeGreaterThan(0);
	}
});
