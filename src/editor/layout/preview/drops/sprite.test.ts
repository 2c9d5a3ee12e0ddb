/*
 * Drops a cell on a sprite manager without a real editor or graphics device, and checks the size
 * of the sprite that results.
 */
import { NullEngine, Scene, type Sprite, SpriteManager } from "korvale";
import { expect, test, vi } from "vitest";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

/**
 * Imported dynamically, after the shell module has been mocked.
 */
const { SpriteManagerNode } = await import("../../../../kinds/sprites/sprite-manager-node.ts");
const { dropSprite } = await import("./sprite.ts");

const drop = (cell: { width: number; height: number }): Sprite => {
	const scene = new Scene(new NullEngine());
	const node = new SpriteManagerNode("trees", scene);
	node.sheet = { manager: new SpriteManager("trees", null, 10, cell, scene), atlasPath: null };
	// Just the parts of the editor that dropSprite touches.
	const editor = { layout: { preview: { scene, gizmo: { setAttachedObject() {} } } } };
	dropSprite(editor as never, JSON.stringify({ spriteNodeId: node.id, cellIndex: 0 }), { point: null, mesh: null });
	return node.spriteManager!.sprites[0]!;
};

test("a dropped cell keeps its proportions", () => {
	expect(drop({ width: 10, height: 10 })).toMatchObject({ width: 100, height: 100 });
	// The longer side becomes 100: 100 / 64 = 1.5625, and 32 * 1.5625 = 50.
	expect(drop({ width: 32, height: 64 })).toMatchObject({ width: 50, height: 100 });
});
