// One small scene for each question that defaultPipeline.page.test.ts asks. Regions are parts of the image, from 0 to 1.

import {
	Color3,
	Color4,
	ColorGradingTexture,
	DefaultRenderingPipeline,
	DirectionalLight,
	FreeCamera,
	type ImageProcessing,
	type Mesh,
	MeshBuilder,
	PBRMaterial,
	RawTexture,
	Scene,
	SetPropertyByPath,
	StandardMaterial,
	Texture,
	Vector3,
} from "../../../index.ts";
import { openTestEngine, type TestEngine } from "../../testEngine.page.ts";

const [width, height] = [128, 96];

let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	if (opened) {
		testEngine = opened;
	}
	return opened !== null;
}

type Pixels = Uint8ClampedArray;
type Color = [red: number, green: number, blue: number];

const pixelAt = (pixels: Pixels, x: number, y: number): Color => {
	const at = (Math.floor(y * height) * width + Math.floor(x * width)) * 4;
	return [pixels[at]!, pixels[at + 1]!, pixels[at + 2]!];
};

/** The same, away from all edges: those are rougher without the antialiasing of the canvas. */
function differenceOfAreas(a: Pixels, b: Pixels): number {
	const isFlat = (at: number) => [4, -4, width * 4, -width * 4].every((step) => Math.abs((a[at + step] ?? a[at]!) - a[at]!) < 4);
	return a.reduce((max, value, at) => (isFlat(at) ? Math.max(max, Math.abs(value - b[at]!)) : max), 0);
}

const difference = (a: Pixels, b: Pixels): number => a.reduce((max, value, index) => Math.max(max, Math.abs(value - b[index]!)), 0);

interface Set {
	scene: Scene;
	camera: FreeCamera;
	/** The pipeline's values for this one image; nothing: it is off. */
	shoot(values?: Record<string, unknown>): Promise<Pixels>;
}

/** The camera stands 5 units before the origin and sees 4 units from top to bottom there. */
function openSet(): Set {
	const scene = new Scene(testEngine.engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -5), scene);
	camera.fov = 2 * Math.atan(2 / 5);
	camera.minZ = 0.1;
	camera.maxZ = 100;
	return {
		scene,
		camera,
		async shoot(values) {
			const pipeline = values && new DefaultRenderingPipeline("DefaultRenderingPipeline", true, scene, [camera]);
			for (const [path, value] of Object.entries(values ?? {})) {
				SetPropertyByPath(pipeline!, path, value);
			}
			const pixels = await testEngine.read(scene);
			pipeline?.dispose();
			return pixels;
		},
	};
}

function makeUnlit(mesh: Mesh, color: Color3 | Texture | RawTexture, brightness = 1): Mesh {
	const material = new PBRMaterial(mesh.name, mesh.getScene());
	material.unlit = true;
	if (color instanceof Color3) {
		material.albedoColor = color.scale(brightness);
	} else {
		color.level = brightness;
		material.albedoTexture = color;
	}
	mesh.material = material;
	return mesh;
}

/** A texture over the whole view, from `from` on the left to `to` on the right. */
function ramp(scene: Scene, from: Color, to: Color, brightness = 1): Mesh {
	const pixels = new Uint8Array(
		Array.from({ length: 256 }, (_, x) => [...from.map((value, part) => value + ((to[part]! - value) * x) / 255), 255]).flat(),
	);
	const texture = new RawTexture(pixels, 256, 1, scene);
	texture.gammaSpace = true;
	texture.wrapU = texture.wrapV = Texture.CLAMP_ADDRESSMODE;
	const wall = MeshBuilder.CreatePlane("ramp", { width: (4.1 * width) / height, height: 4.1 }, scene);
	return makeUnlit(wall, texture, brightness);
}

const end = (scene: Scene) => scene.dispose();

/** Greys, fog, a transparent box and background, with the pipeline and without it. */
export async function addNothing(): Promise<number> {
	const { scene, shoot } = openSet();
	scene.clearColor = new Color4(0.2, 0.4, 0.6, 1);
	scene.fogMode = Scene.FOGMODE_LINEAR;
	[scene.fogStart, scene.fogEnd] = [3, 20];
	new DirectionalLight("sun", new Vector3(-0.6, -1, 1), scene);
	const sphere = MeshBuilder.CreateSphere("ball", { diameter: 2 }, scene);
	const matte = new StandardMaterial("grey", scene);
	// A highlight brighter than white shows through the transparent box, and rightly so.
	matte.specularColor = Color3.Black();
	sphere.material = matte;
	const transparentBox = MeshBuilder.CreateBox("glass", { size: 1.5 }, scene);
	transparentBox.position.set(0.6, 0, -1.5);
	const material = new PBRMaterial("glass", scene);
	material.alpha = 0.4;
	material.transparencyMode = PBRMaterial.MATERIAL_ALPHABLEND;
	transparentBox.material = material;
	const maxValue = differenceOfAreas(await shoot(), await shoot({}));
	end(scene);
	return maxValue;
}

/** The middle of a ramp that reaches far beyond white, by what was set. */
export async function developRamp(): Promise<Record<string, Color>> {
	const { scene, shoot } = openSet();
	ramp(scene, [0, 0, 0], [255, 255, 255], 3);
	const results: Record<string, Color> = {};
	const settings: Record<string, Record<string, unknown>> = {
		plain: {},
		darker: { "imageProcessing.exposure": 0.5 },
		brighter: { "imageProcessing.exposure": 1.5 },
		flatter: { "imageProcessing.contrast": 0.5 },
		steeper: { "imageProcessing.contrast": 1.5 },
	};
	for (const type of [0, 1, 2, 3]) {
		settings[`tones ${type}`] = { "imageProcessing.toneMappingEnabled": true, "imageProcessing.toneMappingType": type };
	}
	for (const [name, values] of Object.entries(settings)) {
		results[name] = pixelAt(await shoot(values), 0.4, 0.5);
	}
	end(scene);
	return results;
}

/** Columns of a dark ramp whose pixels aren't all alike. */
export async function dither(): Promise<{ without: number; with: number }> {
	const { scene, shoot } = openSet();
	ramp(scene, [0, 0, 0], [12, 12, 12]);
	const countMixed = (pixels: Pixels) =>
		Array.from({ length: width }, (_, x) => x).filter((x) => {
			const column = Array.from({ length: height }, (_, y) => pixels[(y * width + x) * 4]!);
			return new Set(column).size > 1;
		}).length;
	const without = countMixed(await shoot({}));
	const result = { without, with: countMixed(await shoot({ "imageProcessing.ditheringEnabled": true })) };
	end(scene);
	return result;
}

const textUrl = (text: string) => URL.createObjectURL(new Blob([text]));

/** A lookup table that swaps red and blue. */
function swapTable(): string {
	const steps = [0, 341, 682, 1023];
	const rows = steps.flatMap((red) => steps.flatMap((green) => steps.map((blue) => `${blue} ${green} ${red}`)));
	return textUrl([steps.join(" "), ...rows].join("\n"));
}

/** Slices of a cube side by side, which give the negative of each colour. */
async function negativeStrip(): Promise<string> {
	const size = 16;
	const canvas = new OffscreenCanvas(size * size, size);
	const context = canvas.getContext("2d")!;
	const image = context.createImageData(size * size, size);
	for (let y = 0; y < size; y++) {
		for (let x = 0; x < size * size; x++) {
			const [red, green, blue] = [x % size, Math.floor(x / size), y].map((value) => 255 - (value / (size - 1)) * 255);
			image.data.set([red!, green!, blue!, 255], (y * size * size + x) * 4);
		}
	}
	context.putImageData(image, 0, 0);
	return URL.createObjectURL(await canvas.convertToBlob({ type: "image/png" }));
}

/** An orange wall, seen through lookup tables. */
export async function grade(): Promise<Record<string, Color>> {
	const { scene, shoot } = openSet();
	ramp(scene, [220, 120, 20], [220, 120, 20]);
	const table = new ColorGradingTexture(swapTable(), scene);
	const strip = new Texture(await negativeStrip(), scene, { noMipmap: true });
	while (!table.isReady() || !strip.isReady()) {
		await new Promise((resolve) => setTimeout(resolve, 10));
	}
	const grading = (texture: unknown, isGreen = true) => ({
		"imageProcessing.colorGradingEnabled": true,
		"imageProcessing.colorGradingTexture": texture,
		"imageProcessing.imageProcessingConfiguration.colorGradingWithGreenDepth": isGreen,
	});
	const at = async (values: Record<string, unknown>) => pixelAt(await shoot(values), 0.5, 0.5);
	const results = {
		plain: await at({}),
		table: await at(grading(table)),
		strip: await at(grading(strip)),
		otherDepth: await at(grading(strip, false)),
	};
	table.level = 0.5;
	const half = await at(grading(table));
	end(scene);
	return { ...results, half };
}

/** How colourful the dark, the middle and the bright part of a red ramp are when one band loses its colour. */
export async function takeColorFromBands(): Promise<Record<string, number[]>> {
	const { scene, shoot } = openSet();
	ramp(scene, [30, 10, 10], [255, 225, 225]);
	const results: Record<string, number[]> = {};
	for (const band of ["global", "shadows", "midtones", "highlights"]) {
		const pixels = await shoot({
			"imageProcessing.colorCurvesEnabled": true,
			[`imageProcessing.colorCurves.${band}Saturation`]: -100,
		});
		results[band] = [0.1, 0.46, 0.95].map((x) => {
			const [red, green] = pixelAt(pixels, x, 0.5);
			return red - green;
		});
	}
	end(scene);
	return results;
}

/** Brightness beside an emissive, a lit and a dark box, in this order, with different effects. */
export async function glow(): Promise<Record<string, number[]>> {
	const { scene, shoot } = openSet();
	new DirectionalLight("sun", new Vector3(0, 0, 1), scene);
	const box = (x: number, prepare: (material: StandardMaterial) => void) => {
		const mesh = MeshBuilder.CreateBox("box", { size: 0.8 }, scene);
		mesh.position.x = x;
		const material = new StandardMaterial("box", scene);
		material.specularColor = Color3.Black();
		prepare(material);
		mesh.material = material;
	};
	box(-1.7, (material) => {
		material.diffuseColor = Color3.Black();
		material.emissiveColor = Color3.White();
	});
	box(0, (material) => {
		material.diffuseColor = Color3.White();
	});
	box(1.7, (material) => {
		material.diffuseColor = new Color3(0.2, 0.2, 0.2);
	});
	const above = (pixels: Pixels) => [-1.7, 0, 1.7].map((x) => pixelAt(pixels, 0.5 + x / ((4 * width) / height), 0.36)[1]);
	const bloom = { bloomEnabled: true, bloomWeight: 1, bloomThreshold: 0.5, bloomKernel: 64 };
	const results = {
		none: above(await shoot({})),
		bloom: above(await shoot(bloom)),
		wide: above(await shoot({ ...bloom, bloomKernel: 200 })),
		highThreshold: above(await shoot({ ...bloom, bloomThreshold: 2 })),
		glowLayer: above(await shoot({ glowLayerEnabled: true, "glowLayer.blurKernelSize": 64, "glowLayer.intensity": 2 })),
	};
	end(scene);
	return results;
}

/** Brightness beside a box that gives off light: alone, behind a wall, and in deep fog. */
export async function hideGlow(alpha: number): Promise<Record<string, number>> {
	const { scene, shoot } = openSet();
	const material = new StandardMaterial("neon", scene);
	Object.assign(material, { diffuseColor: Color3.Black(), emissiveColor: Color3.White(), alpha });
	MeshBuilder.CreateBox("neon", { size: 0.8 }, scene).material = material;
	const layer = { glowLayerEnabled: true, "glowLayer.blurKernelSize": 64, "glowLayer.intensity": 2 };
	const above = async (values?: object) => pixelAt(await shoot({ ...values }), 0.5, 0.36)[1];
	const [none, alone] = [await above(), await above(layer)];
	const wall = makeUnlit(MeshBuilder.CreatePlane("wall", { size: 1 }, scene), Color3.Black());
	wall.position.z = -1;
	const hidden = await above(layer);
	wall.dispose();
	Object.assign(scene, { fogMode: Scene.FOGMODE_LINEAR, fogStart: 0, fogEnd: 1, fogColor: Color3.White() });
	const fogged = await above(layer);
	end(scene);
	return { none, alone, hidden, fogged };
}

/** A grey wall with a darker half: values beside the edge, and how many pixels differ between frames in a row. */
export async function sharpenAndGrain() {
	const { scene, shoot } = openSet();
	ramp(scene, [100, 100, 100], [100, 100, 100]);
	const half = makeUnlit(MeshBuilder.CreatePlane("half", { size: 4 }, scene), new Color3(0.5, 0.5, 0.5));
	half.position.set(2, 0, -0.01);
	const contrast = (pixels: Pixels) => Math.abs(pixelAt(pixels, 0.5 + 0.5 / width, 0.5)[0] - pixelAt(pixels, 0.5 - 0.5 / width, 0.5)[0]);
	const plain = contrast(await shoot({}));
	const sharpened = contrast(await shoot({ sharpenEnabled: true, "sharpen.edgeAmount": 0.8 }));
	const grain = { grainEnabled: true, "grain.intensity": 40 };
	const still = difference(await shoot(grain), await shoot(grain));
	const noise = difference(await shoot({}), await shoot(grain));
	const animated = { ...grain, "grain.animated": true };
	const moving = difference(await shoot(animated), await shoot(animated));
	end(scene);
	return { plain, sharpened, still, noise, moving };
}

/** How steep the edges of three posts are, near to far: 255 is perfectly sharp. */
export async function focus(): Promise<Record<string, number[]>> {
	const { scene, shoot } = openSet();
	const posts = [-3, 0, 12].map((z, index) => {
		const share = (index - 1) * 0.3;
		const distance = 5 + z;
		const post = makeUnlit(MeshBuilder.CreatePlane("post", { width: distance * 0.1, height: distance * 0.9 }, scene), Color3.White());
		post.position.set(((share * 4 * width) / height / 5) * distance, 0, z);
		return 0.5 + share;
	});
	const steepness = (pixels: Pixels) =>
		posts.map((middle) => {
			const row = Array.from({ length: 24 }, (_, x) => pixelAt(pixels, middle + (x - 12) / width, 0.5)[0]);
			return Math.max(...row.slice(1).map((srgb, index) => Math.abs(srgb - row[index]!)));
		});
	const lens = { depthOfFieldEnabled: true, depthOfFieldBlurLevel: 2, "depthOfField.lensSize": 60, "depthOfField.focalLength": 50 };
	const results = {
		middle: steepness(await shoot({ ...lens, "depthOfField.fStop": 0.4, "depthOfField.focusDistance": 5000 })),
		near: steepness(await shoot({ ...lens, "depthOfField.fStop": 0.4, "depthOfField.focusDistance": 2000 })),
		smallHole: steepness(await shoot({ ...lens, "depthOfField.fStop": 8, "depthOfField.focusDistance": 5000 })),
	};
	end(scene);
	return results;
}

/** Middle and corner of a white wall, and what became of white lines on black with four settings. */
export async function bendAndDarken() {
	const { scene, shoot } = openSet();
	const wall = ramp(scene, [255, 255, 255], [255, 255, 255]);
	const vignette = await shoot({
		"imageProcessing.vignetteEnabled": true,
		"imageProcessing.vignetteWeight": 3,
		"imageProcessing.vignetteColor": new Color4(1, 0, 0, 1),
	});
	const corners = { middle: pixelAt(vignette, 0.5, 0.5), corner: pixelAt(vignette, 0.01, 0.01) };
	wall.dispose();
	for (const x of [0.2, 1.8]) {
		const line = makeUnlit(MeshBuilder.CreatePlane("line", { width: 0.25, height: 4 }, scene), Color3.White());
		line.position.x = x;
	}
	/** Pixels of the middle row where red and blue differ, left and right. */
	const fringes = (pixels: Pixels) => {
		const isFringe = (x: number) => {
			const [red, , blue] = pixelAt(pixels, x / width, 0.5);
			return Math.abs(red - blue) > 60;
		};
		const columns = Array.from({ length: width }, (_, x) => x).filter(isFringe);
		return [columns.filter((x) => x < width * 0.7).length, columns.filter((x) => x >= width * 0.7).length];
	};
	const aberration = { chromaticAberrationEnabled: true, "chromaticAberration.aberrationAmount": 4 };
	const results = {
		...corners,
		none: fringes(await shoot({})),
		outwards: fringes(await shoot({ ...aberration, "chromaticAberration.radialIntensity": 2 })),
		even: fringes(await shoot({ ...aberration, "chromaticAberration.radialIntensity": 0, "chromaticAberration.direction.x": 1 })),
		upwards: fringes(await shoot({ ...aberration, "chromaticAberration.direction.y": 1 })),
	};
	end(scene);
	return results;
}

/** Values between black and white along a slanted edge. */
export async function smoothEdges(): Promise<{ rough: number; smooth: number; sampled: number }> {
	const { scene, shoot } = openSet();
	const wall = makeUnlit(MeshBuilder.CreatePlane("wall", { size: 3 }, scene), Color3.White());
	wall.rotation.z = 0.2;
	const countBetween = (pixels: Pixels) => pixels.filter((value, index) => index % 4 === 0 && value > 20 && value < 235).length;
	const rough = countBetween(await shoot({}));
	const smooth = countBetween(await shoot({ fxaaEnabled: true }));
	// Blurred by depth as well: what lies behind the edge is still told from it.
	const lens = { depthOfFieldEnabled: true, "depthOfField.fStop": 1000 };
	const result = { rough, smooth, sampled: countBetween(await shoot({ samples: 4, ...lens })) };
	end(scene);
	return result;
}

/** Any of these may be typed into a field. Gives the values after which the plain image didn't come back, or is broken. */
export async function tryWildValues(): Promise<string[]> {
	const { scene, camera } = openSet();
	ramp(scene, [0, 0, 0], [255, 255, 255]);
	const pipeline = new DefaultRenderingPipeline("DefaultRenderingPipeline", true, scene, [camera]);
	for (const key of ["bloom", "sharpen", "grain", "depthOfField", "chromaticAberration", "glowLayer"] as const) {
		pipeline[`${key}Enabled`] = true;
	}
	const processing = pipeline.imageProcessing as ImageProcessing;
	processing.vignetteEnabled = processing.toneMappingEnabled = processing.colorCurvesEnabled = true;
	const before = await testEngine.read(scene);
	const wrong: string[] = [];
	const holders = { pipeline, ...pipeline, processing, curves: processing.colorCurves!, glow: pipeline.glowLayer! };
	for (const [holderName, holder] of Object.entries(holders)) {
		if (typeof holder !== "object") {
			continue;
		}
		const values = holder as unknown as Record<string, unknown>;
		for (const [name, value] of Object.entries(values)) {
			if (typeof value !== "number" || name === "samples") {
				continue;
			}
			for (const wild of [0, -1, 1_000_000]) {
				values[name] = wild;
				await testEngine.read(scene);
			}
			values[name] = value;
			if (difference(before, await testEngine.read(scene)) > 0) {
				wrong.push(`${holderName}.${name}`);
			}
		}
	}
	end(scene);
	return wrong;
}
