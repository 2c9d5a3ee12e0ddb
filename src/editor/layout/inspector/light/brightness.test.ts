/*
 * Checks that switching a light to luminance keeps its photometric factor, that assigning the
 * earlier unit undoes the switch, and that a radius set by hand is left alone.
 */
import { Light, NullEngine, PointLight, photometricFactor, Scene, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { Brightness } from "./brightness.ts";

test("a new lamp stays as bright when it is measured by its surface, and goes back to what it was", () => {
	const lamp = new PointLight("lamp", Vector3.Zero(), new Scene(new NullEngine()));
	lamp.intensityMode = Light.INTENSITYMODE_LUMINOUSPOWER;
	// The getter builds a new object, so the unit kept here isn't altered by later writes to the
	// light.
	const [brightness, before, factor] = [new Brightness(lamp), new Brightness(lamp).unit, photometricFactor(lamp)];
	brightness.unit = brightness.withMode(Light.INTENSITYMODE_LUMINANCE);
	expect(photometricFactor(lamp)).toBeCloseTo(factor);
	brightness.unit = before;
	expect(brightness.unit).toEqual(before);
	lamp.radius = 5;
	expect(brightness.withMode(Light.INTENSITYMODE_LUMINANCE).radius).toBe(5);
});
