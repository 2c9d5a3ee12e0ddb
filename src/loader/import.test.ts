/*
 * Imports real model and scene files through loadImportedSceneFile and checks what arrives in the
 * scene, on the disk and in the console. The files lie in one temporary project folder, which
 * beforeAll fills with shared models and to which tests add their own. Most tests make an editor
 * with a fresh scene, import into it and compare the returned container with the scene or with the
 * numbers in the source file. The tests of taken-along objects go the whole way round: a node of
 * one scene is written as a record and imported into another. Names in the folder are shared by
 * all tests, so a new file must not replace one that a later test still reads.
 */
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import assimpjs from "assimpjs";
import {
	type AssetContainer,
	Color3,
	CubeTexture,
	DirectionalLight,
	FileReading,
	FreeCamera,
	type Mesh,
	MeshBuilder,
	type Node,
	PBRMaterial,
	PointLight,
	SceneLoader,
	SceneSerializer,
	ShadowGenerator,
	type StandardMaterial,
	type Texture,
	Vector3,
} from "korvale";
import "korvale-loaders";
import sharp from "sharp";
import { beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { convertedLetters } from "../../tests/support/converted-letters.ts";
import { buildEveryKind } from "../../tests/support/every-kind.ts";
import { letterAsGlb, letterAsObj, letterAsStl } from "../../tests/support/letter-f.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { createNodeRecord } from "../project/export/node-record.ts";
import { wearOwnFiles } from "../project/load/material-asset.ts";
import { onConsoleLineObservable } from "../tools/console-lines.ts";
import { findLightCluster, getAllLights } from "../tools/light/cluster.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { loadCameraEffects, serializeCameraEffects } from "../tools/rendering/index.ts";
import { byAge, listRootNodes } from "../tools/scene/contents.ts";
import { toast } from "../ui/toaster.tsx";
import { createAssimpJSLoader } from "./assimp/loader.ts";
import { loadImportedSceneFile } from "./import.ts";
import { convertModel } from "./model-converter/convert.ts";
import { listNamedFiles } from "./named-files.ts";

// The loader modules take files, paths and images from this module, so in a test they get the
// support version instead of the desktop shell. Vitest moves this call above the imports, so it
// also holds for modules imported further up.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

const folder = mkdtempSync(join(tmpdir(), "imports-"));
const inProject = (name: string) => join(folder, name);
// Without a project path, loadImportedSceneFile returns null at once and embedded pictures are not
// moved, so this has to be set before the first import.
projectConfiguration.path = inProject("project.kvleditor");

beforeAll(async () => {
	// The engine's own file reads go to the disk here, and each caller gets a copy of the bytes.
	FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;
	// The width of 4 is read back later from the file that was taken out of the model.
	const image = await sharp({ create: { width: 4, height: 4, channels: 3, background: "#f00" } })
		.png()
		.toBuffer();
	writeFileSync(inProject("letter.glb"), letterAsGlb(image));
	// The picture is the same but for its format: WebP is among the kinds that are moved to files,
	// TIFF is not.
	writeFileSync(inProject("webp.glb"), letterAsGlb(await sharp(image).webp().toBuffer(), "image/webp"));
	writeFileSync(inProject("tiff.glb"), letterAsGlb(await sharp(image).tiff().toBuffer(), "image/tiff"));
	writeFileSync(inProject("letter.obj"), letterAsObj(100, "letter.mtl"));
	writeFileSync(inProject("letter.mtl"), "newmtl ink\nKd 1 0 0\n");
	writeFileSync(inProject("letter.stl"), letterAsStl(100));
	const fixtures = fileURLToPath(new URL("../../packages/korvale-loaders/src/fixtures", import.meta.url));
	cpSync(join(fixtures, "simple-skin.gltf"), inProject("skin.gltf"));
	// The model refers to its data by name, so the .bin keeps its name while the .gltf gets a
	// shorter one.
	cpSync(join(fixtures, "AnimatedMorphCube.gltf"), inProject("morph.gltf"));
	cpSync(join(fixtures, "AnimatedMorphCube.bin"), inProject("AnimatedMorphCube.bin"));
	cpSync(join(fixtures, "box.fbx"), inProject("box.fbx"));
	// A box of size 100 around the origin reaches from -50 to 50 on each axis, which is what the
	// first test expects of box.korvale.
	const { scene } = createSceneEditor();
	MeshBuilder.CreateBox("box", { size: 100 }, scene);
	writeFileSync(inProject("box.korvale"), JSON.stringify(await SceneSerializer.SerializeAsync(scene)));
});

/**
 * Puts the lists of a container into one, so that identities can be compared across kinds. The id
 * is optional because some of these objects have none.
 */
const all = ({
	meshes,
	transformNodes,
	lights,
	cameras,
	skeletons,
	geometries,
	materials,
	animationGroups,
	morphTargetManagers,
	textures,
}: AssetContainer) =>
	[meshes, transformNodes, lights, cameras, skeletons, geometries, materials, animationGroups, morphTargetManagers, textures].flat() as {
		id?: string;
		uniqueId: number;
	}[];

// The letter has to be 70 wide, 100 high and 20 deep from each of its three formats, whatever unit
// the file itself uses. Null skips the measuring for models that are here for their skeleton or
// morph targets.
test.each([
	["letter.glb", [0, 0, -10], [70, 100, 10]],
	["letter.obj", [0, 0, -10], [70, 100, 10]],
	["letter.stl", [0, 0, -10], [70, 100, 10]],
	["box.korvale", [-50, -50, -50], [50, 50, 50]],
	["skin.gltf", null, null],
	["morph.gltf", null, null],
])("%s comes twice, each time with an identity of its own, and throws shadows", async (name, min, max) => {
	const { editor, scene } = createSceneEditor();
	const sun = new DirectionalLight("sun", Vector3.Forward(), scene);
	const casters = new ShadowGenerator(512, sun).getShadowMap()!;
	// An empty list of casters, to which the import adds its meshes. The comparison below also
	// shows that no mesh is added twice.
	casters.renderList = [];
	const first = (await loadImportedSceneFile(scene, inProject(name), editor))!;
	const second = (await loadImportedSceneFile(scene, inProject(name), editor))!;
	const objects = [...all(first), ...all(second)];
	expect(objects.length).toBeGreaterThan(3);
	expect(new Set(objects.map(({ uniqueId }) => uniqueId)).size).toBe(objects.length);
	// Objects without an id give an empty array, which flatMap drops; otherwise several undefined
	// values would count as duplicates.
	const ids = objects.flatMap(({ id }) => id ?? []);
	expect(new Set(ids).size).toBe(ids.length);
	expect(scene.meshes).toEqual([...first.meshes, ...second.meshes]);
	expect(casters.renderList).toEqual(scene.meshes);
	if (min) {
		const [root] = first.meshes.filter(({ parent }) => !parent);
		const extent = root!.getHierarchyBoundingVectors();
		// Both corners are compared as one row of six numbers: index 4, for example, is the upper
		// y, which is 100 for the letter.
		for (const [at, value] of [...extent.min.asArray(), ...extent.max.asArray()].entries()) {
			expect(value).toBeCloseTo([...min, ...max][at]!, 3);
		}
	}
});

test("a picture inside a model becomes one file beside it; a kind without one stays inside", async () => {
	const { editor, scene } = createSceneEditor();
	const textures: Texture[] = [];
	// The order matters below: the first two textures come from the same PNG, the third is the
	// WebP and the fourth the TIFF that stays inside.
	for (const name of ["letter.glb", "letter.glb", "webp.glb", "tiff.glb"]) {
		textures.push(...((await loadImportedSceneFile(scene, inProject(name), editor))!.textures as Texture[])); // all of these are plain
	}
	// The import doesn't wait for the pictures to be written, so the textures still hold their
	// bytes for a while after it returns.
	await expect.poll(() => textures.map((texture) => texture.isFromBuffer())).toEqual([false, false, false, true]);
	// The name contains the MD5 of the bytes, 32 hexadecimal digits. Equal pictures therefore lead
	// to one file, even when another test has imported letter.glb before, and two names remain:
	// one .png and one .webp.
	const written = readdirSync(folder).filter((name) => /^editor-generated_[0-9a-f]{32}\.(png|webp)$/.test(name));
	expect([...new Set(textures.slice(0, 3).map(({ name }) => name))].sort()).toEqual(written.sort());
	expect(textures[0]!.name).toBe(textures[1]!.name);
	// Textures with the same address share what the engine has loaded. The reload from the file
	// takes time, so this is polled too.
	await expect.poll(() => textures[0]!.internalTexture === textures[1]!.internalTexture).toBe(true);
	expect((await sharp(readFileSync(inProject(textures[0]!.url!))).metadata()).width).toBe(4);
});

test("vertices don't keep the pictures in memory that came in the same file", async () => {
	const { editor, scene } = createSceneEditor();
	const { meshes } = (await loadImportedSceneFile(scene, inProject("letter.glb"), editor))!;
	const uvs = meshes.find((mesh) => mesh.getTotalVertices() > 0)!.getVerticesData("uv")!;
	// A view into the file's bytes would report the size of the whole file here. With 4 bytes per
	// number, three vertices have 6 values and a buffer of 24 bytes.
	expect((uvs as Float32Array).buffer.byteLength).toBe(uvs.length * 4);
});

test("the parts of an .obj hang below one node, by which they are moved together", async () => {
	const { editor, scene } = createSceneEditor();
	const letter = letterAsObj(100, "letter.mtl");
	// Only the first match is replaced, which gives the second copy of the letter an object name
	// of its own.
	writeFileSync(inProject("pair.obj"), `${letter}\n${letter.replace("o letter", "o other")}`);
	const { meshes, transformNodes } = (await loadImportedSceneFile(scene, inProject("pair.obj"), editor))!;
	expect(transformNodes.map(({ name }) => name)).toEqual(["pair.obj"]);
	expect(meshes.map(({ parent }) => parent)).toEqual([transformNodes[0], transformNodes[0]]);
	// The grouping node is made outside the scene and comes in with the other contents, so being
	// in the container alone doesn't prove that the scene has it.
	expect(scene.transformNodes).toContain(transformNodes[0]);
});

test("a site plan with the coordinates of its survey keeps its corners", async () => {
	const { editor, scene } = createSceneEditor();
	const info = vi.spyOn(toast, "info");
	// At 5,400,000, neighbouring 32-bit floats are 0.5 apart, so corners with a distance of 0.2
	// would fall together if the vertices kept these coordinates.
	writeFileSync(inProject("site.obj"), "v 5400000.1 0 700000.1\nv 5400000.3 0 700000.1\nv 5400000.1 0.2 700000.2\nf 1 2 3");
	const { meshes, transformNodes } = (await loadImportedSceneFile(scene, inProject("site.obj"), editor))!;
	const positions = meshes[0]!.getVerticesData("position")!;
	// The vertices are relative to the first corner and z changes its sign: 700000.2 - 700000.1
	// becomes -0.1. Rounding removes the noise of 32-bit floats, and adding 0 turns -0 into 0,
	// which toEqual tells apart.
	expect([...positions].map((value) => Math.round(value * 100) / 100 + 0)).toEqual([0, 0, 0, 0.2, 0, 0, 0, 0.2, -0.1]);
	// The mesh carries the large offset, while the node above it stays at the origin. This single
	// mesh gets such a node because it lies away from the origin.
	expect([transformNodes[0]!.position.length(), meshes[0]!.position.asArray()]).toEqual([0, [5400000.1, 0, -700000.1]]);
	// The hint names the opposite of the mesh's position, rounded: moving the node there brings
	// the first corner to the origin.
	expect(info.mock.calls[0]![1]!.description).toContain("-5400000, 0, 700000");
});

test.each(["letter.glb", "letter.stl", "box.korvale", "skin.gltf"])("%s cut off is named, and leaves nothing", async (name) => {
	const { editor, scene, lines } = createSceneEditor();
	const bytes = readFileSync(inProject(name));
	// Half of the bytes leaves the JSON without its end and the binary files shorter than they
	// declare.
	writeFileSync(inProject(`cut-${name}`), bytes.subarray(0, bytes.length / 2));
	const before = scene.meshes.length;
	expect(await loadImportedSceneFile(scene, inProject(`cut-${name}`), editor)).toBeNull();
	expect(lines).toEqual([expect.stringContaining(`cut-${name}`)]);
	// The loader's message has a "Can't load" of its own, which is removed before "Can't import"
	// is put in front. Otherwise the user would read both.
	expect(lines[0]!.match(/Can't/g)).toHaveLength(1);
	expect([scene.meshes.length, scene.materials.length, scene.geometries.length]).toEqual([before, 0, 0]);
	// A failed import must not leave the scene in a state in which it no longer takes new meshes.
	MeshBuilder.CreateBox("next", {}, scene);
	expect(scene.meshes).toHaveLength(before + 1);
});

test("the bounds of a deformed model are those of the shape that is seen", async () => {
	const { editor, scene } = createSceneEditor();
	const model = JSON.parse(readFileSync(inProject("morph.gltf"), "utf8"));
	// Gives the diagonal of the model's bounds for a pose. Each call overwrites posed.gltf, so one
	// has to end before the next begins.
	const measure = async (weights: number[]) => {
		model.meshes[0].weights = weights;
		writeFileSync(inProject("posed.gltf"), JSON.stringify(model));
		const { meshes } = (await loadImportedSceneFile(scene, inProject("posed.gltf"), editor))!;
		const { min, max } = meshes.find(({ parent }) => !parent)!.getHierarchyBoundingVectors();
		return max.subtract(min).length();
	};
	// Bounds that ignored the morph targets would be equal for both poses. The factor 0.9 demands
	// a clear difference, beyond rounding.
	expect(await measure([1, 0])).toBeLessThan((await measure([0, 0])) * 0.9);
});

test("a picture is known by its plain path in the project, however the model names it", async () => {
	const { editor, scene } = createSceneEditor();
	writeFileSync(inProject("pictured.obj"), letterAsObj(100, "pictured.mtl"));
	// The path has backslashes and a detour through a folder that doesn't exist. Normalized, it is
	// wood.png, relative to the project because the model lies directly in the project's folder.
	writeFileSync(inProject("pictured.mtl"), "newmtl ink\nmap_Kd .\\pictures\\..\\wood.png\n");
	await loadImportedSceneFile(scene, inProject("pictured.obj"), editor);
	expect(scene.textures.map(({ name }) => name)).toEqual(["wood.png"]);
});

// The first name differs by its capitals. For the second, the whole path leads nowhere below the
// model's folder, so its last part alone is looked up, again ignoring case.
test.each(["WOOD.PNG", "C:\\maps\\Wood.png"])("a picture called %s is found beside a model that no converter reads", async (name) => {
	const modelFolder = mkdtempSync(inProject("misnamed-"));
	writeFileSync(join(modelFolder, "letter.obj"), letterAsObj(100, "letter.mtl"));
	writeFileSync(join(modelFolder, "letter.mtl"), `newmtl ink\nmap_Kd ${name}\n`);
	// An empty file is enough, because the look-up goes by names in the folder and not by
	// contents.
	writeFileSync(join(modelFolder, "wood.png"), "");
	const { editor, scene, lines } = createSceneEditor();
	await loadImportedSceneFile(scene, join(modelFolder, "letter.obj"), editor);
	// No line in the console means that the picture didn't count as missing. The name is the one
	// on the disk, not the one in the model.
	expect([lines, scene.textures.map(({ name }) => name)]).toEqual([[], [`${basename(modelFolder)}/wood.png`]]);
});

test("a model finds its data and materials though their names are written otherwise", async () => {
	const modelFolder = mkdtempSync(inProject("misnamed-"));
	writeFileSync(join(modelFolder, "letter.obj"), letterAsObj(100, "LETTER.MTL"));
	cpSync(inProject("letter.mtl"), join(modelFolder, "letter.mtl"));
	cpSync(inProject("morph.gltf"), join(modelFolder, "morph.gltf"));
	cpSync(inProject("AnimatedMorphCube.bin"), join(modelFolder, "animatedmorphcube.BIN"));
	const { editor, scene, lines } = createSceneEditor();
	await loadImportedSceneFile(scene, join(modelFolder, "letter.obj"), editor);
	// The red comes from the .mtl file, so the material proves that this file was found and read,
	// not merely that a material of this name exists.
	expect(scene.materials).toContainEqual(expect.objectContaining({ name: "ink", diffuseColor: new Color3(1, 0, 0) }));
	expect(await loadImportedSceneFile(scene, join(modelFolder, "morph.gltf"), editor)).not.toBeNull();
	expect(lines).toEqual([]);
});

test("the console names the materials that a model has come without", async () => {
	const { editor, scene, lines } = createSceneEditor();
	const modelFolder = mkdtempSync(inProject("alone-"));
	cpSync(inProject("letter.obj"), join(modelFolder, "letter.obj"));
	await loadImportedSceneFile(scene, join(modelFolder, "letter.obj"), editor);
	// The warning says "files" because one of the names ends in .mtl; with pictures alone it would
	// say "images".
	expect(lines).toEqual(['warn: "letter.obj" refers to files that don\'t exist: letter.mtl']);
});

test("a picture of a kind that can't be shown is named once, one that is missing only as such", async () => {
	const { editor, scene } = createSceneEditor();
	const modelFolder = mkdtempSync(inProject("unseen-"));
	writeFileSync(join(modelFolder, "letter.obj"), letterAsObj(100, "letter.mtl"));
	// Two slots share wall.tif, which exists but can't be read as a picture, and a third refers to
	// gone.png, which doesn't exist. Textures with the same internal texture are reported once,
	// and names already listed as missing are left out.
	writeFileSync(join(modelFolder, "letter.mtl"), "newmtl ink\nmap_Kd wall.tif\nmap_Ks wall.tif\nmap_Ka gone.png\n");
	writeFileSync(join(modelFolder, "wall.tif"), "II*");
	const told: string[] = [];
	const observer = onConsoleLineObservable.add(({ text }) => void told.push(text));
	await loadImportedSceneFile(scene, join(modelFolder, "letter.obj"), editor);
	// Loading errors arrive after the import has returned. Collecting lines until all textures
	// have failed makes sure that a second report would be seen.
	await expect.poll(() => scene.textures.every(({ loadingError }) => loadingError)).toBe(true);
	onConsoleLineObservable.remove(observer);
	expect(told).toEqual([expect.stringMatching(/^"letter.obj" has no image: .*wall\.tif/)]);
});

test("an import into a scene that has ended meanwhile comes to its end", async () => {
	const { editor, scene } = createSceneEditor();
	const work = loadImportedSceneFile(scene, inProject("letter.glb"), editor);
	// The scene ends while the import is under way. Its loads may then never settle, so without
	// the listener for the scene's end, the await below would wait until the test times out.
	scene.dispose();
	expect(await work).toBeNull();
});

describe("with the converter", () => {
	beforeAll(async () => {
		const assimp = await assimpjs();
		// Nothing takes this registration back, so it also holds for the tests that follow this
		// group.
		SceneLoader.RegisterPlugin(createAssimpJSLoader(async (path) => convertModel(assimp, basename(path), await readFile(path))));
	});

	// Takes the place of the opening of the settings, so the outer brace stays open for the rest
	// of the original text. UnitScaleFactor gives the centimetres per unit, while the original
	// factor is the same for all: a reader that used it by mistake would give inches and metres
	// the same height.
	const units = (factor: number) =>
		`GlobalSettings:  { Version: 1000
	Properties70:  {
		P: "OriginalUnitScaleFactor", "double", "Number", "",2.54
		P: "UnitScaleFactor", "double", "Number", "",${factor}
	}`;

	// The letter is 100 units high: with 2.54 centimetres per unit that is 254, with 100 it is
	// 10,000, and without a unit it stays 100. The box comes from its own file, so it has no
	// settings to replace.
	test.each([
		["letter.fbx", "GlobalSettings:  { Version: 1000", 100],
		["inches.fbx", units(2.54), 254],
		["metres.fbx", units(100), 10_000],
		["box.fbx", null, 40.62],
	])("%s is as high as its unit says, and is found by its file's name", async (name, settings, height) => {
		if (settings) {
			writeFileSync(
				inProject(name),
				String(convertedLetters[".fbx"]).replace("GlobalSettings:  { Version: 1000", () => settings),
			);
		}
		const { editor, scene } = createSceneEditor();
		const { meshes, transformNodes } = (await loadImportedSceneFile(scene, inProject(name), editor))!;
		// A single root is allowed, and it has the file's name in place of the "RootNode" that the
		// format gives it.
		expect(transformNodes.filter(({ parent }) => !parent)).toMatchObject([{ name }]);
		const { min, max } = meshes[0]!.getHierarchyBoundingVectors();
		expect(max.y - min.y).toBeCloseTo(height, 1);
		// The unit must not remain as a factor on the mesh: a scale of 2.54 or 100 would give the
		// right height, too, but fail here.
		expect(meshes[0]!.scaling.asArray().every((scale) => scale < 2)).toBe(true);
	});

	test.each([
		["letter.dae", "C:\\maps\\gone.png"],
		["letter.obj", "gone.png"],
	])("the console names the pictures that %s lacks, once", async (name, image) => {
		const folderOfModel = mkdtempSync(inProject("missing-"));
		// Put in front of the effects, this declares the picture that the diffuse colour refers to
		// after the second replacement.
		const effect = `<library_images><image id="gone"><init_from>${image}</init_from></image></library_images><library_effects>`;
		const dae = String(convertedLetters[".dae"])
			.replace("<library_effects>", effect)
			.replace(/<diffuse>.*<\/diffuse>/, '<diffuse><texture texture="gone" texcoord="UV"/></diffuse>');
		writeFileSync(join(folderOfModel, "letter.dae"), dae);
		writeFileSync(join(folderOfModel, "letter.obj"), letterAsObj(100, "letter.mtl"));
		// Two slots name the same picture, which must still appear once in the warning.
		writeFileSync(join(folderOfModel, "letter.mtl"), `newmtl ink\nmap_Kd ${image}\nmap_Ks ${image}\n`);
		const { editor, scene, lines } = createSceneEditor();
		await loadImportedSceneFile(scene, join(folderOfModel, name), editor);
		// The warning shows the name as the model has it, with the path of the other computer.
		expect(lines).toEqual([`warn: "${name}" refers to images that don't exist: ${image}`]);
	});
});

test("a mask without transparency counts by its colours, and grey heights are no normals", async () => {
	// In the grey picture, red, green and blue are equal, so it counts as heights. In the bluish
	// one, blue is 255 and red 128, far beyond the tolerance of 3, so it stays a normal map.
	const pictures = { "mask.png": "#ffffff", "leaf.png": "#00ff0080", "heights.png": "#808080", "normals.png": "#8080ff" };
	for (const [name, background] of Object.entries(pictures)) {
		// Three channels make a PNG without transparency, which is what marks a mask as one of
		// colours.
		const image = sharp({ create: { width: 4, height: 4, channels: name === "leaf.png" ? 4 : 3, background } });
		writeFileSync(inProject(name), await image.png().toBuffer());
	}
	// Both runs write the same two files, so they are awaited one after the other.
	const load = async (lines: string) => {
		writeFileSync(inProject("leaf.obj"), letterAsObj(100, "leaf.mtl"));
		writeFileSync(inProject("leaf.mtl"), `newmtl ink\n${lines}\n`);
		const { editor, scene } = createSceneEditor();
		const { materials } = (await loadImportedSceneFile(scene, inProject("leaf.obj"), editor))!;
		const { opacityTexture, bumpTexture } = materials[0] as StandardMaterial;
		return [opacityTexture!.getAlphaFromRGB, bumpTexture !== null];
	};
	expect(await load("map_d mask.png\nmap_bump heights.png")).toEqual([true, false]);
	expect(await load("map_d leaf.png\nmap_bump normals.png")).toEqual([false, true]);
});

test("a sun and a sky that were taken along as files light the scene to which they come", async () => {
	const first = createSceneEditor();
	const sun = new DirectionalLight("sun", Vector3.Forward(), first.scene);
	new ShadowGenerator(512, sun).getShadowMap()!.renderList = [];
	const sky = MeshBuilder.CreateBox("sky", {}, first.scene);
	const material = new PBRMaterial("sky", first.scene);
	material.reflectionTexture = new CubeTexture("skies/sky.env", first.scene);
	sky.material = material;
	mkdirSync(inProject("skies"));
	writeFileSync(inProject("skies/sky.env"), "");
	for (const node of [sun, sky]) {
		writeFileSync(inProject(`skies/${node.name}.korvale`), JSON.stringify(await createNodeRecord(node)));
	}
	const { editor, scene } = createSceneEditor();
	// Stands in the scene before the sun arrives: a light that comes in has to take up the casters
	// that are already there.
	const ground = MeshBuilder.CreateGround("ground", {}, scene);
	const { lights } = (await loadImportedSceneFile(scene, inProject("skies/sun.korvale"), editor))!;
	// The generators are kept by camera, and null is the key of the one that belongs to no
	// particular camera.
	expect(lights[0]!.getShadowGenerators()!.get(null)!.getShadowMap()!.renderList).toEqual([ground]);
	const { meshes, materials } = (await loadImportedSceneFile(scene, inProject("skies/sky.korvale"), editor))!;
	const { name, url } = (meshes[0]!.material as PBRMaterial).reflectionTexture!;
	// The picture keeps its path relative to the project, although the record that names it lies
	// in the subfolder itself.
	expect([name, url]).toEqual(["skies/sky.env", "skies/sky.env"]);

	// With a file of its own, the material is the same in all scenes.
	expect(meshes[0]!.material!.uniqueId).not.toBe(material.uniqueId);
	writeFileSync(inProject("skies/sky.material"), JSON.stringify(material.serialize()));
	// The import gave the material a new number. Now that a file for it exists, the copy gives way
	// to the material from that file, with the original number, and the mesh wears it.
	await wearOwnFiles(scene, materials);
	expect(scene.materials.map(({ uniqueId }) => uniqueId)).toEqual([material.uniqueId]);
	expect(meshes[0]!.material).toBe(scene.materials[0]);
});

/** What an object has, as far as both scenes say it in the same way. */
function describeParts(root: Node): unknown[] {
	// Any kind of node can be passed: what it doesn't have comes out as undefined or false. Ids
	// and numbers are left out, because an import gives new ones.
	return [root, ...root.getDescendants()].map((node) => {
		const mesh = node as Partial<Mesh>;
		const counts = [mesh.getLODLevels?.().length, mesh.instances?.length, mesh.morphTargetManager?.numTargets];
		const hasBody = Boolean(mesh.physicsAggregate);
		return [node.getClassName(), node.name, mesh.material?.name, mesh.skeleton?.name, hasBody, mesh.checkCollisions, ...counts];
	});
}

test("every kind of object comes whole to another scene as a file", async () => {
	const first = createSceneEditor();
	await buildEveryKind(first.scene, first.editor.layout.preview.clusteredLightContainer!);
	// Lights without a parent are added separately, and the set drops those that are also among
	// the root nodes.
	const roots = new Set<Node>([...listRootNodes(first.scene), ...getAllLights(first.scene).filter(({ parent }) => !parent)]);
	for (const node of roots) {
		writeFileSync(inProject("taken.korvale"), JSON.stringify(await createNodeRecord(node)));
		const { editor, scene } = createSceneEditor();
		const { meshes, transformNodes, lights, cameras } = (await loadImportedSceneFile(scene, inProject("taken.korvale"), editor))!;
		const arrived = [...meshes, ...transformNodes, ...lights, ...cameras].filter(({ parent }) => !parent).flatMap(describeParts);
		// The import may bring more than the node itself, so the expected parts have to be among
		// those that arrived, not equal to them.
		expect(arrived).toEqual(expect.arrayContaining(describeParts(node)));
	}
	// Without this, a scene that was built almost empty would pass, because the loop would have
	// little to compare.
	expect(roots.size).toBeGreaterThan(10);
});

test("a clustered lamp and a camera with effects that were taken along as files are what they were", async () => {
	const first = createSceneEditor();
	const lamp = new PointLight("lamp", Vector3.Zero(), first.scene);
	findLightCluster(first.scene)!.addLight(lamp);
	const camera = new FreeCamera("view", new Vector3(0, 100, 0), first.scene);
	loadCameraEffects(camera, { defaultRenderingPipeline: { bloomEnabled: true, bloomWeight: 0.6 } }, (error) => expect.fail(String(error)));
	for (const node of [lamp, camera]) {
		writeFileSync(inProject(`${node.name}.korvale`), JSON.stringify(await createNodeRecord(node)));
	}
	const { editor, scene } = createSceneEditor();
	const { lights } = (await loadImportedSceneFile(scene, inProject("lamp.korvale"), editor))!;
	// The lamp has to be in the cluster of the new scene, not merely among its lights.
	expect(findLightCluster(scene)!.lights).toEqual(lights);
	const { cameras } = (await loadImportedSceneFile(scene, inProject("view.korvale"), editor))!;
	expect(serializeCameraEffects(cameras[0]!)).toMatchObject({ defaultRenderingPipeline: { bloomEnabled: true, bloomWeight: 0.6 } });
	// What the file carried for the lamp and the camera must not stay behind in their metadata
	// after it was applied.
	expect([lights[0]!.metadata, cameras[0]!.metadata]).toEqual([{}, {}]);
});

test("what is in a model has the same order in the tree after reopening, which follows the numbers", async () => {
	// A group, a mesh and a camera are mixed on purpose: a reader that creates objects kind by
	// kind would number them in another order than the file lists them.
	const nodes = [{ children: [1, 2, 3] }, { name: "group" }, { name: "part", mesh: 0 }, { name: "eye", camera: 0 }];
	const meshes = [{ primitives: [{ attributes: { POSITION: 0 } }] }];
	// Three corners of three 4-byte floats make the 36 bytes that the buffer and its view declare.
	const buffer = Buffer.from(new Float32Array(9).fill(1).buffer).toString("base64");
	const model = {
		...{ asset: { version: "2.0" }, scene: 0, scenes: [{ nodes: [0] }], nodes, meshes },
		cameras: [{ type: "perspective", perspective: { yfov: 0.7, znear: 0.1 } }],
		accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: "VEC3", min: [1, 1, 1], max: [1, 1, 1] }],
		bufferViews: [{ buffer: 0, byteLength: 36 }],
		buffers: [{ byteLength: 36, uri: `data:application/octet-stream;base64,${buffer}` }],
	};
	writeFileSync(inProject("order.gltf"), JSON.stringify(model));
	const { editor, scene } = createSceneEditor();
	await loadImportedSceneFile(scene, inProject("order.gltf"), editor);
	const children = scene.getNodeByName("part")!.parent!.getChildren();
	expect(children.map(({ name }) => name)).toEqual(["group", "part", "eye"]);
	// The copy matters: sort works in place, so the list would otherwise be compared with itself.
	expect([...children].sort(byAge)).toEqual(children);
});

test("cameras of a model see as far in centimetres as their file says in metres", async () => {
	const { editor, scene } = createSceneEditor();
	const cameras = [
		{ type: "perspective", perspective: { yfov: 0.7, znear: 0.1, zfar: 50 } },
		{ type: "orthographic", orthographic: { xmag: 2, ymag: 1, znear: 0, zfar: 9 } },
	];
	const views = { asset: { version: "2.0" }, scene: 0, scenes: [{ nodes: [0, 1] }], nodes: [{ camera: 0 }, { camera: 1 }], cameras };
	writeFileSync(inProject("views.gltf"), JSON.stringify(views));
	const [near, flat] = (await loadImportedSceneFile(scene, inProject("views.gltf"), editor))!.cameras;
	// Metres become centimetres: 0.1 is 10, 50 is 5000 and 9 is 900. The magnifications are half
	// sizes, so 2 gives a left edge of -200 and 1 a top of 100. The perspective camera's null must
	// survive, since multiplying it would make it 0.
	expect([near!.minZ, near!.maxZ, near!.orthoLeft, flat!.maxZ, flat!.orthoLeft, flat!.orthoTop]).toEqual([10, 5000, null, 900, -200, 100]);
});

test("names in the usual encoding of the user's language are told apart, and lead to materials and pictures", async () => {
	vi.stubGlobal("navigator", { language: "zh-CN" });
	// Runs even when an expectation fails, so that later tests don't see the changed language.
	onTestFinished(() => void vi.unstubAllGlobals());
	// 玻璃 and 塑料, as older programs write them.
	const [glass, plastic] = [Buffer.from("b2a3c1a7", "hex"), Buffer.from("cbdcc1cf", "hex")].map((name) => name.toString("latin1"));
	// Latin-1 writes each character as one byte, so the bytes of the names reach the file
	// unchanged. The other text is plain ASCII and isn't affected.
	const write = (name: string, text: string) => writeFileSync(inProject(name), text, "latin1");
	write("cup.obj", `mtllib ${glass}.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl ${glass}\nf 1 2 3\nusemtl ${plastic}\nf 1 3 2\n`);
	// The file's name on the disk is proper Unicode, while the .obj refers to it by raw bytes. It
	// is found only if these are decoded first.
	write("玻璃.mtl", `newmtl ${glass}\nKd 1 0 0\nnewmtl ${plastic}\nKd 0 1 0\n`);
	const { editor, scene } = createSceneEditor();
	const { materials } = (await loadImportedSceneFile(scene, inProject("cup.obj"), editor))!;
	expect(materials.map((material) => [material.name, (material as StandardMaterial).diffuseColor.asArray()])).toEqual([
		["玻璃", [1, 0, 0]],
		["塑料", [0, 1, 0]],
	]);
	// The list of named files has to decode names in the same way as the import, or it would give
	// a name that no file has.
	expect([...(await listNamedFiles(inProject("cup.obj"))).keys()]).toEqual(["玻璃.mtl"]);
});
