import { MeshBuilder } from "korvale";
import { expect, onTestFinished, test, vi } from "vitest";
import { createSceneEditor } from "../../../../../../tests/support/scene-editor.ts";
import { projectConfiguration } from "../../../../../tools/project-configuration.ts";
import { applyHeightMap, rebuildGround } from "./ground.ts";

vi.mock("desktop-shell/page", () => import("../../../../../../tests/support/file-shell.ts"));
vi.mock("sonner", () => ({ toast: { error() {} } }));

test("a missing height map is told once, not at each step of a drag", async () => {
	projectConfiguration.path = "/nowhere/project.kvleditor";
	onTestFinished(() => {
		projectConfiguration.path = null;
	});
	const { editor, scene, lines } = createSceneEditor();
	const ground = MeshBuilder.CreateGround("ground", {}, scene);
	ground.metadata = { heightMapTexturePath: "assets/hills.png", width: 100, height: 100, subdivisions: 32 };
	rebuildGround(editor, ground);
	await vi.waitFor(() => expect(lines).toHaveLength(1));
	rebuildGround(editor, ground);
	await applyHeightMap(editor, ground, "/nowhere/assets/plains.png");
	expect(lines).toHaveLength(2);
});
