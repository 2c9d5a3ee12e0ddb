/*
 * These tests run materials in a scene on a NullEngine, so they check values and the scene's
 * lists, and draw nothing. The scene is made anew before each test, because several of them
 * compare whole lists of textures or materials, which leftovers of another test would change. They
 * go from copying and disposing through blending and sub-meshes to reading records.
 */
import { beforeEach, expect, test } from "vitest";
import { Color3, Material, MeshBuilder, MultiMaterial, NullEngine, PBRMaterial, Scene, StandardMaterial, Texture } from "../index.ts";

let scene: Scene;
beforeEach(() => {
	scene = new Scene(new NullEngine());
});

test("a copy has values of its own and shows the same textures", () => {
	const material = new PBRMaterial("wood", scene);
	material.albedoTexture = new Texture("/wood.png", scene);
	material.detailMap.texture = new Texture("/grain.png", scene);
	material.metadata = { note: 1 };
	const copy = material.clone("copy") as PBRMaterial;
	expect(copy.getActiveTextures()).toEqual([material.albedoTexture, material.detailMap.texture]);
	// `toEqual` compares by content, so it is this count that shows that the copy made no
	// textures: two before, two after.
	expect(scene.textures).toHaveLength(2);
	// Changes the colour in place. If both materials shared one Color3, the original's red would
	// drop from 1 to 0 as well.
	copy.albedoColor.r = 0;
	copy.sheen.color = new Color3(1, 0, 0);
	expect([material.albedoColor.r, material.sheen.color.asArray()]).toEqual([1, [1, 1, 1]]);
	expect([copy.name, copy.metadata, copy.id === material.id, copy.uniqueId === material.uniqueId]).toEqual([
		"copy",
		{ note: 1 },
		false,
		false,
	]);
});

test("a material knows its meshes, and leaves its textures to others unless asked", () => {
	const material = new StandardMaterial("wood", scene);
	const texture = new Texture("/wood.png", scene);
	material.diffuseTexture = texture;
	const box = MeshBuilder.CreateBox("box", {}, scene);
	box.material = material;
	expect([material.getBoundMeshes(), material.hasTexture(texture)]).toEqual([[box], true]);
	material.dispose();
	// A second call has to change nothing, neither in the scene's lists nor for the texture.
	material.dispose();
	expect([scene.materials, scene.textures]).toEqual([[], [texture]]);
	const other = Object.assign(new StandardMaterial("other", scene), { diffuseTexture: texture });
	other.dispose(true, true);
	expect(scene.textures).toEqual([]);
});

test("a material is seen through because it says so, or because of its alpha", () => {
	const material = new PBRMaterial("glass", scene);
	expect(material.needAlphaBlending()).toBe(false);
	material.alpha = 0.5;
	expect(material.needAlphaBlending()).toBe(true);
	// Alpha is still 0.5 here, so this shows that a mode, once set, outweighs alpha.
	material.transparencyMode = Material.MATERIAL_ALPHATEST;
	expect(material.needAlphaBlending()).toBe(false);
	material.transparencyMode = Material.MATERIAL_ALPHABLEND;
	expect(material.needAlphaBlending()).toBe(true);
});

test("each part of a mesh finds its own material", () => {
	const many = new MultiMaterial("many", scene);
	// The null at index 0 makes sure that only a lookup by `materialIndex` finds the right one.
	many.subMaterials = [null, new StandardMaterial("second", scene)];
	const box = MeshBuilder.CreateBox("box", {}, scene);
	box.material = many;
	box.subMeshes[0]!.materialIndex = 1;
	expect(box.subMeshes[0]!.getMaterial()).toBe(many.subMaterials[1]);
	expect([scene.materials.length, scene.multiMaterials]).toEqual([1, [many]]);
});

test("records of unknown materials give nothing, those without a class a standard material", () => {
	expect(Material.Parse({ customType: "KORVALE.Unknown", name: "a" }, scene)).toBeNull();
	expect(Material.Parse({ name: "a" }, scene)!.getClassName()).toBe("StandardMaterial");
});
