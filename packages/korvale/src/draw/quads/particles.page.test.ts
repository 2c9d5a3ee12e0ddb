import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

type Particles = typeof import("./particles.page.ts");

test.each([
	{ name: "WebGL", webgpu: false },
	{ name: "WebGPU", webgpu: true },
])(
	"$name: every value of a particle system shows in the next picture",
	async ({ webgpu }) => {
		const page = await openTestPage<Particles>("packages/korvale/src/draw/quads/particles.page.ts");
		if (await page.call("open", webgpu)) {
			const wrong: string[] = [];
			for (const name of await page.call("changeNames")) {
				const { changed, still } = await page.call("tryChange", name);
				if (changed < 0.5 || still > 0.01) {
					wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
				}
			}
			expect(wrong).toEqual([]);
		}
		await page.close();
	},
	240_000,
);
