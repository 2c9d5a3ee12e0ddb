/*
 * Checks where a texture goes once it is applied to a scene or a mesh, and when the question for
 * the slot closes. The dialog and the reader of dropped files are mocks, so a test itself decides
 * what the user answers and when a sky has loaded. `answer` reads the latest call of the mocked
 * dialog, so it must come after the `applyTextureToObject` whose question it answers.
 */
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

/** Chooses a slot in the dialog, and gives what that shows. */
function answer(slot: string): ReactElement {
	// The content is the second argument of `showDialog`. It is never rendered, so this depends on
	// how its elements are nested.
	const content = vi.mocked(showDialog).mock.lastCall![1] as ReactElement<{ children: unknown[] }>;
	// The slot buttons are an array among single elements; `flat` puts all of them in one list.
	const buttons = content.props.children.flat() as ReactElement<{ onClick(): void }>[];
	buttons.find(({ key }) => key === slot)!.props.onClick();
	return content;
}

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
	// A promise runs its function at once, so `finishLoading` is already the real resolver when
	// the texture is applied.
	vi.mocked(readDroppedTexture).mockReturnValue(new Promise((resolve) => (finishLoading = resolve)));
	const box = new Mesh("box", scene);
	const material = new PBRMaterial("metal", scene);
	box.material = material;
	applyTextureToObject(editor, box, new Texture("/project/assets/sky.exr", scene));
	expect(readElementText(answer("reflectionTexture"))).toContain("sky.exr"); // several pictures may have been dropped
	expect(close).toHaveBeenCalledOnce();
	const sky = new CubeTexture("", scene);
	finishLoading(sky);
	// The sky is assigned after an `await`, thus not yet when `finishLoading` returns.
	await vi.waitFor(() => expect(material.reflectionTexture).toBe(sky));
});

test("a picture that is dropped on a mesh lies as the former one in its slot", () => {
	const { editor, scene } = createSceneEditor();
	vi.mocked(showDialog).mockReturnValue({ close: () => {}, wait: () => new Promise(() => {}) });
	const former = Object.assign(new Texture("/project/assets/wood.png", scene), { uScale: 3 });
	const material = Object.assign(new PBRMaterial("floor", scene), { albedoTexture: former });
	const better = new Texture("/project/assets/oak.png", scene);
	applyTextureToObject(editor, Object.assign(new Mesh("box", scene), { material }), better);
	answer("albedoTexture");
	expect(material.albedoTexture).toBe(better);
	expect(better.uScale).toBe(3);
});
