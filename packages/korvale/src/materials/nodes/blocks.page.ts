// Small scenes for `blocks.page.test.ts`: each draws a graph of blocks and tells the colour of some pixels.

import { compareImages, openTestEngine, type TestEngine } from "../../draw/testEngine.page.ts";
import {
	type BlockValue,
	Color3,
	CubeTexture,
	DirectionalLight,
	FreeCamera,
	HemisphericLight,
	type Material,
	Matrix,
	type Mesh,
	MeshBuilder,
	NodeMaterial,
	NodeMaterialBlock,
	PBRMaterial,
	RawTexture,
	Scene,
	ShadowGenerator,
	StandardMaterial,
	Texture,
	NodeMaterialBlockConnectionPointTypes as types,
	Vector3,
} from "../../index.ts";

const [width, height] = [64, 48];
let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	testEngine = opened ?? testEngine;
	return opened !== null;
}

/** What can stand under an input: a value, the name of a source, or the output of a block. */
type Wire = BlockValue | string | NodeMaterialBlock | [NodeMaterialBlock, output: string];

const typeOf = (value: BlockValue): number => (typeof value === "number" ? types.Float : types[value.getClassName() as keyof typeof types]);

function toPlug(wire: Wire): [NodeMaterialBlock, string?] {
	if (Array.isArray(wire)) {
		return wire;
	}
	if (wire instanceof NodeMaterialBlock) {
		return [wire];
	}
	const isSource = typeof wire === "string";
	return [Object.assign(new NodeMaterialBlock("InputBlock"), isSource ? { source: wire } : { type: typeOf(wire), value: wire })];
}

function block(name: string, inputs: Record<string, Wire> = {}, option = ""): NodeMaterialBlock {
	const made = Object.assign(new NodeMaterialBlock(`${name}Block`), { option });
	for (const [input, wire] of Object.entries(inputs)) {
		made.connect(input, ...toPlug(wire));
	}
	return made;
}

/** A graph of all that these blocks are connected to. */
function graph(scene: Scene, ...ends: NodeMaterialBlock[]): NodeMaterial {
	const all = new Set<NodeMaterialBlock>();
	const visit = (from: NodeMaterialBlock) => {
		all.add(from);
		for (const to of from.connections.values()) {
			visit(to.block);
		}
	};
	ends.forEach(visit);
	const material = new NodeMaterial("graph", scene);
	material.attachedBlocks = [...all];
	material.build();
	return material;
}

const show = (rgb: Wire) => block("FragmentOutput", { rgb });

function makeScene(): Scene {
	const scene = new Scene(testEngine.engine);
	new FreeCamera("camera", new Vector3(0, 0, -4), scene);
	return scene;
}

/** From an sRGB value, of 255, to a linear one. */
function toLinear(srgb: number): number {
	const share = srgb / 255;
	return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
}

type Triple = [number, number, number];

interface Case {
	name: string;
	wire: Wire;
	/** What the wire gives in the middle of the view, or where `at` says. */
	light: Triple;
	at?: [x: number, y: number];
}

const same = (value: number): Triple => [value, value, value];
const times = (left: Wire, right: Wire) => block("Multiply", { left, right });
/** From -1..1 to 0..1. */
const halved = (wire: Wire) => block("Add", { left: times(wire, 0.5), right: 0.5 });
const apply = (name: string, input: Wire) => block("MathFunction", { input }, name);
const transform = (vector: Wire, matrix: Wire, option = "Place") => block("Transform", { vector, matrix }, option);

function screenPosition(): Wire {
	const corner = block("VectorSplitter", { input: [transform(transform("position", "view"), "projection"), "xyzw"] });
	const position = block("VectorSplitter", { input: halved(block("Divide", { left: [corner, "xy"], right: [corner, "w"] })) });
	return [block("VectorMerger", { x: [position, "x"], y: [position, "y"] }), "xyz"];
}

/** Moves by (0.1, 0.2, 0), and twice as far along x. */
const ownMatrix = Matrix.Scaling(2, 1, 1).setTranslation({ x: 0.1, y: 0.2, z: 0 });

// On a wall two units behind the middle of the world, rotated by 90° about the view. The camera looks at (0, 0, 2).
const cases: Case[] = [
	{ name: "place in the world", wire: times("position", 0.25), light: [0, 0, 0.5] },
	{ name: "place on the mesh", wire: halved("meshPosition"), light: [0.25, 1, 0.5] },
	{ name: "direction of the surface", wire: halved("normal"), light: [0.5, 0.5, 0] },
	{ name: "direction in which pictures run", wire: halved("tangent"), light: [0.5, 1, 0.5] },
	{ name: "direction to the camera", wire: halved("toCamera"), light: [0.5, 0.5, 0] },
	{ name: "place of the camera", wire: times("cameraPosition", -0.1), light: [0, 0, 0.4] },
	{ name: "from the mesh into the world", wire: times(transform("meshPosition", "world"), 0.25), light: [0, 0, 0.5] },
	{ name: "turned with the mesh", wire: halved(transform(new Vector3(1, 0, 0), "world", "Direction")), light: [0.5, 1, 0.5] },
	{ name: "distance before the camera", wire: times(transform("position", "view"), 0.1), light: [0, 0, 0.6] },
	{ name: "place on the screen", wire: screenPosition(), light: [0.76, 0.74, 0], at: [48, 12] },
	{ name: "a matrix of one's own", wire: transform(new Vector3(0.1, 0.2, 0.3), ownMatrix), light: [0.3, 0.4, 0.3] },
	{ name: "sine", wire: apply("Sin", 0.5), light: same(Math.sin(0.5)) },
	{ name: "cosine", wire: apply("Cos", 0.5), light: same(Math.cos(0.5)) },
	{ name: "tangent", wire: apply("Tan", 0.5), light: same(Math.tan(0.5)) },
	{ name: "arc sine", wire: apply("ArcSin", 0.5), light: same(Math.asin(0.5)) },
	{ name: "arc cosine", wire: apply("ArcCos", 0.9), light: same(Math.acos(0.9)) },
	{ name: "arc tangent", wire: apply("ArcTan", 0.5), light: same(Math.atan(0.5)) },
	{ name: "angle of a point", wire: times(block("ArcTan2", { y: 1, x: -1 }), 0.25), light: same(Math.PI * 0.1875) },
	{ name: "degrees", wire: apply("ToRadians", 30), light: same(Math.PI / 6) },
	{ name: "product of two numbers", wire: block("Dot", { left: 0.5, right: 0.6 }), light: same(0.3) },
	{ name: "direction of a number", wire: times(block("Normalize", { input: 3 }), 0.5), light: same(0.5) },
	{ name: "rounded", wire: times(apply("Round", 2.6), 0.2), light: same(0.6) },
	{ name: "rounded up", wire: times(apply("Ceiling", 2.1), 0.2), light: same(0.6) },
	{
		name: "bent direction",
		wire: halved(block("Refract", { direction: new Vector3(0.6, 0, 0.8), normal: new Vector3(0, 0, -1), ratio: 0.5 })),
		light: [0.65, 0.5, 0.5 + Math.sqrt(0.91) / 2],
	},
];

/** Cases that show another colour than they should. */
export async function findWrong(): Promise<string[]> {
	const scene = makeScene();
	const wall = MeshBuilder.CreatePlane("wall", { size: 12 }, scene);
	wall.position.set(1, 0.5, 2);
	wall.rotation.z = Math.PI / 2;
	const wrong: string[] = [];
	for (const { name, wire, light, at: [x, y] = [width / 2, height / 2] } of cases) {
		wall.material = graph(scene, show(wire));
		const pixels = await testEngine.read(scene);
		const seen = [0, 1, 2].map((channel) => toLinear(pixels[(y * width + x) * 4 + channel]!));
		if (seen.some((value, channel) => Math.abs(value - light[channel]!) > 0.04)) {
			wrong.push(`${name}: ${seen.map((value) => value.toFixed(2))} instead of ${light.map((value) => value.toFixed(2))}`);
		}
	}
	scene.dispose();
	return wrong;
}

/** How much the image of a sphere differs between two ways to make its material. */
async function compare(
	prepare: (scene: Scene) => void | Promise<void>,
	...looks: ((scene: Scene, ball: Mesh) => Material)[]
): Promise<number> {
	const scene = makeScene();
	await prepare(scene);
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 2, segments: 16 }, scene);
	const images: Uint8ClampedArray[] = [];
	for (const look of looks) {
		ball.material = look(scene, ball);
		images.push(await testEngine.read(scene));
	}
	scene.dispose();
	return compareImages(images[0]!, images[1]!);
}

const red = new Color3(0.8, 0.1, 0.1);

function fill(scene: Scene): void {
	Object.assign(scene, { fogMode: Scene.FOGMODE_LINEAR, fogStart: 2, fogEnd: 5, fogColor: new Color3(0, 0.5, 1) });
}

/** A graph without a block for fog against one with: at its end, unconnected, and before its last step. */
export const compareFogs = async (): Promise<number[]> => [
	await compare(
		fill,
		(scene) => graph(scene, show(red)),
		(scene) => graph(scene, show(block("Fog", { color: red }))),
	),
	await compare(
		fill,
		(scene) => graph(scene, show(red)),
		(scene) => graph(scene, show(red), block("Fog", { color: red })),
	),
	await compare(
		fill,
		(scene) => graph(scene, show(red)),
		(scene) => graph(scene, show(times(block("Fog", { color: red }), 0.5))),
	),
];

/** A diffuse yellow against one that two light blocks make together, of red and green. */
export const compareLit = (): Promise<number> =>
	compare(
		(scene) => void new HemisphericLight("sky", new Vector3(0.3, 1, -0.5), scene),
		(scene) => graph(scene, show(block("Light", { color: new Color3(0.8, 0.6, 0) }))),
		(scene) => {
			const [left, right] = [new Color3(0.8, 0, 0), new Color3(0, 0.6, 0)].map((color) => block("Light", { color }));
			return graph(scene, show(block("Add", { left: left!, right: right! })));
		},
	);

/**
 * Metal, plastic and a diffuse surface with a normal of its own, in a view that shows a third of each: how much every
 * third differs from that surface alone.
 */
export async function compareThirds(): Promise<number[]> {
	const scene = makeScene();
	new DirectionalLight("sun", new Vector3(-0.5, -1, 1), scene);
	new HemisphericLight("sky", new Vector3(0.3, 1, -0.5), scene).intensity = 0.5;
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 2.5, segments: 16 }, scene);
	const surfaces = [
		() => block("PBRLight", { color: new Color3(0.9, 0.5, 0.2), metallic: 1, roughness: 0.4 }),
		() => block("PBRLight", { color: new Color3(0.1, 0.2, 0.8), metallic: 0, roughness: 0.3 }),
		() => block("Light", { color: new Vector3(0.1, 0.5, 0.1), normal: new Vector3(-0.6, 0.8, 0) }),
	];
	const draw = (wire: Wire) => {
		ball.material = graph(scene, show(wire));
		return testEngine.read(scene);
	};
	const alone: Uint8ClampedArray[] = [];
	for (const make of surfaces) {
		alone.push(await draw(make()));
	}
	const x: Wire = [block("VectorSplitter", { input: "position" }), "x"];
	const [left, middle, right] = surfaces.map((make) => make());
	const others = block("Conditional", { a: x, b: 0.4, true: middle!, false: right! });
	const together = await draw(block("Conditional", { a: x, b: -0.4, true: left!, false: others }));
	scene.dispose();
	// One column inside each third.
	return [22, 32, 42].map((column, third) => {
		const read = (pixels: Uint8ClampedArray) => pixels.filter((_, index) => Math.floor(index / 4) % width === column);
		return compareImages(read(together), read(alone[third]!));
	});
}

/** Draws an image and gives its URL. */
async function paint(draw: (context: OffscreenCanvasRenderingContext2D) => void): Promise<string> {
	const canvas = new OffscreenCanvas(64, 32);
	draw(canvas.getContext("2d")!);
	const blob = await canvas.convertToBlob();
	return new Promise((resolve) => {
		const read = new FileReader();
		read.onload = () => resolve(read.result as string);
		read.readAsDataURL(blob);
	});
}

/** Half red, half green; the border stands behind the world's middle. */
async function surround(scene: Scene): Promise<void> {
	const url = await paint((context) => {
		for (const [x, color] of ["#f00", "#ff0", "#0f0", "#00f"].entries()) {
			context.fillStyle = color;
			context.fillRect(x * 16, 0, 16, 32);
		}
	});
	return new Promise((resolve, reject) => {
		scene.environmentTexture = new CubeTexture(url, scene, {
			onLoad: () => resolve(),
			onError: (message) => reject(new Error(message)),
		});
	});
}

/** A sphere with a steep normal map, of blocks against a PBR material. With `invertY` off, the image's lowest row comes last. */
export async function compareNormalMaps(invertY: boolean): Promise<number> {
	const url = await paint((context) => {
		for (const [row, color] of ["#80e0b5", "#8020b5", "#e080b5", "#2080b5"].entries()) {
			context.fillStyle = color;
			context.fillRect(0, row * 8, 64, 8);
		}
	});
	let normalMap!: Texture;
	const [color, metallic, roughness] = [new Color3(0.8, 0.6, 0.4), 0.3, 0.5];
	return compare(
		async (scene) => {
			new DirectionalLight("sun", new Vector3(-0.5, -1, 1), scene);
			await new Promise<void>((onLoad) => {
				normalMap = new Texture(url, scene, { invertY, onLoad, samplingMode: Texture.NEAREST_SAMPLINGMODE });
			});
			normalMap.level = 0.7;
		},
		(scene) => Object.assign(new PBRMaterial("bumpy", scene), { albedoColor: color, metallic, roughness, bumpTexture: normalMap }),
		(scene) => {
			const texture = Object.assign(block("Texture"), { texture: normalMap });
			const normal = block("NormalMap", { color: [texture, "rgb"] });
			return graph(scene, show(block("PBRLight", { color, metallic, roughness, normal })));
		},
	);
}

const metal = (scene: Scene) =>
	Object.assign(new PBRMaterial("metal", scene), { metallic: 1, roughness: 0, albedoColor: new Color3(1, 1, 1) });

/** A block that reads the environment map against polished metal. */
export const compareReflections = (): Promise<number> =>
	compare(surround, metal, (scene) => graph(scene, show([block("Reflection"), "rgb"])));

/** How much the view changes when a box behind the surface goes away: with the block, and without it. */
export async function lookThrough(): Promise<number[]> {
	const changes: number[] = [];
	for (const wire of [[block("Refraction"), "rgb"] as Wire, red]) {
		const scene = makeScene();
		MeshBuilder.CreateSphere("ball", { diameter: 2 }, scene).material = graph(scene, show(wire));
		const box = MeshBuilder.CreateBox("box", { size: 0.8 }, scene);
		box.position.z = 2;
		box.material = Object.assign(new StandardMaterial("red", scene), { emissiveColor: red });
		const before = await testEngine.read(scene);
		box.setEnabled(false);
		changes.push(compareImages(before, await testEngine.read(scene)));
		scene.dispose();
	}
	return changes;
}

/**
 * A wall with the sum of so many textures under a light: whether it is to be seen, and what its material says when it is asked
 * to get ready.
 */
export async function showTextures(count: number, hasShadows: boolean): Promise<{ isSeen: boolean; failure: string | null }> {
	const scene = makeScene();
	scene.clearColor.set(0, 0, 0, 1);
	const sun = new DirectionalLight("sun", new Vector3(0, 0, 1), scene);
	if (hasShadows) {
		new ShadowGenerator(64, sun);
	}
	const wall = MeshBuilder.CreatePlane("wall", { size: 4 }, scene);
	wall.receiveShadows = true;
	// A frame that can't be drawn leaves the one before.
	wall.setEnabled(false);
	await testEngine.read(scene);
	wall.setEnabled(true);
	const textures = Array.from({ length: count }, (): Wire => {
		const texture = block("Texture");
		texture.texture = new RawTexture(new Uint8Array([255, 255, 255, 255]), 1, 1, scene);
		return [texture, "rgb"];
	});
	const color = textures.reduce((left, right) => block("Add", { left, right }));
	const material = graph(scene, show(block("PBRLight", { color: times(color, 1 / count) })));
	wall.material = material;
	const failure = await material.forceCompilationAsync(wall).then(
		() => null,
		(error: Error) => error.message,
	);
	const pixels = await testEngine.read(scene);
	scene.dispose();
	return { isSeen: pixels[((height / 2) * width + width / 2) * 4]! > 0, failure };
}

/** A sphere whose vertices move outwards against a larger one. */
export const compareMoved = (): Promise<number> =>
	compare(
		() => {},
		(scene, ball) => {
			ball.position.set(0.3, 0.2, 1);
			ball.scaling.set(1.3, 1.3, 1.3);
			return graph(scene, show(halved("normal")));
		},
		(scene, ball) => {
			ball.scaling.set(1, 1, 1);
			const position = block("Add", { left: "position", right: times("normal", 0.3) });
			return graph(scene, show(halved("normal")), block("VertexOutput", { position }));
		},
	);

/** How many colours a texture of two pixels has on a wall: with nearest and with linear filtering, by the shader built for the first. */
export async function countShades(): Promise<number[]> {
	const scene = makeScene();
	const wall = MeshBuilder.CreatePlane("wall", { size: 4 }, scene);
	const counts: number[] = [];
	for (const samplingMode of [Texture.NEAREST_SAMPLINGMODE, Texture.BILINEAR_SAMPLINGMODE]) {
		const texture = block("Texture");
		texture.texture = new RawTexture(new Uint8Array([255, 255, 255, 255, 0, 0, 0, 255]), 2, 1, scene);
		texture.texture.updateSamplingMode(samplingMode);
		wall.material = graph(scene, show([texture, "rgb"]));
		const pixels = await testEngine.read(scene);
		const row = (height / 2) * width;
		counts.push(new Set(Array.from({ length: width / 2 }, (_, x) => pixels[(row + width / 4 + x) * 4])).size);
	}
	scene.dispose();
	return counts;
}
