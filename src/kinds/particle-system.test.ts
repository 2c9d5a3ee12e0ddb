/*
 * Checks that both add commands size the box and the directions by the world scale of the emitter.
 */
import { MeshBuilder, TransformNode, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { addGPUParticleSystem, addParticleSystem } from "./particle-system.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

test.each([addParticleSystem, addGPUParticleSystem])("a new system fills 2 m around a part of a model that is scaled by 100: %o", (add) => {
	const { scene, editor } = createSceneEditor();
	const model = new TransformNode("model", scene);
	model.scaling.set(-100, 100, 100);
	const part = MeshBuilder.CreateBox("part", {}, scene);
	part.parent = model;
	// The part's world scale becomes 100, 200 and 0, and dividing by the last must not give
	// infinity.
	part.scaling.set(1, 2, 0);
	const system = add(editor, part);
	const measure = (vector: Vector3) => Vector3.TransformDirection(vector, part.getWorldMatrix()).asArray().map(Math.abs);
	// Along x, 100 / 100 = 1 is turned back into 100 by the matrix; along z everything is
	// flattened to 0.
	expect([system.maxEmitBox, system.minEmitBox, system.direction1, system.direction2].map(measure)).toEqual(Array(4).fill([100, 100, 0]));
});
