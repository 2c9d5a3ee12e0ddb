/*
 * Checks two promises of the gradient rows: a second colour comes into being only when it is
 * edited, and switching a gradient off and on keeps the system's array.
 */
import { Color4, ColorGradient, NullEngine, ParticleSystem, Scene } from "korvale";
import { expect, test, vi } from "vitest";
import { GradientPoints, getSecondColor } from "./gradient-rows.ts";

vi.mock("desktop-shell/page", () => ({}));

test("a point with one colour shows it twice, until somebody edits the second one", () => {
	const point = new ColorGradient(0.5, new Color4(1, 0.5, 0, 1));
	const { color } = getSecondColor(point);
	expect(color.clone().asArray()).toEqual([1, 0.5, 0, 1]);
	expect(point.color2).toBeUndefined();
	// Writing one channel first copies `color1`, so `color1` keeps blue 0 while the copy gets
	// 0.75.
	color.b = 0.75;
	expect([point.color1.b, point.color2!.asArray()]).toEqual([0, [1, 0.5, 0.75, 1]]);
	expect(getSecondColor(point).color).toBe(color);
});

test("without its first gradient a system is written as before, and redo gives back the list that the rows know", () => {
	const system = new ParticleSystem("sparks", 10, new Scene(new NullEngine()));
	const written = JSON.stringify(system.serialize());
	const sizes = new GradientPoints(system, {
		switchLabel: "",
		plainRows: [],
		list: "_sizeGradients",
		addFirst: () => system.addSizeGradient(0, 1, 2),
	});
	const before = sizes.points;
	// `makeFirst` takes its point out of the system again, so only the assignment below puts it
	// into the list.
	const after = [sizes.makeFirst()];
	sizes.points = after;
	const list = system.getSizeGradients();
	sizes.points = before;
	expect(JSON.stringify(system.serialize())).toBe(written);
	sizes.points = after;
	expect(system.getSizeGradients()).toBe(list);
	expect(list).toEqual(after);
});
