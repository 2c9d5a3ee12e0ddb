// Small scenes for `images.page.test.ts`: each shows a material, changes one value, and shows it again.

import {
	ClusteredLightContainer,
	Color3,
	DefaultRenderingPipeline,
	DirectionalLight,
	FreeCamera,
	HemisphericLight,
	Material,
	MeshBuilder,
	PointLight,
	RawTexture,
	Scene,
	SetPropertyByPath,
	ShadowGenerator,
	Vector2,
	Vector3,
} from "korvale";
import { compareImages, openTestEngine, type TestEngine } from "../../korvale/src/draw/testEngine.page.ts";
import * as materials from "./index.ts";

const [width, height] = [64, 48];
let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	// When no engine opens, the earlier one stays in place, and false tells the caller so.
	testEngine = opened ?? testEngine;
	return opened !== null;
}

/**
 * Kind follows from the exports of the index, so makeMaterial can build a material from its name
 * alone.
 */
const types = { ...materials };
type Kind = keyof typeof types;

function makeScene(): Scene {
	const scene = new Scene(testEngine.engine);
	// Time must not move a material between two reads, or tryCase would count that as a change.
	// findStanding turns this off again.
	scene.isStill = true;
	new FreeCamera("camera", new Vector3(0, 0.6, -3), scene).setTarget(Vector3.Zero());
	new HemisphericLight("sky", new Vector3(0, 1, 0), scene).intensity = 0.3;
	// Must stay the second light: other functions here reach the sun as scene.lights[1].
	new DirectionalLight("sun", new Vector3(-0.6, -1, 1), scene);
	return scene;
}

/** A chequered texture in two colours. */
function squares(scene: Scene, one = [255, 120, 60, 255], other = [30, 60, 200, 255]): RawTexture {
	// Adding the row number shifts the pattern by one pixel a row. Pixel 0 gives 0 and takes the
	// second colour; pixel 8, right below it, gives 8 + 1 = 9 and takes the first.
	const pixels = new Uint8Array(Array.from({ length: 64 }, (_, index) => ((index + (index >> 3)) % 2 ? one : other)).flat());
	return new RawTexture(pixels, 8, 8, scene);
}

/**
 * As normals, the two colours lean to opposite sides: red 220 stands for about 0.73 along x, red
 * 50 for about -0.61.
 */
const normalMap = (scene: Scene) => squares(scene, [220, 60, 200, 255], [50, 190, 200, 255]);

function makeMaterial(kind: Kind, scene: Scene): Material {
	const material = new types[kind]("material", scene);
	// Water and lava get a ground with subdivisions, the others a sphere, which shows them from
	// many directions.
	const isFlat = kind === "WaterMaterial" || kind === "LavaMaterial";
	const mesh = isFlat
		? MeshBuilder.CreateGround("mesh", { width: 6, height: 6, subdivisions: 8 }, scene)
		: MeshBuilder.CreateSphere("mesh", { diameter: 2, segments: 12 }, scene);
	mesh.material = material;
	if (kind === "WaterMaterial") {
		(scene.lights[1] as DirectionalLight).direction = new Vector3(0, -0.25, -1); // so that it mirrors in the water
	}
	return material;
}

type Prepare = Record<string, unknown>;
/**
 * Holds a recipe, not a texture: a texture belongs to a scene, and the lists below are made before
 * there is one.
 */
const texture = (make = squares) => ({ make });
type Made = ReturnType<typeof texture>;

function give(material: Material, path: string, value: unknown): void {
	const made = value as Made | null;
	// Recipes become textures in the scene of the material; other values pass as they are. The
	// check for null comes first because typeof null is "object", and "in" would throw on it.
	// Paths may lead into a value, as "gridOffset.x" does.
	SetPropertyByPath(material, path, made && typeof made === "object" && "make" in made ? made.make(material.getScene()) : value);
}

/**
 * Without waves, the bump texture is what is left to shape the water.
 */
const ripples: Prepare = { bumpTexture: texture(normalMap), waveHeight: 0, waveLength: 1 };
const separate: Prepare = { ...ripples, fresnelSeparate: true };

/** One row a value: path, new value, and what must be set for it to show. */
const cases: Partial<Record<Kind, [path: string, to: unknown, before?: Prepare][]>> = {
	SkyMaterial: [
		["inclination", 0.1],
		["azimuth", 0.75],
		["luminance", 0.3],
		["turbidity", 60],
		["rayleigh", 0],
		["mieCoefficient", 0.5],
		["mieDirectionalG", 0.2, { mieCoefficient: 0.5 }],
		["sunPosition", new Vector3(0, 0.1, 1), { useSunPosition: true }],
	],
	GridMaterial: [
		["gridOffset.x", 0.1, { gridRatio: 0.3 }],
		["gridRatio", 0.2, { gridRatio: 0.5 }],
		["majorUnitFrequency", 2, { gridRatio: 0.2 }],
		["minorUnitVisibility", 1, { gridRatio: 0.3 }],
		["gridVisibility", 0, { gridRatio: 0.3 }],
		["opacity", 0.2, { mainColor: new Color3(1, 1, 0) }],
		["preMultiplyAlpha", true, { mainColor: new Color3(1, 1, 0), opacity: 0.5 }],
		["mainColor.r", 1],
		["lineColor.r", 1, { gridRatio: 0.3, minorUnitVisibility: 1 }],
	],
	NormalMaterial: [
		["diffuseColor.r", 0],
		["diffuseTexture", texture()],
	],
	GradientMaterial: [
		["topColor.g", 1],
		["bottomColor.g", 1],
		["topColorAlpha", 0.2],
		["bottomColorAlpha", 0.2],
		["scale", -1],
		["offset", 0.5],
		["smoothness", 0.1],
		["disableLighting", true],
		["alpha", 0.3],
	],
	CellMaterial: [
		["computeHighLevel", false],
		["diffuseColor.g", 0],
		["diffuseTexture", texture()],
		["disableLighting", true],
		["alpha", 0.3],
	],
	TriPlanarMaterial: [
		["tileSize", 3, { diffuseTextureZ: texture() }],
		["diffuseColor.g", 0],
		...["diffuseTextureX", "diffuseTextureY", "diffuseTextureZ"].map((name): [string, unknown] => [name, texture()]),
		...["normalTextureX", "normalTextureY", "normalTextureZ"].map((name): [string, unknown] => [name, texture(normalMap)]),
		["disableLighting", true],
	],
	LavaMaterial: [
		["diffuseTexture", texture()],
		["noiseTexture", texture()],
		["fogDensity", 1],
		["fogColor.b", 1, { fogDensity: 1 }],
		["unlit", true],
		["disableLighting", true],
	],
	FireMaterial: [
		["diffuseTexture", texture()],
		["distortionTexture", texture(normalMap)],
		["opacityTexture", texture()],
	],
	WaterMaterial: [
		["bumpTexture", texture(normalMap), { waveLength: 1 }],
		["bumpHeight", 2, ripples],
		["waterColor.r", 1],
		["colorBlendFactor", 1],
		["waterColor2.g", 1, { ...separate, colorBlendFactor2: 1 }],
		["colorBlendFactor2", 1, separate],
		["diffuseColor.g", 0],
		["specularColor", new Color3(0, 0, 0), ripples],
		["waveLength", 0.3, ripples],
		["waveHeight", 1, { waveCount: 10 }],
		["waveCount", 30, { waveHeight: 0.2 }],
		["bumpSuperimpose", true, ripples],
		["fresnelSeparate", true, { colorBlendFactor2: 1, waterColor2: new Color3(1, 0, 0) }],
		["bumpAffectsReflection", true, ripples],
		["disableLighting", true],
	],
};

/**
 * Flattens the lists to rows with names such as "GridMaterial gridRatio". tryCase finds a row by
 * that name, so a path may appear once per kind: of two equal ones, the second would never run.
 */
const rows = Object.entries(cases).flatMap(([kind, list]) =>
	list.map(([path, to, before = {}]) => ({ name: `${kind} ${path}`, kind: kind as Kind, path, to, before })),
);

/**
 * Names stand in for the rows, whose texture recipes hold functions that could not be passed on as
 * plain data.
 */
export const caseNames = (): string[] => rows.map(({ name }) => name);

/** How much the image differs after the change, without one, and with a material read from the record of this one. */
export async function tryCase(name: string): Promise<{ changed: number; still: number; reread: number }> {
	// An unknown name throws here, as there is no row to take apart.
	const { kind, path, to, before } = rows.find((row) => row.name === name)!;
	const scene = makeScene();
	const material = makeMaterial(kind, scene);
	// What the case needs is set before the first image, so that the difference measures the new
	// value alone. A row may even set its own path here: gridRatio starts from 0.5 and goes to
	// 0.2.
	for (const [property, value] of Object.entries(before)) {
		give(material, property, value);
	}
	const first = await testEngine.read(scene);
	// Nothing changes between these two reads; a difference means that the image is not steady by
	// itself.
	const again = await testEngine.read(scene);
	give(material, path, to);
	const changed = await testEngine.read(scene);
	const hasTexture = material.getActiveTextures().length > 0; // which these were made of numbers and have no file
	// With a texture the material stands in for its own copy, and the last image merely repeats
	// the one before. Otherwise structuredClone makes sure that the record is plain data, since it
	// throws on functions.
	const copy = hasTexture ? material : Material.Parse(structuredClone(material.serialize()), scene)!;
	// makeScene adds no meshes, so the first one is that of makeMaterial.
	scene.meshes[0]!.material = copy;
	const reread = await testEngine.read(scene);
	scene.dispose();
	// The reread image is compared with the changed one, not the first: the new value has to
	// survive, not the default.
	return { changed: compareImages(first, changed), still: compareImages(first, again), reread: compareImages(changed, reread) };
}

/** Kinds that stand still while frames run, although they should flow; each by its own speed. */
export async function findStanding(): Promise<string[]> {
	// Each row names the speed to test and what must be set for its motion to show.
	const speeds: [Kind, string, Prepare?][] = [
		["LavaMaterial", "speed"],
		["LavaMaterial", "movingSpeed"],
		["LavaMaterial", "lowFrequencySpeed"],
		["FireMaterial", "speed"],
		["WaterMaterial", "windForce", { ...ripples, bumpHeight: 2, windDirection: new Vector2(1, 0) }],
		["WaterMaterial", "waveSpeed", { waveHeight: 1, windForce: 0 }],
	];
	const standing: string[] = [];
	for (const [kind, speed, before = {}] of speeds) {
		const scene = makeScene();
		scene.isStill = false;
		const material = makeMaterial(kind, scene);
		for (const [property, value] of Object.entries(before)) {
			give(material, property, value);
		}
		for (const [other, name] of speeds) {
			if (other === kind) {
				// Silences the other speeds of the same kind, so that none of them can move the
				// image in place of the tested one. This runs after the preparation and overrides
				// it: windForce, for one, becomes 40 or 0 here.
				give(material, name, name === speed ? 40 : 0);
			}
		}
		let first: Uint8ClampedArray | undefined;
		let flows = false;
		// Some take a second to be seen to move.
		for (let frame = 0; frame < 50 && !flows; frame++) {
			testEngine.engine.beginFrame();
			const pixels = await testEngine.read(scene);
			testEngine.engine.endFrame();
			// The first frame is compared with itself; later ones are compared with it too, not
			// with their predecessor, so slow motion adds up.
			first ??= pixels;
			flows = compareImages(first, pixels) >= 0.2;
			// Lets time pass between frames: 50 waits of 60 ms give a slow material about three
			// seconds.
			await new Promise((resolve) => setTimeout(resolve, 60));
		}
		scene.dispose();
		if (!flows) {
			standing.push(`${kind} ${speed}`);
		}
	}
	return standing;
}

/** Two spheres with materials of one kind and other colours; gives a pixel of each. */
export async function shareShader(): Promise<number[][]> {
	const scene = makeScene();
	for (const [index, color] of [new Color3(1, 0, 0), new Color3(0, 0, 1)].entries()) {
		const ball = MeshBuilder.CreateSphere("ball", { diameter: 1 }, scene);
		// Puts the spheres at x -0.8 and 0.8, so that with a diameter of 1 they do not touch.
		ball.position.x = index * 1.6 - 0.8;
		// Both materials return the same customShader object, so the colour has to come from each
		// material's own values.
		const material = new materials.CellMaterial("material", scene);
		material.diffuseColor = color;
		ball.material = material;
	}
	const pixels = await testEngine.read(scene);
	scene.dispose();
	return [0.27, 0.73].map((share) => {
		// Four bytes a pixel, in the middle row: a share of 0.27 gives column 17, so (24 * 64 +
		// 17) * 4 = 6212.
		const at = ((height >> 1) * width + Math.round(width * share)) * 4;
		return [...pixels.slice(at, at + 3)];
	});
}

/** A red box beside the middle stands above still water. Gives the middles of what is red in the water, and of a box that hangs below. */
export async function mirrorBox(): Promise<{ seen: number[]; expected: number[]; after: number; reread: boolean }> {
	const scene = makeScene();
	const box = MeshBuilder.CreateBox("box", { size: 0.5 }, scene);
	const red = new materials.GradientMaterial("red", scene);
	// One colour without lighting keeps the box plainly red from all sides, as findRed needs.
	Object.assign(red, { topColor: new Color3(1, 0, 0), bottomColor: new Color3(1, 0, 0), disableLighting: true });
	box.material = red;
	box.position.set(-0.8, -0.4, 1);
	const findRed = async () => {
		const pixels = await testEngine.read(scene);
		const found: [number, number][] = [];
		for (let at = 0; at < pixels.length; at += 4) {
			const y = Math.floor(at / 4 / width);
			// Red must lead green and blue by more than 30. Rows 25 to 47 count, where the water
			// lies; the box above it shows higher up and stays out.
			if (pixels[at]! > pixels[at + 1]! + 30 && pixels[at]! > pixels[at + 2]! + 30 && y > height / 2) {
				found.push([(at / 4) % width, y]);
			}
		}
		// Averages x, then y. Without any red pixel this is 0 / 0, and the NaN is what tells that
		// nothing was found.
		return [0, 1].map((axis) => found.reduce((sum, point) => sum + point[axis]!, 0) / found.length);
	};
	// At y -0.4 the box hangs where the mirror image of a box at 0.4 belongs, with the water at 0.
	// This has to be read before the water is made, which would cover it.
	const expected = await findRed();
	box.position.y = 0.4;
	const water = makeMaterial("WaterMaterial", scene) as materials.WaterMaterial;
	give(water, "bumpTexture", texture(normalMap));
	// Waves, bumps and wind would bend the mirror image and move its middle.
	Object.assign(water, { waveHeight: 0, bumpHeight: 0, windForce: 0, colorBlendFactor: 0, diffuseColor: new Color3(0, 0, 0) });
	water.addToRenderList(box);
	const seen = await findRed();
	// The record has to be taken while the box is still in the list, or the copy could not have
	// it.
	const copy = Material.Parse(water.serialize(), scene, "") as materials.WaterMaterial;
	water.removeFromRenderList(box);
	const [after] = await findRed();
	const reread = copy.reflectionTexture?.renderList?.includes(box) ?? false;
	scene.dispose();
	return { seen, expected, after: after!, reread };
}

/** How much a scene with shadows and a mirror changes when a clustered light comes that gives no light. */
export async function addClusteredLight(): Promise<number> {
	const scene = makeScene();
	const box = MeshBuilder.CreateBox("box", { size: 0.5 }, scene);
	const wall = MeshBuilder.CreatePlane("wall", { size: 3 }, scene);
	wall.position.z = 1;
	wall.receiveShadows = true;
	new ShadowGenerator(256, scene.lights[1]!).addShadowCaster(box);
	(makeMaterial("WaterMaterial", scene) as materials.WaterMaterial).addToRenderList(box);
	// The ground of the water is the newest mesh. It goes down, below the box, which reaches to
	// -0.25.
	scene.meshes.at(-1)!.position.y = -1;
	// Has to follow makeMaterial, which turns the sun for the water. From the box at the origin,
	// this direction meets the wall at (0.5, -0.2, 1), so the shadow falls on it.
	(scene.lights[1] as DirectionalLight).direction = new Vector3(0.5, -0.2, 1);
	const before = await testEngine.read(scene);
	const lamp = new PointLight("lamp", new Vector3(0, 1, 0), scene);
	// Without light of its own, the lamp can change the image just by being there.
	lamp.intensity = 0;
	new ClusteredLightContainer("container", [lamp], scene);
	const after = await testEngine.read(scene);
	scene.dispose();
	return compareImages(before, after);
}

/** By how much a "Glow Layer" changes the image of each kind. */
export async function spreadGlow(): Promise<Partial<Record<Kind, number>>> {
	const added: Partial<Record<Kind, number>> = {};
	for (const kind of ["FireMaterial", "LavaMaterial", "CellMaterial"] as const) {
		const scene = makeScene();
		makeMaterial(kind, scene);
		// The pipeline is there for both images, so that the difference comes from the glow layer
		// and not from the pipeline's other work.
		const pipeline = new DefaultRenderingPipeline("DefaultRenderingPipeline", true, scene, scene.cameras);
		const before = await testEngine.read(scene);
		pipeline.glowLayerEnabled = true;
		added[kind] = compareImages(before, await testEngine.read(scene));
		scene.dispose();
	}
	return added;
}

/** Average brightness of the left and the right half. */
function weighHalves(pixels: Uint8ClampedArray): [number, number] {
	const sums: [number, number] = [0, 0];
	for (let at = 0; at < pixels.length; at += 4) {
		const half = (at / 4) % width < width / 2 ? 0 : 1;
		// Two halves share the pixels, at four bytes each: 64 * 48 * 4 / 8 = 1536 pixels a half.
		// Dividing as it adds leaves an average from 0 to 255.
		sums[half] += (pixels[at]! + pixels[at + 1]! + pixels[at + 2]!) / 3 / (pixels.length / 8);
	}
	return sums;
}

/** The sun stands behind the camera, to its left; and where it looks, to the left and to the right. */
export async function findSun(): Promise<[number, number][]> {
	const scene = makeScene();
	// The camera stands inside the box and sees the back of its faces, which culling would drop.
	const sky = Object.assign(new materials.SkyMaterial("sky", scene), { useSunPosition: true, backFaceCulling: false });
	MeshBuilder.CreateBox("sky", { size: 100 }, scene).material = sky;
	// Looks slightly upwards, towards the height where the sun will stand.
	(scene.activeCamera as FreeCamera).setTarget(new Vector3(0, 0.9, 0));
	const halves: [number, number][] = [];
	for (const [x, z] of [
		[-0.3, -1],
		[-0.3, 1],
		[0.3, 1],
	] as const) {
		// The order of the results is the order of these positions; the test takes them apart as
		// behind, left and right.
		sky.sunPosition = new Vector3(x, 0.15, z);
		halves.push(weighHalves(await testEngine.read(scene)));
	}
	scene.dispose();
	return halves;
}

/** Brightness of a wall whose normal map leans towards the light, and of the same wall upside down. */
export async function flipNormalMap(): Promise<number[]> {
	const scene = makeScene();
	// Light travels level towards negative x, so it comes from the right.
	(scene.lights[1] as DirectionalLight).direction = new Vector3(-1, 0, 1);
	const wall = MeshBuilder.CreatePlane("wall", { size: 10 }, scene);
	// Two equal colours make an even map. Red 220 leans the normal about 0.73 to positive x,
	// towards the light, and green 128 leaves it almost level.
	const leaning = squares(scene, [220, 128, 200, 255], [220, 128, 200, 255]);
	wall.material = Object.assign(new materials.TriPlanarMaterial("wall", scene), { normalTextureZ: leaning });
	const upright = weighHalves(await testEngine.read(scene))[0];
	// Half a turn points the lean away from the light, so the wall must get darker if the normals
	// turn with it.
	wall.rotation.z = Math.PI;
	const turned = weighHalves(await testEngine.read(scene))[0];
	scene.dispose();
	return [upright, turned];
}
