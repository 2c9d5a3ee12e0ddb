/*
 * Plays small games in a real browser and checks what they do to the page around them: scenes and
 * render loops, listeners and memory, keyboard focus, notices and the size of the picture. The
 * tests share one page, opened before the first of them, and reach into it through `call`, which
 * runs a function that the page's module exports. `stop` clears that page after each test. Scenes
 * load and draw in their own time, so results are polled for instead of being read once.
 */
import type { CDPSession } from "playwright-core";
import sharp from "sharp";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

const wide = "width: 100%; height: 100vh; display: block";
const module = "packages/korvale-editor-tools/src/loading/levels.page.ts";
let game: TestPage<typeof import("./levels.page.ts")>;

beforeAll(async () => {
	game = await openTestPage<typeof import("./levels.page.ts")>(module);
});

afterEach(() => game.call("stop"));
afterAll(() => game.close());

/**
 * Each read empties the list, so a name found by one poll is gone for the next. That does no harm:
 * a running script tells its name again as soon as the list doesn't end with it.
 */
const hears = (name: string) => expect.poll(async () => (await game.call("read")).heard).toContain(name);

/**
 * Garbage is collected first, so that the numbers count what is still held and not what merely
 * waits to be freed.
 */
async function measure(session: CDPSession) {
	await session.send("HeapProfiler.collectGarbage");
	const { metrics } = await session.send("Performance.getMetrics");
	const find = (wanted: string) => metrics.find(({ name }) => name === wanted)!.value;
	return { listeners: find("JSEventListeners"), memory: find("JSHeapUsedSize") };
}

test("one level after the other takes the place of the last, and nothing of it is left after ten rounds", async () => {
	const session = await game.page.context().newCDPSession(game.page);
	await session.send("Performance.enable");
	await game.call("start", wide);
	await hears("title");
	const playRound = async () => {
		for (const level of ["first", "second", "title"]) {
			await game.call("askForNext");
			await hears(level);
			// The key was pressed twice, so two openings of the same level compete. One scene and
			// one loop must remain.
			await expect.poll(() => game.call("read")).toMatchObject({ scenes: 1, loops: 1 });
		}
	};
	const measured: Awaited<ReturnType<typeof measure>>[] = [];
	for (let round = 0; round < 12; round++) {
		await playRound();
		measured.push(await measure(session));
	}
	// Growth is counted from the end of the first round. The check below compares index 11 with
	// index 5, so six rounds together may add less than 500,000 bytes; the joined list is the
	// message if they add more.
	const growth = measured.map(({ memory }) => memory - measured[0]!.memory);
	expect(measured.at(-1)!.listeners).toBe(measured[0]!.listeners);
	// The first rounds fill caches of the browser.
	expect(growth.at(-1)! - growth[5]!, growth.join()).toBeLessThan(500_000);
}, 240_000);

// The engine is disposed while its first scene is still loading. Awaiting that loading must not
// throw, and the body may hold no more than the canvas and the element put in beside it.
test("a game that ends before it has begun leaves nothing on its page", async () => {
	expect(await game.call("leaveAtOnce")).toBe(false);
});

test("a level that is missing leaves the game as it is, and says so over the canvas", async () => {
	// The small canvas stands away from the left edge, so a notice placed relative to the page
	// instead of the canvas would fail the checks of its box.
	await game.call("start", "width: 200px; height: 100px; margin-left: 300px", "<p>Our products</p>");
	await hears("title");
	await game.page.locator("canvas").press("m");
	const notice = game.page.getByRole("alert");
	await notice.filter({ hasText: /The scene "missing" can't be started.*there is no such file/s }).waitFor();
	const [box, canvas] = [(await notice.boundingBox())!, (await game.page.locator("canvas").boundingBox())!];
	expect(box.x).toBeGreaterThan(canvas.x);
	expect(box.x + box.width).toBeLessThan(canvas.x + canvas.width);
	expect(box.y).toBeGreaterThanOrEqual(canvas.y - 1);
	expect(await game.call("read")).toMatchObject({ scenes: 1, loops: 1 });
});

// The notice comes with the tenth failed frame in a row and goes with the first frame that ends
// without a failure.
test("a game that fails in frame after frame tells why, until it goes on", async () => {
	await game.call("start", wide);
	await hears("title");
	await game.call("fail", true);
	await game.page.getByRole("alert").filter({ hasText: "no saved game" }).waitFor();
	await game.call("fail", false);
	await game.page.getByRole("alert").waitFor({ state: "detached" });
});

test("the keyboard is the game's, also after its menu was clicked, but not on a page that scrolls", async () => {
	const { page } = game;
	const menu = '<button style="position: absolute">Start</button><input id="name" style="position: absolute; top: 50px">';
	await game.call("start", wide, menu);
	expect((await game.call("read")).hasKeyboard).toBe(true);
	await page.getByRole("button").click();
	await expect.poll(async () => (await game.call("read")).hasKeyboard).toBe(true);
	await page.locator("#name").fill("Ada");
	expect((await game.call("read")).hasKeyboard).toBe(false);
	// The field removes itself while it handles the key, so the focus is on nothing of the menu
	// afterwards. The game has to take the keyboard back without a click.
	await page.evaluate(() => {
		const field = document.querySelector<HTMLElement>("#name")!;
		field.addEventListener("keydown", () => field.remove());
	});
	await page.keyboard.press("Enter");
	await expect.poll(async () => (await game.call("read")).hasKeyboard).toBe(true);
	const isLeftToBrowser = await page.locator("canvas").evaluate((canvas) => {
		const events = [
			new Event("contextmenu", { cancelable: true }),
			new KeyboardEvent("keydown", { key: " ", bubbles: true, cancelable: true }),
		];
		// dispatchEvent returns false when a listener has prevented the default, so two times
		// false means that the browser opens no menu and doesn't scroll.
		return events.map((event) => canvas.dispatchEvent(event));
	});
	expect(isLeftToBrowser).toEqual([false, false]);
});

test("a canvas that gets another size shows its picture until there is a new one", async () => {
	await game.call("start", wide);
	expect(await game.call("narrow")).toBe(true);
	const isSharp = () => game.page.locator("canvas").evaluate((canvas: HTMLCanvasElement) => canvas.width === canvas.clientWidth);
	await expect.poll(isSharp).toBe(true);
});

// The scale belongs to a page from its opening, so each zoom gets a page of its own, closed when
// the test ends.
test.each([0.8, 1, 2])("three scenes in an article are right, whatever becomes of them, at a zoom of %d", async (zoom) => {
	const article = await openTestPage<typeof import("./levels.page.ts")>(module, { deviceScaleFactor: zoom });
	onTestFinished(() => article.close());
	const { page } = article;
	await article.call("openArticle", ["top", "middle", "end"]);
	for (const [place, level] of [
		["top", "title"],
		["middle", "first"],
		["end", "second"],
	] as const) {
		await article.call("mount", place, level);
	}

	// The middle canvas is hidden and later returns with another size, while the last scene is
	// removed and mounted anew in between.
	await page.locator("#middle canvas").evaluate((canvas) => (canvas.style.display = "none"));
	await article.call("unmount", "end");
	await page.locator("#middle canvas").evaluate((canvas) => (canvas.style.cssText = "width: 300px; height: 100px"));
	await article.call("mount", "end", "second");

	const measureAll = () =>
		page.locator("canvas").evaluateAll((all) => (all as HTMLCanvasElement[]).map(({ clientWidth, width }) => [clientWidth, width]));
	// A pixel near the corner shows the clear colour, which tells the three levels apart.
	const look = async (place: string) => {
		const image = sharp(await page.locator(`#${place} canvas`).screenshot());
		return [...(await image.extract({ left: 4, top: 4, width: 1, height: 1 }).removeAlpha().raw().toBuffer())];
	};
	// In an article the space key must still scroll the page, although there are games on it.
	await page.keyboard.press("Space");
	await expect.poll(() => page.evaluate(() => scrollY)).toBeGreaterThan(0);
	for (const [place, colour] of Object.entries({ top: [0, 0, 255], middle: [255, 0, 0], end: [0, 255, 0] })) {
		await expect.poll(() => look(place)).toEqual(colour);
	}
	// At a zoom of 0.8, the widths of 200, 300 and 200 need 160, 240 and 160 pixels.
	expect(await measureAll()).toEqual([200, 300, 200].map((width) => [width, width * zoom]));
});

test("scenes that come and go beside another one leave nothing on the page", async () => {
	const session = await game.page.context().newCDPSession(game.page);
	await session.send("Performance.enable");
	await game.call("openArticle", ["top", "end"]);
	await game.call("mount", "top", "title");
	// The canvases are held weakly, so the test itself doesn't keep alive what it expects to be
	// freed.
	const removed = await game.page.evaluateHandle(() => [] as WeakRef<Element>[]);
	const measured: Awaited<ReturnType<typeof measure>>[] = [];
	for (let round = 0; round < 20; round++) {
		await game.call("mount", "end", "second");
		await removed.evaluate((removed) => removed.push(new WeakRef(document.querySelector("#end canvas")!)));
		await game.call("unmount", "end");
		measured.push(await measure(session));
	}
	const countRemoved = async () => {
		await session.send("HeapProfiler.collectGarbage");
		return removed.evaluate((removed) => removed.filter((canvas) => canvas.deref()).length);
	};
	await expect.poll(countRemoved).toBe(0);
	expect(measured.at(-1)!.listeners).toBe(measured[0]!.listeners);
	// The first rounds fill caches of the browser.
	expect(measured.at(-1)!.memory - measured[11]!.memory).toBeLessThan(500_000);
}, 120_000);

test("out of sight, a scene goes on without being drawn", async () => {
	const { page } = game;
	await game.call("start", "width: 100px; height: 100px", "", '<div style="height: 5000px"></div>');
	await page.evaluate(() => scrollTo(0, 3000));
	// The camera moves in each of the five frames, so a visible scene has something new to draw.
	// Frames of the engine go on ending out of sight, or `turn` would never return, but the
	// renderer's count stands still.
	const isResting = async () => {
		const { frames } = await game.call("read");
		await game.call("turn", 5);
		return (await game.call("read")).frames === frames;
	};
	await expect.poll(isResting).toBe(true);
	await page.evaluate(() => scrollTo(0, 0));
	await expect.poll(isResting).toBe(false);
});
