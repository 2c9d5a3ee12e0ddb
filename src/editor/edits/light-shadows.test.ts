/*
 * Checks which meshes the shadow map of a light renders, for a generator just created and for one
 * that is attached again after another took its place.
 */
import { DirectionalLight, MeshBuilder, NullEngine, Scene, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { makeOverlay } from "../../tools/scene/overlay.ts";
import { createShadows, LightShadows } from "./light-shadows.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("a light's new shadows are those of all meshes, but of nothing that only lies over the scene", () => {
	const scene = new Scene(new NullEngine());
	const light = new DirectionalLight("sun", new Vector3(0, -1, 0), scene);
	const box = MeshBuilder.CreateBox("box", {}, scene);
	makeOverlay(MeshBuilder.CreateBox("overlay", {}, scene));
	expect(createShadows(light, false).getShadowMap()!.renderList).toEqual([box]);
});

test("shadows that come back are also those of meshes that have come meanwhile, but not of those that the user has left out", () => {
	const scene = new Scene(new NullEngine());
	const shadows = new LightShadows(new DirectionalLight("sun", new Vector3(0, -1, 0), scene));
	// The window is made but not kept: its absence from the former list below stands for the
	// user's choice.
	const [wall] = ["wall", "window"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
	const former = createShadows(shadows.light, false);
	former.getShadowMap()!.renderList = [wall!];
	shadows.generator = createShadows(shadows.light, true);
	const box = MeshBuilder.CreateBox("box", {}, scene);
	// The setter compares what was there before the swap with the scene now: the box, made in
	// between, joins the list, while the window stays out.
	shadows.generator = former;
	expect(former.getShadowMap()!.renderList).toEqual([wall, box]);
});
