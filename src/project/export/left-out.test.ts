/*
 * Checks `findLeftOut` on a scene with one excluded mesh, one that stays and an excluded link. The
 * answers cover both ways of being left out: by use, for materials and skeletons, and by owner,
 * for the texture.
 */
import { type Mesh, MeshBuilder, NullEngine, Scene, Skeleton, StandardMaterial, Texture } from "korvale";
import { expect, test, vi } from "vitest";
import { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { giveToLink } from "../../tools/scene/contents.ts";
import { findLeftOut } from "./left-out.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("what only a mesh uses that was left out of the game is left out as well, and the menu of a link goes with it", () => {
	const scene = new Scene(new NullEngine());
	const [wood, steel] = ["wood", "steel"].map((name) => new StandardMaterial(name, scene));
	const bones = new Skeleton("bones", "bones", scene);
	const [reference, wall] = ["reference", "wall"].map((name) => MeshBuilder.CreateBox(name, {}, scene)) as [Mesh, Mesh];
	// Steel and bones have no other user, so they must go with this mesh.
	Object.assign(reference, { material: steel, skeleton: bones, metadata: { doNotSerialize: true } });
	wall.material = wood!;
	const link = new SceneLinkNode("house", scene);
	link.metadata = { doNotSerialize: true };
	const menu = new Texture("menu", scene);
	// A texture has no parent; the mark reaches it through its owner, the link.
	giveToLink([menu], link);
	const { isLeftOut } = findLeftOut(scene);
	expect([reference, steel!, bones, menu, wall, wood!].map(isLeftOut)).toEqual([true, true, true, true, false, false]);
});
