import { Color4, ColorGradient } from "korvale";
import { expect, test, vi } from "vitest";
import { getSecondColor } from "./gradient-rows.ts";

vi.mock("desktop-shell/page", () => ({}));

test("a point with one colour shows it twice, until somebody edits the second one", () => {
	const point = new ColorGradient(0.5, new Color4(1, 0.5, 0, 1));
	const { color } = getSecondColor(point);
	expect(color.clone().asArray()).toEqual([1, 0.5, 0, 1]);
	expect(point.color2).toBeUndefined();
	color.b = 0.75;
	expect([point.color1.b, point.color2!.asArray()]).toEqual([0, [1, 0.5, 0.75, 1]]);
	expect(getSecondColor(point).color).toBe(color);
});
