/*
 * Checks in a real page that picking and dragging agree with the pixels on the screen, for several
 * pixel ratios and canvas sizes. `open` loads the page, a call such as `showShapes` fills the
 * scene, and `look` takes a screenshot and names the colours in it. Meshes are named after their
 * colours, so a picked name can be compared with a seen one directly. A screenshot doesn't follow
 * later changes, so `look` has to run again after a drag.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

type Viewport = TestPage<typeof import("./viewport.page.ts")>;

/**
 * The page fits the canvas into 600 by 300: a size of 640 by 160 shows as 600 by 150, and 320 by
 * 320 as 300 by 300.
 */
const viewports = [
	{ ratio: 1, fixedSize: null },
	{ ratio: 2, fixedSize: null },
	// Bars above and below, and at both sides.
	{ ratio: 1, fixedSize: [640, 160] as [number, number] },
	{ ratio: 2, fixedSize: [320, 320] as [number, number] },
];

async function open({ ratio, fixedSize }: (typeof viewports)[number]): Promise<Viewport> {
	const viewport = await openTestPage<typeof import("./viewport.page.ts")>("packages/korvale/src/gizmos/viewport.page.ts", {
		width: 640,
		height: 320,
		deviceScaleFactor: ratio,
	});
	await viewport.call("open", fixedSize);
	return viewport;
}

/** The page as it is on the screen; gives a colour's name at a point, or null where other colours lie within `margin` pixels. */
async function look({ page }: Viewport, ratio: number) {
	const { data, info } = await sharp(await page.screenshot())
		.removeAlpha()
		.raw()
		.toBuffer({ resolveWithObject: true });
	const nameAt = (x: number, y: number): string | null => {
		// Without alpha, the raw data holds three bytes for each pixel, row after row.
		const at = (y * info.width + x) * 3;
		// Blended pixels get no name: 255, 30, 0 reads as "100", red, but 255, 128, 0 as "1?0",
		// which the table lacks.
		const channels = [0, 1, 2].map((channel) => (data[at + channel]! > 200 ? "1" : data[at + channel]! < 60 ? "0" : "?")).join("");
		return { "100": "red", "010": "green", "001": "blue", "111": "white", "000": "black" }[channels] ?? null;
	};
	return (x: number, y: number, margin = 3): string | null => {
		// Points come in page pixels and the screenshot has `ratio` times as many. The margin is
		// in screenshot pixels and isn't scaled.
		const [centerX, centerY] = [Math.round(x * ratio), Math.round(y * ratio)];
		const names = [-margin, 0, margin].flatMap((dx) => [-margin, 0, margin].map((dy) => nameAt(centerX + dx, centerY + dy)));
		return names.every((name) => name === names[0]) ? names[0]! : null;
	};
}

/** Compares what the scene finds with what the screen shows, all over the view. */
async function expectAgreement(viewport: Viewport, ratio: number): Promise<void> {
	const colorAt = await look(viewport, ratio);
	const points: [number, number][] = [];
	for (let x = 30; x < 610; x += 14) {
		for (let y = 20; y < 300; y += 14) {
			points.push([x, y]);
		}
	}
	const found = await viewport.call("pickAt", points);
	// Points near an edge have null as their colour and drop out. The background stays in, as
	// "black".
	const clear = points.map((point, index) => ({ point: point, seen: colorAt(...point), found: found[index] })).filter(({ seen }) => seen);
	// At least four colours must be seen, or an empty view would pass as agreement.
	expect(new Set(clear.map(({ seen }) => seen)).size).toBeGreaterThan(3);
	expect(clear.filter(({ seen, found }) => seen !== found)).toEqual([]);
}

test.each(viewports)("what the pointer finds is what the screen shows there: ratio $ratio, size $fixedSize", async (kind) => {
	const viewport = await open(kind);
	await viewport.call("showShapes");
	await expectAgreement(viewport, kind.ratio);
	await viewport.close();
});

test("bent, morphed and thinly copied meshes are found where they are drawn", async () => {
	const viewport = await open(viewports[0]!);
	await viewport.call("showDeformed");
	await expectAgreement(viewport, 1);
	await viewport.close();
});

test.each(viewports)("an arrow stays under the mouse that pulls it: ratio $ratio, size $fixedSize", async (kind) => {
	const viewport = await open(kind);
	await viewport.call("showGizmo");
	const { mouse } = viewport.page;
	const before = await viewport.call("readPositions");
	let colorAt = await look(viewport, kind.ratio);
	// Filled column by column from the left, so a later index never lies further left.
	const reds: [number, number][] = [];
	for (let x = 25; x < 615; x += 2) {
		for (let y = 15; y < 305; y += 2) {
			if (colorAt(x, y, 1) === "red") {
				reds.push([x, y]);
			}
		}
	}
	// Near the end of the arrow, where it is thickest.
	const [x, y] = reds[Math.floor(reds.length * 0.7)]!;
	await mouse.move(x, y);
	await mouse.down();
	await mouse.move(x + 20, y, { steps: 3 });
	await mouse.move(x + 60, y, { steps: 3 });
	await viewport.call("drawn");
	colorAt = await look(viewport, kind.ratio);
	// Green is the arrow's hover colour, so it shows that the held arrow is still near the mouse.
	// A few rows above and below are allowed.
	const around = [-8, -6, -4, -2, 0, 2, 4, 6, 8].map((dy) => colorAt(x + 60, y + dy, 0));
	expect(around).toContain("green");
	await mouse.up();
	const after = await viewport.call("readPositions");
	expect(after.box[0]).toBeGreaterThan(5);
	// The other axes must stay at exactly 0, and the camera, which listens to the same canvas,
	// must not have turned.
	expect(after.box.slice(1)).toEqual([0, 0]);
	expect(after.camera).toEqual(before.camera);
	await viewport.close();
});
