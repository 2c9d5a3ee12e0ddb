import { CubeTexture, Mesh, PBRMaterial, Texture } from "korvale";
import type { ReactElement } from "react";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { readElementText } from "../../ui/element-text.ts";
import { showDialog } from "../../ui/show-dialog.tsx";
import { toast } from "../../ui/toaster.tsx";
import { readDroppedTexture } from "../fields/texture/drop.ts";
import { applyTextureToObject } from "./apply-texture.tsx";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../ui/show-dialog.tsx", () => ({ showDialog: vi.fn() }));
vi.mock("../fields/texture/drop.ts", () => ({ readDroppedTexture: vi.fn() }));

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

test("the question for the slot doesn't stay open while a sky loads, when another answer would also count", async () => {
	const { editor, scene } = createSceneEditor();
	const close = vi.fn();
	vi.mocked(showDialog).mockReturnValue({ close, wait: () => new Promise(() => {}) });
	let finishLoading = (_sky: CubeTexture) => {};
	vi.mocked(readDroppedTexture).mockReturnValue(new Promise((resolve) => (finishLoading = resolve)));
	const box = new Mesh("box", scene);
	const material = new PBRMaterial("metal", scene);
	box.material = material;
	applyTextureToObject(editor, box, new Texture("/project/assets/sky.exr", scene));
	const content = vi.mocked(showDialog).mock.lastCall![1] as ReactElement<{ children: unknown[] }>;
	expect(readElementText(content)).toContain("sky.exr"); // several pictures may have been dropped
	const buttons = content.props.children.flat() as ReactElement<{ onClick(): void }>[];
	buttons.find(({ key }) => key === "reflectionTexture")!.props.onClick();
	expect(close).toHaveBeenCalledOnce();
	const sky = new CubeTexture("", scene);
	finishLoading(sky);
	await vi.waitFor(() => expect(material.reflectionTexture).toBe(sky));
});
