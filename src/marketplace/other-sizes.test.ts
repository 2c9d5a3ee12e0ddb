/*
 * Runs `replaceOtherSizes` on a temporary project whose scene uses three textures in sizes other
 * than the imported ones. The result is checked in the scene's textures, in the recorded moves and
 * in the request to rewrite references.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { MeshBuilder, StandardMaterial, Texture } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { findMovedPaths } from "../project/moves/asset-moves.ts";
import { rewriteSoon } from "../project/moves/rewrite-references.ts";
import { replaceOtherSizes } from "./other-sizes.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
// Only the request to rewrite is checked, so no references in files are rewritten here.
vi.mock("../project/moves/rewrite-references.ts", () => ({ rewriteSoon: vi.fn() }));

test("what wore an asset in a size that is gone wears the imported one; a size that is still there stays in use", async () => {
	const folder = mkdtempSync(join(tmpdir(), "sizes-"));
	mkdirSync(join(folder, "assets/chair"), { recursive: true });
	const imported = ["wood_diff_4k.jpg", "Bricks_4K-JPG_Color.jpg", "seat_4k.png", "chair.bin"].map((name) => `assets/chair/${name}`);
	// The smaller seat exists beside the imported one, so it must not count as moved. The empty
	// files matter only by their presence.
	for (const path of [...imported, "assets/chair/seat_2k.png"]) {
		writeFileSync(join(folder, path), "");
	}
	const { editor, scene } = createSceneEditor();
	const wear = (name: string) => {
		const material = new StandardMaterial(name, scene);
		MeshBuilder.CreateBox(name, {}, scene).material = material;
		material.diffuseTexture = new Texture(`assets/chair/${name}`, scene);
		return material.diffuseTexture;
	};
	// The first two were never written to the folder, which makes them the sizes that are gone.
	const worn = ["wood_diff_1k.jpg", "Bricks_2K-JPG_Color.jpg", "seat_2k.png"].map(wear);
	await replaceOtherSizes(editor, folder, imported);
	expect(worn.map(({ name }) => name)).toEqual([imported[0], imported[1], "assets/chair/seat_2k.png"]);
	expect(new Map(await findMovedPaths(folder)).get("assets/chair/wood_diff_1k.jpg")).toBe(imported[0]);
	expect(rewriteSoon).toHaveBeenCalled();
});
