/*
 * Turns a new project into one whose page holds several scenes, then reads that page in a real
 * browser. makeArticle works on the project's files alone, while checkArticle gets only a URL, so
 * the changed project has to be served between the two. Each zoom has a browser context of its
 * own, and the steps in it build on each other: load, replace scenes and look for leaks, then
 * compare sizes, colours and keys. The sizes expected at the end are those that the replacing
 * leaves behind.
 */
import { copyFileSync, existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser, Locator } from "playwright-core";
import sharp from "sharp";
import { expect } from "vitest";

/**
 * The inner `canvas` hides the outer one: showArticle calls this function once for each of its
 * canvases, all with the same name and site.
 */
const startGame = `import { showArticle } from "./article";
import { startGame as start } from "./start-scene";

export const startGame = (canvas: HTMLCanvasElement, name: string, site?: string) =>
	showArticle(canvas, (canvas) => start(canvas, name, site));
`;

/** Where a new project shows its game, it then shows a text with several scenes. */
export function makeArticle(folder: string): void {
	const source = join(folder, "src");
	// The rename has to come first. Writing first would overwrite the template's code, and the
	// wrapper would then import itself.
	renameSync(join(source, "start-game.ts"), join(source, "start-scene.ts"));
	writeFileSync(join(source, "start-game.ts"), startGame);
	// The source path is relative, so the tests have to run from the repository's root.
	copyFileSync("tests/support/article-page.ts", join(source, "article.ts"));
	// What stretches each canvas over the window.
	for (const path of ["index.html", "src/app.vue", "src/app/globals.css"].map((name) => join(folder, name)).filter(existsSync)) {
		// With the `s` flag a dot also matches line breaks, so the first alternative takes all
		// from the first `<style` to the last `</style>`. Without `m`, `^` is the start of the
		// file: a stylesheet that begins with `canvas` is emptied.
		writeFileSync(path, readFileSync(path, "utf8").replace(/<style.*<\/style>|^canvas.*/s, ""));
	}
}

/** The sky of the scene with which every project begins, as long as it fills its canvas. */
async function readCorner(canvas: Locator): Promise<number[]> {
	const image = sharp(await canvas.screenshot());
	// The screenshot is in device pixels, so its width is read from the image: a canvas 240 wide
	// gives 480 at zoom 2, and the pixel at 476.
	const { width } = await image.metadata();
	return [
		...(await image
			.extract({ left: width - 4, top: 4, width: 1, height: 1 })
			.removeAlpha()
			.raw()
			.toBuffer()),
	];
}

async function readArticle(browser: Browser, url: string, keepsNames: boolean, zoom: number): Promise<void> {
	const context = await browser.newContext({ viewport: { width: 640, height: 480 }, deviceScaleFactor: zoom });
	const page = await context.newPage();
	const errors: string[] = [];
	page.on("console", (message) => message.type() === "error" && errors.push(message.text()));
	// Both listeners are there before the page loads, so errors of its start count, too.
	page.on("pageerror", (error) => errors.push(String(error)));
	const session = await context.newCDPSession(page);
	await session.send("Performance.enable");

	const canvases = page.locator("canvas");
	const last = canvases.last();
	// Four are the page's own canvas, two in the text and the one that the button replaces.
	const waitForScenes = () =>
		expect.poll(async () => [await canvases.count(), await page.locator("progress").count()], { timeout: 60_000 }).toEqual([4, 0]);
	/** Until the page has been drawn like this. */
	const style = (values: Record<string, string>) =>
		last.evaluate(async (canvas, values) => {
			Object.assign(canvas.style, values);
			// A frame's callbacks run before it is painted. Only in the second one has the new
			// style been drawn once.
			await new Promise(requestAnimationFrame);
			await new Promise(requestAnimationFrame);
		}, values);

	await page.goto(url);
	await waitForScenes();
	if (keepsNames) {
		await page.getByRole("article", { name: "Product" }).waitFor();
	}
	// The list lives in the page, and its weak references don't themselves keep a removed canvas
	// alive.
	const removed = await page.evaluateHandle(() => [] as WeakRef<Element>[]);
	const measure = async () => {
		// Without this, canvases that merely wait for collection would count as leaked.
		await session.send("HeapProfiler.collectGarbage");
		const { metrics } = await session.send("Performance.getMetrics");
		const listeners = metrics.find(({ name }) => name === "JSEventListeners")!.value;
		return { listeners, removed: await removed.evaluate((removed) => removed.filter((canvas) => canvas.deref()).length) };
	};
	const replaceLast = async () => {
		// Noted before the click, which takes this canvas out of the document.
		await removed.evaluate((removed) => removed.push(new WeakRef([...document.querySelectorAll("canvas")].at(-1)!)));
		await page.getByRole("button", { name: "Next product" }).click();
		await waitForScenes();
		await style({ display: "none" });
		await style({ display: "", width: "400px", height: "100px" });
	};
	await replaceLast();
	// The first replacement may set up what is needed just once, so listeners are counted after
	// it. Two more must not add any, and none of the three removed canvases may remain.
	const { listeners } = await measure();
	await replaceLast();
	await replaceLast();
	await expect.poll(measure).toEqual({ listeners, removed: 0 });

	const sizes = await canvases.evaluateAll((all) =>
		(all as HTMLCanvasElement[]).map(({ clientWidth, clientHeight, width, height }) => [clientWidth, clientHeight, width, height]),
	);
	// In document order: a canvas's default size, then one sized by attributes, one by style, and
	// the last as replaceLast leaves it. The drawing buffer follows the zoom: 240 by 120 becomes
	// 192 by 96 at 0.8.
	const wanted = ["300 150", "240 120", "200 100", "400 100"].map((size) => size.split(" ").map(Number));
	expect(sizes).toEqual(wanted.map((size) => [...size, ...size.map((points) => points * zoom)]));
	for (const canvas of await canvases.all()) {
		await expect.poll(() => readCorner(canvas)).toEqual([168, 181, 194]);
	}

	// Added to the window last, this runs after the game's handlers and sees whether one of them
	// took the key. Until a scene is clicked, the arrow keys belong to the page.
	await page.evaluate(() => addEventListener("keydown", ({ defaultPrevented }) => (document.title = defaultPrevented ? "game" : "page")));
	const pressKey = async () => {
		await page.keyboard.press("ArrowDown");
		return page.title();
	};
	expect(await pressKey()).toBe("page");
	await last.click();
	expect(await pressKey()).toBe("game");
	expect(errors).toEqual([]);
	await context.close();
}

/**
 * Sees that everything is right on such a page at several zooms, after one of its scenes was hidden, resized, and replaced.
 * `keepsNames`: the build leaves classes their names.
 */
export async function checkArticle(browser: Browser, url: string, keepsNames = true): Promise<void> {
	await Promise.all([0.8, 1, 2].map((zoom) => readArticle(browser, url, keepsNames, zoom)));
}
