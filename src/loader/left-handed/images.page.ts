// A model drawn as its loader leaves it, below a root that mirrors it, and again once the mirror has moved into its data.

import { Engine, FileReading, FreeCamera, ImportMeshAsync, Scene, SpotLight, Vector3 } from "korvale";
import "korvale-loaders";
import { convertGltfToLeftHanded } from "./convert.ts";

const size = 96;

/**
 * `btoa` takes text with one character for each byte, so binary data is first turned into such a
 * string.
 */
const toDataUrl = (bytes: ArrayBuffer | string, type: string) =>
	`data:${type};base64,${btoa(typeof bytes === "string" ? bytes : String.fromCharCode(...new Uint8Array(bytes)))}`;

/** Its halves lean to the right and upwards. */
function makeNormalMap(): string {
	const canvas = document.createElement("canvas");
	canvas.width = canvas.height = 16;
	const context = canvas.getContext("2d")!;
	// Colours from 0 to 255 stand for -1 to 1, so 220 is a lean of about 0.73 and 128 is nearly
	// none. As the halves lean along different axes, a wrongly mirrored tangent or bitangent shows
	// in the shading.
	for (const [at, color] of ["rgb(220, 128, 200)", "rgb(128, 220, 200)"].entries()) {
		context.fillStyle = color;
		context.fillRect(at * 8, 0, 8, 16);
	}
	return canvas.toDataURL();
}

/** A leaning quad with a normal map, one metre wide. */
function makeSquare(hasTangents: boolean): string {
	// The order matters: the position of a key here becomes the number of its accessor, buffer
	// view and buffer.
	const numbers = {
		POSITION: [-0.5, -0.5, 0, 0.5, -0.5, 0, 0.5, 0.5, 0, -0.5, 0.5, 0],
		NORMAL: Array(4).fill([0, 0, 1]).flat(),
		TEXCOORD_0: [0, 1, 1, 1, 1, 0, 0, 0],
		...(hasTangents && { TANGENT: Array(4).fill([1, 0, 0, 1]).flat() }),
	};
	// The indices come last, so the attributes keep their numbers with and without tangents.
	const lists = [...Object.values(numbers).map((values) => new Float32Array(values)), new Uint16Array([0, 1, 2, 0, 2, 3])];
	return JSON.stringify({
		asset: { version: "2.0" },
		scene: 0,
		scenes: [{ nodes: [0] }],
		nodes: [{ mesh: 0, rotation: [0.1, 0.2, 0.1, 0.97], scale: [1, 0.8, 1] }],
		meshes: [
			{
				primitives: [
					{ attributes: Object.fromEntries(Object.keys(numbers).map((key, at) => [key, at])), indices: lists.length - 1, material: 0 },
				],
			},
		],
		materials: [{ normalTexture: { index: 0 }, pbrMetallicRoughness: { metallicFactor: 0 } }],
		textures: [{ source: 0 }],
		images: [{ uri: makeNormalMap() }],
		buffers: lists.map(({ buffer }) => ({
			byteLength: buffer.byteLength,
			uri: toDataUrl(buffer as ArrayBuffer, "application/octet-stream"),
		})),
		bufferViews: lists.map(({ byteLength }, buffer) => ({ buffer, byteLength })),
		accessors: lists.map((list, bufferView) => {
			const isIndices = bufferView === lists.length - 1;
			// With four vertices, 12 numbers make a VEC3, 8 a VEC2 and 16 a VEC4. The six indices
			// are single numbers.
			const width = isIndices ? 1 : list.length / 4;
			return {
				bufferView,
				componentType: isIndices ? 5123 : 5126,
				count: list.length / width,
				type: width === 1 ? "SCALAR" : `VEC${width}`,
			};
		}),
	});
}

/**
 * Functions, so that the square and its canvas are made only for the model that is asked for.
 */
const models = {
	"a normal map": () => toDataUrl(makeSquare(false), "model/gltf+json"),
	"a normal map with tangents": () => toDataUrl(makeSquare(true), "model/gltf+json"),
	"a skin": () => "/packages/korvale-loaders/src/fixtures/simple-skin.gltf",
	"morph targets": () => "/packages/korvale-loaders/src/fixtures/AnimatedMorphCube.gltf",
	lamps: () => "/packages/korvale-loaders/src/fixtures/lamps.gltf",
};

export type ModelName = keyof typeof models;

/** Both images, lit from one side. */
export async function drawBothWays(name: ModelName): Promise<[before: number[], after: number[]]> {
	FileReading.read = null;
	const canvas = document.createElement("canvas");
	const engine = new Engine(canvas, { antialias: false });
	await engine.initialize();
	engine.setSize(size, size);
	const scene = new Scene(engine);
	const loaded = await ImportMeshAsync(models[name](), scene, { pluginExtension: ".gltf" });
	const { min, max } = loaded.meshes.find(({ parent }) => !parent)!.getHierarchyBoundingVectors();
	// `reach` is the diagonal of the model's bounds. Camera and light are placed in multiples of
	// it, so models of any size fill the picture alike; the camera stands 1.3 times `reach` from
	// the middle.
	const [middle, reach] = [min.add(max).scale(0.5), Vector3.Distance(min, max)];
	const camera = new FreeCamera("camera", middle.add(new Vector3(0.3, 0.4, -1.2).scale(reach)), scene);
	camera.minZ = reach / 100;
	camera.setTarget(middle);
	scene.activeCamera = camera;
	const place = middle.add(new Vector3(1, 0.3, -1.5).scale(reach));
	// Makes up for light that fades with the square of the distance: twice the `reach` means twice
	// the distance and four times the intensity.
	new SpotLight("light", place, middle.subtract(place), 2, 1, scene).intensity = 3 * reach ** 2;
	for (const group of loaded.animationGroups) {
		// A pose within the animation, so that skins and morph targets have an effect in the
		// pictures.
		group.goToFrame(group.from + (group.to - group.from) * 0.4);
	}
	// Otherwise the first picture could be drawn before the textures are there, and differ for
	// that reason alone.
	await scene.whenReadyAsync();
	const draw = async () => {
		for (let frame = 0; frame < 3; frame++) {
			engine.beginFrame();
			scene.render();
			engine.endFrame();
		}
		scene.render();
		// A 2D canvas gives the picture back as four numbers for each pixel, 96 · 96 · 4 = 36864
		// in all.
		const context = new OffscreenCanvas(size, size).getContext("2d")!;
		context.drawImage(await createImageBitmap(await engine.readCanvas()), 0, 0);
		return [...context.getImageData(0, 0, size, size).data];
	};
	// Has to be finished before the conversion, which changes the same scene that is drawn again
	// afterwards. Camera and light are outside the model, so both pictures share them unchanged.
	const before = await draw();
	convertGltfToLeftHanded(loaded);
	const after = await draw();
	engine.dispose();
	return [before, after];
}
