/*
 * Checks that `enabledLights` leaves out a light with an unknown class name and warns of it, but
 * leaves out a container silently.
 */
import { expect, test, vi } from "vitest";
import { ClusteredLightContainer, NullEngine, PointLight, Scene, SpotLight, Vector3 } from "../../index.ts";
import { enabledLights } from "./readLights.ts";

test("a light of a class that nothing draws is told once, and isn't taken for another", () => {
	const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
	const scene = new Scene(new NullEngine());
	const light = new PointLight("lamp", Vector3.Zero(), scene);
	const strange = new SpotLight("aurora", Vector3.Zero(), new Vector3(0, -1, 0), 1, 1, scene);
	// Lights are told apart by this name alone, though the object is still a `SpotLight`.
	strange.getClassName = () => "AreaLight";
	new ClusteredLightContainer("many", [], scene);
	// Called twice, as the second call must not warn again.
	expect([enabledLights(scene), enabledLights(scene)]).toEqual([[light], [light]]);
	expect(warn.mock.calls).toEqual([[expect.stringContaining('"AreaLight"')]]);
	warn.mockRestore();
});
