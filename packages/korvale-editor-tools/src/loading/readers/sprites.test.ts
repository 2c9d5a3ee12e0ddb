/*
 * Reads a stored sprite manager and checks its name, its sprites and that it leaves the scene when
 * its node is disabled.
 */
import { NullEngine, Scene, TransformNode } from "korvale";
import { expect, test } from "vitest";
import { readSprites } from "./sprites.ts";

test("games show the sprites of a node while it is enabled", () => {
	const scene = new Scene(new NullEngine());
	const node = new TransformNode("Birds", scene);
	const sprites = [{ name: "Crow", uniqueId: 7, metadata: { scripts: [] } }];
	// The two names differ on purpose: the manager has to be found by that of the node, "Birds".
	const stored = { ...node.serialize(), isSpriteManager: true, spriteManager: { name: "First name", textureUrl: null, sprites } };
	readSprites({ scene, record: { transformNodes: [stored] }, rootUrl: "/game/" });
	expect(scene.getSpriteManagerByName("Birds")).toBe(scene.spriteManagers[0]);
	expect(scene.spriteManagers[0]?.sprites[0]).toMatchObject({ name: "Crow", uniqueId: 7, metadata: { scripts: [] } });
	node.setEnabled(false);
	// Runs the reader's observer without rendering a frame.
	scene.onBeforeRenderObservable.notify(scene);
	expect(scene.spriteManagers).toEqual([]);
});
