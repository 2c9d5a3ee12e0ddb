import { DirectionalLight, MeshBuilder, NullEngine, Scene, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { makeOverlay } from "../../tools/scene/overlay.ts";
import { createShadows } from "./light-shadows.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("a light's new shadows are those of all meshes, but of nothing that only lies over the scene", () => {
	const scene = new Scene(new NullEngine());
	const light = new DirectionalLight("sun", new Vector3(0, -1, 0), scene);
	const box = MeshBuilder.CreateBox("box", {}, scene);
	makeOverlay(MeshBuilder.CreateBox("overlay", {}, scene));
	expect(createShadows(light, false).getShadowMap()!.renderList).toEqual([box]);
});
