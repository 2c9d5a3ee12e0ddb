// What a frame costs the main thread, against the WebGL library's classic renderer.
import { withPage } from "./drawing/with-page.mjs";

/**
 * `crowd` is a key of the crowds in crowds.js, and `count` means what that crowd makes of it:
 * boxes, triangles for the landscape, lamps for the level. A limit of 0.5 stands for half the time
 * of the library's renderer. `arrives` selects the measurement of a pause instead of that of
 * frames.
 */
const figures = [
	{ figure: "a frame with 10,000 boxes, 1 % of them moving", crowd: "boxes", count: 10_000, limit: 0.5 },
	{ figure: "a frame with 1,000 boxes", crowd: "boxes", count: 1_000, limit: 1 },
	{ figure: "2,000 different geometries with 200 materials", crowd: "different boxes", count: 2_000, limit: 0.25 },
	{ figure: "the same, 50 of the materials with a texture", crowd: "different boxes with textures", count: 2_000, limit: 0.5 },
	{ figure: "2,000 see-through boxes", crowd: "see-through boxes", count: 2_000, limit: 0.3 },
	{ figure: "200 playing characters of 40 bones", crowd: "characters", count: 200, limit: 0.8 },
	{ figure: "100,000 moving sprites", crowd: "sprites", count: 100_000, limit: 4, frames: 10 },
	{ figure: "one mesh of 500,000 triangles", crowd: "landscape", count: 500_000, limit: 1.2 },
	{ figure: "a level with 100 lamps, 200 crates and six floors", crowd: "level", count: 100, limit: 0.25 },
	{ figure: "longest pause when a model of 150 parts comes", crowd: "model", count: 150, limit: 1, arrives: true },
];

export default function benchDrawing(report) {
	return withPage({ entryPoints: ["bench/drawing/page.js"] }, async (page) => {
		for (const { figure, crowd, count, limit, arrives = false, frames } of figures) {
			// The function runs in the page and can't see the variables of this loop, so they
			// travel as one array, the single argument that evaluate takes.
			const { ratio } = await page.evaluate(
				([crowd, count, arrives, frames]) => (arrives ? window.compareArrival(crowd, count) : window.compare(crowd, count, frames)),
				[crowd, count, arrives, frames],
			);
			report(figure, ratio, limit);
		}
		// The world has no counterpart for the library, so it is measured against itself without
		// shadows.
		const { ratio } = await page.evaluate(() => window.compareShadows("world", 5000));
		report("whole frames of a world of 2 km with 5,000 trees and lamps: with shadows, against without", ratio, 4);
	});
}
