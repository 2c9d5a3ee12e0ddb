// For `sprites.page.test.ts`: a sheet of four cells (red, green, blue, transparent) and what sprites show of it.

import {
	Color3,
	Color4,
	Constants,
	FreeCamera,
	MeshBuilder,
	Scene,
	Sprite,
	type SpriteAtlas,
	SpriteManager,
	StandardMaterial,
	TransformNode,
	Vector3,
} from "../../index.ts";
import { compareImages, openTestEngine, type TestEngine } from "../testEngine.page.ts";

const [width, height] = [64, 64];
let testEngine: TestEngine;

const sheet = await (async () => {
	const context = new OffscreenCanvas(20, 20).getContext("2d")!;
	for (const [index, color] of ["red", "lime", "blue"].entries()) {
		context.fillStyle = color;
		context.fillRect((index % 2) * 10, Math.floor(index / 2) * 10, 10, 10);
	}
	// Tells how a cell is oriented.
	context.fillStyle = "white";
	context.fillRect(0, 0, 5, 5);
	const bytes = new Uint8Array(await (await context.canvas.convertToBlob()).arrayBuffer());
	return `data:image/png;base64,${btoa(String.fromCharCode(...bytes))}`;
})();

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	testEngine = opened ?? testEngine;
	return opened !== null;
}

async function makeScene(atlas?: SpriteAtlas) {
	const scene = new Scene(testEngine.engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	new FreeCamera("camera", new Vector3(0, 0, -300), scene);
	const manager = new SpriteManager("flock", sheet, 100, { width: 10, height: 10 }, scene, atlas);
	await scene.whenReadyAsync();
	const sprite = new Sprite("bird", manager);
	sprite.size = 100;
	return { scene, manager, sprite };
}

const colorAt = (pixels: Uint8ClampedArray, x: number, y: number) => [...pixels.slice((y * width + x) * 4, (y * width + x) * 4 + 3)];

/** The middle of the image for each cell, and the corner that tells how it is oriented. */
export async function showCells() {
	const { scene, sprite } = await makeScene();
	const seen: number[][] = [];
	for (const cell of [1, 2, 3]) {
		sprite.cellIndex = cell;
		seen.push(colorAt(await testEngine.read(scene), 32, 32));
	}
	sprite.cellIndex = 0;
	const corners = [];
	for (const invert of ["", "invertU", "invertV"] as const) {
		sprite.invertU = invert === "invertU";
		sprite.invertV = invert === "invertV";
		const pixels = await testEngine.read(scene);
		const points = { topLeft: [26, 26], topRight: [38, 26], bottomLeft: [26, 38] } as const;
		corners.push(Object.entries(points).find(([, [x, y]]) => colorAt(pixels, x, y)[1]! > 200)?.[0]);
	}
	scene.dispose();
	const atlas = { frames: { sky: { frame: { x: 0, y: 10, w: 10, h: 10 } } } };
	const packed = await makeScene(atlas);
	packed.sprite.cellRef = "sky";
	seen.push(colorAt(await testEngine.read(packed.scene), 32, 32));
	packed.scene.dispose();
	return { seen, corners };
}

/** Half of each picture was empty and cut off: below a green one, and to the right of one that lies on its side. */
export async function showCutFrames() {
	const sourceSize = { w: 20, h: 20 };
	const atlas = {
		frames: {
			cut: { frame: { x: 10, y: 0, w: 10, h: 5 }, sourceSize, spriteSourceSize: { x: 0, y: 0, w: 20, h: 10 } },
			// The upper left corner of the sheet is white, the rest of this cell red. On its side, what is white was at the lower left.
			turned: { frame: { x: 0, y: 0, w: 10, h: 10 }, rotated: true, sourceSize, spriteSourceSize: { x: 0, y: 0, w: 10, h: 20 } },
		},
	};
	const { scene, sprite } = await makeScene(atlas);
	const seen: number[][] = [];
	for (const [name, ...points] of [
		["cut", [32, 26], [32, 38]],
		["turned", [22, 38], [22, 26], [38, 32]],
	] as const) {
		sprite.cellRef = name;
		const pixels = await testEngine.read(scene);
		seen.push(...points.map(([x, y]) => colorAt(pixels, x, y)));
	}
	scene.dispose();
	return seen;
}

/** A cell that is half green, half see-through, before a green wall: the colours that aren't green. */
export async function showEdges(): Promise<number[][]> {
	const { scene, manager, sprite } = await makeScene({ frames: { tree: { frame: { x: 10, y: 0, w: 10, h: 20 } } } });
	scene.clearColor = new Color4(0, 1, 0, 1);
	sprite.cellRef = "tree";
	const wrong: number[][] = [];
	for (const pixelPerfect of [false, true]) {
		manager.pixelPerfect = pixelPerfect;
		const pixels = await testEngine.read(scene);
		wrong.push(...Array.from({ length: width * height }, (_, at) => colorAt(pixels, at % width, Math.floor(at / width))));
	}
	scene.dispose();
	return wrong.filter(([red, green, blue]) => red! > 2 || green! < 253 || blue! > 2);
}

type Made = Awaited<ReturnType<typeof makeScene>>;
type Change = (made: Made) => void;

/** A see-through pane that is drawn after the sprite, as its middle is nearer. One half of it lies behind. */
function addSlantedPane({ scene }: Made) {
	const pane = MeshBuilder.CreatePlane("pane", { size: 200 }, scene);
	pane.rotation.y = 1;
	pane.position.z = -10;
	const material = new StandardMaterial("pane", scene);
	material.emissiveColor = new Color3(1, 1, 1);
	material.backFaceCulling = false;
	material.alpha = 0.5;
	pane.material = material;
}

/** So far away that usual depth can't tell them apart, a box stands before the sprite. */
function addFar({ scene, sprite }: Made) {
	const camera = scene.activeCamera!;
	Object.assign(camera, { minZ: 0.01, maxZ: 1e7 });
	sprite.position.z = 1e6;
	sprite.size = 4e5;
	const box = MeshBuilder.CreateBox("box", { size: 1e5 }, scene);
	box.position.z = 9.4e5;
	const material = new StandardMaterial("white", scene);
	material.emissiveColor = new Color3(1, 1, 1);
	box.material = material;
}

/** What must stand there for a change to show. */
const preparations: Record<string, Change> = {
	disableDepthWrite: addSlantedPane,
	useLogarithmicDepth: addFar,
	pixelPerfect: ({ sprite }) => (sprite.size = 250),
};

const changes: Record<string, Change> = {
	position: ({ sprite }) => (sprite.position.x = 40),
	parent: ({ scene, manager }) => {
		const parent = new TransformNode("house", scene);
		parent.position.x = 40;
		manager.parent = parent;
	},
	"parent's size": ({ scene, manager }) => {
		const parent = new TransformNode("house", scene);
		parent.scaling.set(0.3, 0.3, 0.3);
		manager.parent = parent;
	},
	width: ({ sprite }) => (sprite.width = 30),
	height: ({ sprite }) => (sprite.height = 30),
	angle: ({ sprite }) => (sprite.angle = 0.7),
	color: ({ sprite }) => (sprite.color = new Color4(0.2, 1, 1, 1)),
	overrideColor: ({ sprite }) => (sprite.overrideColor = new Color4(0.5, 0.5, 0.5, 1)),
	isVisible: ({ sprite }) => (sprite.isVisible = false),
	capacity: ({ manager }) => (manager.capacity = 0),
	blendMode: ({ manager, sprite }) => {
		sprite.color.a = 0.5;
		manager.blendMode = Constants.ALPHA_ADD;
	},
	pixelPerfect: ({ manager }) => (manager.pixelPerfect = true),
	disableDepthWrite: ({ manager }) => (manager.disableDepthWrite = true),
	useLogarithmicDepth: ({ manager }) => (manager.useLogarithmicDepth = true),
	fog: ({ scene }) => Object.assign(scene, { fogMode: Scene.FOGMODE_LINEAR, fogStart: 0, fogEnd: 400, fogColor: new Color3(1, 1, 1) }),
	removal: ({ manager, scene }) => scene.removeSpriteManager(manager),
	disposal: ({ sprite }) => sprite.dispose(),
	animation: ({ sprite }) => sprite.playAnimation(2, 2, true, 10),
};

export const changeNames = () => Object.keys(changes);

export async function tryChange(name: string): Promise<{ changed: number; still: number }> {
	const made = await makeScene();
	preparations[name]?.(made);
	const before = await testEngine.read(made.scene);
	const still = compareImages(before, await testEngine.read(made.scene));
	changes[name]!(made);
	const changed = compareImages(before, await testEngine.read(made.scene));
	made.scene.dispose();
	return { changed, still };
}

/** A see-through sprite before another one, or at the same place: what shows from the front and from behind, by who is listed first. */
export async function overlap(): Promise<Record<string, number[]>> {
	const { scene, manager, sprite } = await makeScene();
	const other = new Sprite("other", manager);
	other.size = 100;
	const front = scene.activeCamera!;
	const back = new FreeCamera("back", new Vector3(0, 0, 300), scene);
	back.setTarget(Vector3.Zero());
	const seen: Record<string, number[]> = {};
	for (const [name, clear, solid, distance] of [
		["clear first", sprite, other, 20],
		["solid first", other, sprite, 20],
		["same place", other, sprite, 0],
	] as const) {
		Object.assign(clear, { cellIndex: 2, color: new Color4(1, 1, 1, 0.4), position: new Vector3(0, 0, -distance) });
		Object.assign(solid, { cellIndex: 1, color: new Color4(1, 1, 1, 1), position: new Vector3(0, 0, distance) });
		for (const [side, camera] of Object.entries({ front, back })) {
			scene.activeCamera = camera;
			seen[`${name}, ${side}`] = colorAt(await testEngine.read(scene), 32, 32);
		}
	}
	scene.dispose();
	return seen;
}

/** Frames that are drawn of two sprites at rest, seen by two cameras from opposite sides. */
export async function countFramesAtRest(): Promise<number> {
	const { scene, manager } = await makeScene();
	new Sprite("other", manager).position.z = 20;
	const back = new FreeCamera("back", new Vector3(0, 0, 300), scene);
	back.setTarget(Vector3.Zero());
	const cameras = [scene.cameras[0]!, back];
	const { engine } = testEngine;
	const renderer = engine.renderer!;
	engine.runRenderLoop(() => {
		for (const camera of cameras) {
			scene.activeCamera = camera;
			scene.render();
		}
	});
	const count = async () => {
		const before = renderer.frameCount;
		for (let frame = 0; frame < 5; frame++) {
			await new Promise((resolve) => requestAnimationFrame(resolve));
		}
		return renderer.frameCount - before;
	};
	for (let round = 0; round < 50 && (renderer.isBehind || (await count()) > 0); round++);
	const frames = await count();
	engine.stopRenderLoop();
	scene.dispose();
	return frames;
}

/** What a half transparent sprite makes of the colour behind it, in each blend mode. */
export async function showBlendModes(): Promise<Record<string, string>> {
	const { scene, sprite, manager } = await makeScene();
	scene.clearColor = new Color4(0.6, 0.3, 0.2, 1);
	sprite.color = new Color4(0.7, 0.9, 0.8, 0.4);
	const seen: Record<string, string> = {};
	for (const [name, mode] of Object.entries(Constants).filter(([name]) => name.startsWith("ALPHA_"))) {
		manager.blendMode = mode;
		seen[name] = colorAt(await testEngine.read(scene), 26, 26).join();
	}
	scene.dispose();
	return seen;
}

/** A box before the sprite hides it, one behind it is hidden; a click finds whichever stands in front. */
export async function tryDepth() {
	const { scene, sprite } = await makeScene();
	sprite.cellIndex = 1;
	const box = MeshBuilder.CreateBox("box", { size: 40 }, scene);
	const material = new StandardMaterial("white", scene);
	material.emissiveColor = new Color3(1, 1, 1);
	box.material = material;
	box.parent = new TransformNode("group", scene);
	const seen: unknown[] = [];
	for (const z of [-100, 100]) {
		box.position.z = z;
		const pixels = await testEngine.read(scene);
		const found = scene.pickSprite(32, 32);
		const mesh = scene.pick(32, 32);
		seen.push(colorAt(pixels, 32, 32), found.hit && found.distance < mesh.distance);
	}
	const beside = scene.pickSprite(5, 5).hit;
	const parent = new TransformNode("house", scene);
	parent.rotation.z = Math.PI / 2;
	parent.scaling.set(0.5, 0.5, 0.5);
	sprite.manager.parent = parent;
	sprite.position.x = 160;
	const pixels = await testEngine.read(scene);
	const moved = [32, 12, 20].flatMap((y) => [colorAt(pixels, 32, y).join() === "0,255,0", scene.pickSprite(32, y).hit]);
	scene.dispose();
	return { seen, beside, moved };
}

/** How much the image changes while ever more sprites come that nobody sees. */
export async function addUnseen(): Promise<number> {
	const { scene, manager } = await makeScene();
	manager.capacity = 2000;
	Object.assign(new Sprite("second", manager), { size: 40, position: new Vector3(60, 60, 0) });
	const before = await testEngine.read(scene);
	let change = 0;
	for (const count of [1300, 1600, 1900]) {
		while (manager.sprites.length < count) {
			new Sprite("unseen", manager).isVisible = false;
		}
		change = Math.max(change, compareImages(before, await testEngine.read(scene)));
	}
	scene.dispose();
	return change;
}
