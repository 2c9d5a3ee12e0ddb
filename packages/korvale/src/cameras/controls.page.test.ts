/*
 * Tries the camera controls in a real browser page, with mouse, keyboard, wheel and touch. One
 * page serves all the tests; each opens a free or an orbiting camera in it, sends input, has some
 * frames drawn and then reads the camera's state back. Input only moves the camera when frames are
 * drawn: drag and hold draw them themselves, whereas after swipeUp or a turn of the wheel the test
 * must do so before it reads.
 */
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

/**
 * Only the type of the page's module is imported here. Its functions run in the browser and are
 * reached by name through call, so each one has to be awaited.
 */
let controls: TestPage<typeof import("./controls.page.ts")>;

beforeAll(async () => {
	controls = await openTestPage<typeof import("./controls.page.ts")>("packages/korvale/src/cameras/controls.page.ts");
});

// These are two different things: the first calls the page module's own close after each test, the
// second closes the test page at the end.
afterEach(() => controls.call("close"));
afterAll(() => controls.close());

async function drag(dx: number, dy: number, button: "left" | "right" = "left") {
	const { mouse } = controls.page;
	await mouse.move(200, 150);
	await mouse.down({ button });
	// Several steps give the camera a series of small moves, as a real hand would, instead of one
	// jump.
	await mouse.move(200 + dx, 150 + dy, { steps: 4 });
	await mouse.up({ button });
	await controls.call("draw", 3);
}

/** With a finger, by 200 pixels. */
async function swipeUp() {
	// Touches are sent through the DevTools protocol, because Playwright's mouse can't produce a
	// finger's drag. This ties the test to Chromium.
	const protocol = await controls.page.context().newCDPSession(controls.page);
	await protocol.send("Emulation.setTouchEmulationEnabled", { enabled: true });
	const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...touchPoints: { x: number; y: number }[]) =>
		protocol.send("Input.dispatchTouchEvent", { type, touchPoints });
	await touch("touchStart", { x: 200, y: 250 });
	for (let moved = 10; moved <= 200; moved += 10) {
		await touch("touchMove", { x: 200, y: 250 - moved });
	}
	// The protocol wants an empty list of points here, as no finger is left on the screen.
	await touch("touchEnd");
	await protocol.detach();
}

async function hold(key: string) {
	await controls.page.keyboard.down(key);
	// Frames must be drawn while the key is down, since the flight takes place in them; those
	// after the release let the camera come to rest.
	await controls.call("draw", 4);
	await controls.page.keyboard.up(key);
	await controls.call("draw", 3);
}

describe("a free camera", () => {
	test("rotates with the mouse and flies with its keys", async () => {
		await controls.call("open", "free");
		await drag(100, 50);
		const { rotation } = await controls.call("read");
		// A pixel turns the camera by 0.004 radians: 50 down gives 0.2 about x, and 100 to the
		// right gives 0.4 about y.
		expect(rotation[0]).toBeCloseTo(0.2);
		expect(rotation[1]).toBeCloseTo(0.4);

		await hold("ArrowUp");
		const { position } = await controls.call("read");
		// The drag has turned the camera to the right and down, so flying forward raises x and
		// lowers y.
		expect(position[0]).toBeGreaterThan(0);
		expect(position[1]).toBeLessThan(0);
		// More frames without a key must change nothing, which proves that the camera has stopped.
		await controls.call("draw", 3);
		expect((await controls.call("read")).position).toEqual(position);
	});

	test("takes new keys at once, and none while the user types elsewhere", async () => {
		await controls.call("open", "free");
		await controls.call("changeKeys", "W");
		await controls.page.focus("input");
		await hold("w");
		expect((await controls.call("read")).position[2]).toBe(0);
		// The click takes the focus from the text field to the canvas, and the same key now works.
		await controls.page.mouse.click(200, 150);
		await hold("w");
		const { position } = await controls.call("read");
		expect(position[2]).toBeGreaterThan(0);
		// Browsers number this key otherwise than its character.
		await controls.call("changeKeys", ",");
		await hold(",");
		expect((await controls.call("read")).position[2]).toBeGreaterThan(position[2]!);
	});

	test("lets one input rest alone, or all of them", async () => {
		await controls.call("open", "free");
		await controls.call("detachInput", "mouse");
		await drag(100, 0);
		expect((await controls.call("read")).rotation[1]).toBe(0);
		// The keyboard must go on working while the mouse input rests.
		await hold("ArrowUp");
		const { position } = await controls.call("read");
		expect(position[2]).toBeGreaterThan(0);
		await controls.call("detach");
		await hold("ArrowUp");
		expect((await controls.call("read")).position).toEqual(position);
	});

	test("follows made-up events", async () => {
		await controls.call("open", "free");
		await controls.call("sendMadeUpEvents");
		const { rotation, position } = await controls.call("read");
		expect(rotation[1]).toBeCloseTo(0.4);
		expect(Math.hypot(...position)).toBeGreaterThan(0);
	});
});

test("an orbiting camera orbits, pans and zooms", async () => {
	await controls.call("open", "orbit");
	await drag(100, 0);
	const orbited = await controls.call("read");
	expect(orbited.position[0]).toBeLessThan(0);
	// Orbiting keeps the distance of 100 from the target; the wheel below makes it a tenth longer.
	expect(Math.hypot(...orbited.position)).toBeCloseTo(100);
	await controls.page.mouse.wheel(0, 100);
	await controls.call("draw", 3);
	expect(Math.hypot(...(await controls.call("read")).position)).toBeCloseTo(110);
	await drag(0, 100, "right");
	// Panning moves the target away from the origin, so the distance from there no longer tells
	// the radius, and only the height is checked.
	expect((await controls.call("read")).position[1]).toBeGreaterThan(10);
});

test("taps are told from drags, and can be kept from the page", async () => {
	await controls.call("open", "free");
	await drag(100, 0);
	// The drag's release reaches the page but is no tap. After stopTaps below it is the reverse:
	// the tap is counted, and the page hears nothing of the release.
	expect(await controls.call("read")).toMatchObject({ taps: 0, pageReleases: 1, pointer: [300, 150] });
	await controls.page.mouse.click(40, 30);
	expect(await controls.call("read")).toMatchObject({ taps: 1, pageReleases: 2, pointer: [40, 30] });
	await controls.call("stopTaps");
	await controls.page.mouse.click(40, 30);
	expect(await controls.call("read")).toMatchObject({ taps: 2, pageReleases: 2 });
});

test("a shot with the left button is a tap, also while the right one aims", async () => {
	await controls.call("open", "free");
	const { mouse } = controls.page;
	await mouse.move(200, 150);
	await mouse.down({ button: "right" });
	// While one button is held, browsers report a second one by pointermove, without a pointerdown
	// or pointerup of its own. The tap must be recognised from that.
	await mouse.down();
	await mouse.up();
	expect(await controls.call("read")).toMatchObject({ taps: 1 });
	await mouse.up({ button: "right" });
	expect(await controls.call("read")).toMatchObject({ taps: 2 });
});

test("two fingers that spread on a trackpad bring an orbiting camera as much nearer", async () => {
	await controls.call("open", "orbit");
	// This function runs in the page, so it can't use variables from outside. Browsers report a
	// trackpad pinch as wheel events with ctrlKey set.
	const pinch = (canvas: Element) => {
		for (let moved = 0; moved < 7; moved++) {
			canvas.dispatchEvent(new WheelEvent("wheel", { deltaY: -10, ctrlKey: true, cancelable: true }));
		}
	};
	await controls.page.locator("canvas").first().evaluate(pinch);
	await controls.call("draw", 3);
	// Seven events of -10 add up to -70, and the distance shrinks by exp(-70 / 100), to about
	// 49.7.
	expect(Math.hypot(...(await controls.call("read")).position)).toBeCloseTo(100 * Math.exp(-0.7));
});

test("the pointer is told in the view's pixels, also while it stands letterboxed", async () => {
	await controls.call("open", "free");
	await controls.call("letterbox", 800, 300);
	// A view of 800 by 300 is shown at half size, 150 pixels high, below a bar of 75. The point at
	// (100, 50) within it is therefore (200, 100) in the view.
	await controls.page.mouse.move(100, 75 + 50);
	expect((await controls.call("read")).pointer).toEqual([200, 100]);
});

test("a finger turns the camera to the end of its way, on a page that could scroll", async () => {
	await controls.call("open", "free");
	const { page } = controls;
	await page.addStyleTag({ content: "body { height: 5000px }" });
	await swipeUp();
	await controls.call("draw", 3);
	// All 200 pixels must count: 200 · 0.004 = 0.8. If the browser took the gesture over for
	// scrolling, the turn would end early and scrollY would change.
	expect((await controls.call("read")).rotation[0]).toBeCloseTo(-0.8);
	expect(await page.evaluate(() => window.scrollY)).toBe(0);
});

test("on a page that scrolls, keys, wheel and fingers are the page's until the canvas is pressed", async () => {
	const { page } = controls;
	// The page is made tall before the camera is opened; in the test above, it grows only
	// afterwards.
	const style = await page.addStyleTag({ content: "body { height: 5000px }" });
	await controls.call("open", "orbit");
	const readScrolled = () => page.evaluate(() => window.scrollY);
	const turnWheel = async () => {
		await page.mouse.wheel(0, 100);
		await controls.call("draw", 3);
		return Math.hypot(...(await controls.call("read")).position);
	};
	await page.mouse.move(200, 150);
	expect(await page.evaluate(() => document.activeElement?.tagName)).toBe("BODY");
	expect(await turnWheel()).toBeCloseTo(100);
	// The browser may scroll a little later than the wheel event, hence the polling.
	await expect.poll(readScrolled).toBe(100);
	await page.evaluate(() => scrollTo(0, 0));
	await page.mouse.click(200, 150);
	expect(await turnWheel()).toBeCloseTo(110);
	// The click has given the wheel to the camera, but a finger still scrolls the page.
	await swipeUp();
	await expect.poll(readScrolled).toBeGreaterThan(100);
	await style.evaluate((element) => (element as Element).remove());
});
