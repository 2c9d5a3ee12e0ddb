/*
 * Calls functions of a page module by name and checks the plain values they return, such as
 * colours, counts and widths. Building scenes and reading pixels happens in the page module; here
 * stand the expected results and the tolerances.
 */
import { expect } from "vitest";
import { describeImages } from "../../../tests/support/image-page.ts";

type Page = typeof import("./images.page.ts");

describeImages<Page>("packages/korvale-gui/src/images.page.ts", ({ call, imageTest }) => {
	imageTest("every value of a control shows in the next frame", async () => {
		const wrong: string[] = [];
		for (const name of await call("caseNames")) {
			const { changed, still } = await call("tryCase", name);
			// Failures are gathered by name, so one run lists them all; still guards against
			// pictures that differ without a change.
			if (changed < 0.3 || still > 0.01) {
				wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
			}
		}
		expect(wrong).toEqual([]);
	});

	imageTest("a layer covers the scene, or lies behind it", async () => {
		const [red, green] = [
			[255, 0, 0],
			[0, 255, 0],
		];
		const { over, behind, hidden } = await call("tryLayer");
		expect(over).toEqual([red, red]);
		expect(behind).toEqual([green, red]);
		expect(hidden[0]).toEqual(green);
		// The corner's colour without the layer is left open; it just must not be the layer's red.
		expect(hidden[1]).not.toEqual(red);
	});

	imageTest("two views of different size show one interface, which is painted once", async () => {
		expect(await call("countPaintings")).toEqual({ count: 1, width: 100 });
	});

	imageTest("texts are painted again when their font has come", async () => {
		expect(await call("countFontPaintings")).toEqual([1, 1, 2]);
	});

	imageTest("for a picture that is twice as fine, an interface is as large as before", async () => {
		const [usual, fine] = await call("tryScale");
		expect(fine).toBe(usual! / 2);
	});

	imageTest("a large icon that is shown small isn't jagged", async () => {
		const reds = await call("tryIcon");
		expect(Math.max(...reds) - Math.min(...reds)).toBeLessThan(60);
	});

	imageTest("a file gives the same interface again, and its buttons tell their clicks", async () => {
		const { difference, clicked, refused, controls, left } = await call("tryFile");
		expect(difference).toBeLessThan(0.01);
		expect(clicked).toEqual(["button"]);
		expect(refused).toContain('there is no control "Nothing"');
		// The root, the column, its text, button and image, and the text in the button. The count
		// comes after the refused record, so that one has replaced nothing.
		expect(controls).toBe(6);
		expect(left).toBe(0);
	});
});
