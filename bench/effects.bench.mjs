// What a camera's effects cost: the page's own time, whole frames against the WebGL library's own effects, and the frames
// while somebody drags a value.
import { withPage } from "./drawing/with-page.mjs";

const figures = [
	{ run: "comparePageTime", figures: [["the page's time for 2,000 meshes with all effects, against none", 1.6]] },
	{ run: "compareFrames", figures: [["a whole frame of 640 x 360, against the library's own effects", 1.3]] },
	{
		run: "dragValues",
		figures: [
			["slowest frame while a value is dragged, against the median", 3],
			["shaders built meanwhile", 0],
		],
	},
	{
		run: "switchCameras",
		figures: [
			["first frame after a switch back to a camera, against the median", 3],
			["shaders built for it", 0],
		],
	},
];

export default async function benchEffects(report) {
	for (const { run, figures: wanted } of figures) {
		await withPage({ entryPoints: ["bench/effects/page.js"] }, async (page) => {
			page.on("console", (message) => process.env.KORVALE_BENCH_DETAILS && console.log(message.text()));
			await page.waitForFunction(() => window.ready);
			const results = [await page.evaluate((name) => window[name](), run)].flat();
			for (const [index, [figure, limit]] of wanted.entries()) {
				report(figure, results[index], limit);
			}
		});
	}
}
