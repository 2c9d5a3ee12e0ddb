// For `spriteMap.page.test.ts`: an atlas of four frames (red, green, blue and one that is empty on its right half) on a stage.

import { openTestEngine, type TestEngine } from "../draw/testEngine.page.ts";
import { Color4, FreeCamera, Scene, SpriteMap, Texture, Vector2, Vector3 } from "../index.ts";

const [width, height] = [64, 64];
let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	testEngine = opened ?? testEngine;
	return opened !== null;
}

async function makeSheet(): Promise<string> {
	const context = new OffscreenCanvas(20, 20).getContext("2d")!;
	for (const [index, color] of ["red", "lime", "blue", "white"].entries()) {
		context.fillStyle = color;
		context.fillRect((index % 2) * 10, Math.floor(index / 2) * 10, index === 3 ? 5 : 10, 10);
	}
	const bytes = new Uint8Array(await (await context.canvas.convertToBlob()).arrayBuffer());
	return `data:image/png;base64,${btoa(String.fromCharCode(...bytes))}`;
}

const letters: Record<string, string> = {
	"0,0,0": ".",
	"255,0,0": "R",
	"0,255,0": "G",
	"0,0,255": "B",
	"255,255,255": "W",
	"255,255,0": "Y",
};

/** The middle of the left and the right half of each cell, from the top left corner of the stage. */
function readStage(pixels: Uint8ClampedArray, columns: number, rows: number): string[] {
	return Array.from({ length: rows }, (_, row) =>
		Array.from({ length: columns * 2 }, (_, half) => {
			const x = Math.floor(((half + 0.5) * width) / columns / 2);
			const y = Math.floor(((row + 0.5) * height) / rows);
			const color = [...pixels.slice((y * width + x) * 4, (y * width + x) * 4 + 3)].join();
			return letters[color] ?? color;
		}).join(""),
	);
}

/** What the plane shows at first, after a change of each kind, and when its frames come in another colour. */
export async function showTiles(): Promise<string[][]> {
	const scene = new Scene(testEngine.engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	// Sees just the plane.
	const camera = new FreeCamera("camera", new Vector3(0, 0, -100), scene);
	camera.fov = 2 * Math.atan(0.5);
	const frames = [0, 1, 2, 3].map((index) => ({
		filename: `${index}`,
		frame: { x: (index % 2) * 10, y: Math.floor(index / 2) * 10, w: 10, h: 10 },
	}));
	const options = {
		layerCount: 8,
		stageSize: new Vector2(4, 2),
		outputSize: new Vector2(100, 100),
		colorMultiply: new Vector3(1, 1, 1),
		flipU: true,
	};
	const map = new SpriteMap("map", { frames }, new Texture(await makeSheet(), scene, { invertY: false, samplingMode: 1 }), options, scene);
	map.changeTile(0, 0, 0, 0);
	map.changeTile(0, 3, 1, 1);
	map.changeTile(0, 9, -1, 1);
	await scene.whenReadyAsync();
	const read = async () => readStage(await testEngine.read(scene), options.stageSize.x, options.stageSize.y);
	const seen = [await read()];
	map.changeTile(7, 0, 0, 3);
	seen.push(await read());
	map.tileMaps[0] = map.createTileBuffer(null);
	map.changeTile(0, 1, 1, 2);
	seen.push(await read());
	options.colorMultiply.z = 0;
	seen.push(await read());
	map.dispose();
	seen.push(await read());
	scene.dispose();
	return seen;
}
