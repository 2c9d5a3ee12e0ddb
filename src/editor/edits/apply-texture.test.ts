import { CubeTexture, PBRMaterial } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { toast } from "../../ui/toaster.tsx";
import { applyTextureToObject } from "./apply-texture.tsx";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("who lights a scene by its surroundings hears that no material takes that light", () => {
	const { editor, scene } = createSceneEditor();
	const info = vi.spyOn(toast, "info").mockReturnValue("");
	const light = () => applyTextureToObject(editor, scene, new CubeTexture("", scene));
	light();
	expect(info).toHaveBeenCalledOnce();
	new PBRMaterial("metal", scene);
	light();
	expect(info).toHaveBeenCalledOnce();
});
