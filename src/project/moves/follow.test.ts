import { MeshBuilder, NullEngine, Scene, StandardMaterial, Texture } from "korvale";
import { expect, test, vi } from "vitest";
import { isNamedInScene } from "./follow.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("a scene uses what its objects wear and run, and nothing of removed ones", () => {
	const scene = new Scene(new NullEngine());
	const box = MeshBuilder.CreateBox("box", {}, scene);
	const wood = new StandardMaterial("wood", scene);
	wood.diffuseTexture = new Texture("assets/pack/wood.png", scene);
	box.material = wood;
	scene.metadata = { scripts: [{ key: "turn.ts" }] };
	const uses = () => ["assets/pack", "assets/pa", "src/turn.ts"].map((name) => isNamedInScene(scene, [name]));
	expect(uses()).toEqual([true, false, true]);
	scene.removeMesh(box);
	expect(uses()).toEqual([false, false, true]);
});
