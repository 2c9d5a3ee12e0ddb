import { drawOffscreen } from "../draw/testEngine.page.ts";
import {
	Animation,
	type ArcRotateCamera,
	CascadedShadowGenerator,
	Color3,
	Color4,
	DirectionalLight,
	Engine,
	FreeCamera,
	GaussianSplattingMesh,
	MeshBuilder,
	PBRMaterial,
	PointLight,
	Scene,
	Texture,
	TransformNode,
	Vector3,
} from "../index.ts";

type Pixel = number[];

let engine: Engine;
let scene: Scene;

function paint(name: string, color: Color3, x: number) {
	const box = MeshBuilder.CreateBox(name, { size: 2 }, scene);
	const material = new PBRMaterial(name, scene);
	material.unlit = true;
	material.albedoColor = color;
	box.material = material;
	box.position.x = x;
	return box;
}

async function openScene(canvas: HTMLCanvasElement) {
	engine = new Engine(canvas, { antialias: false });
	await engine.initialize();
	scene = new Scene(engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	new FreeCamera("left", new Vector3(-10, 0, -10), scene);
	paint("red", new Color3(1, 0, 0), -10);
	paint("green", new Color3(0, 1, 0), 10);
}

function readPixel(canvas: HTMLCanvasElement | OffscreenCanvas, x: number, y: number): Pixel {
	const copy = document.createElement("canvas");
	[copy.width, copy.height] = [canvas.width, canvas.height];
	const context = copy.getContext("2d")!;
	context.drawImage(canvas, 0, 0);
	return [...context.getImageData(x * canvas.width, y * canvas.height, 1, 1).data];
}

/** So many times, and until all canvases show it. Where things never stand still, the second frame of each does. */
const rendered = (count: number) =>
	new Promise<void>((resolve) => {
		const { renderer, views } = engine;
		const enough = renderer!.frameCount + Math.max(1, views.length) * 2;
		const observer = scene.onAfterRenderObservable.add(() => void count--);
		const end = engine.onEndFrameObservable.add(() => {
			if (count <= 0 && (!renderer!.isBehind || renderer!.frameCount >= enough)) {
				scene.onAfterRenderObservable.remove(observer);
				engine.onEndFrameObservable.remove(end);
				setTimeout(resolve);
			}
		});
	});

/** One scene in two visible canvases, each from its own camera. */
export async function showTwoViews() {
	document.body.innerHTML = '<canvas style="width:200px;height:100px"></canvas><canvas style="width:60px;height:60px"></canvas>';
	const [main, inset] = document.querySelectorAll("canvas") as unknown as [HTMLCanvasElement, HTMLCanvasElement];
	await openScene(document.createElement("canvas"));
	const other = new FreeCamera("right", new Vector3(10, 0, -10), scene);
	engine.registerView(main);
	engine.registerView(inset, other);
	engine.runRenderLoop(() => scene.render());
	await rendered(6);
	engine.stopRenderLoop();
	const result = {
		main: readPixel(main, 0.5, 0.5),
		inset: readPixel(inset, 0.5, 0.5),
		sizes: [main.width, main.height, inset.width, inset.height],
	};
	engine.dispose();
	return result;
}

/** A view from the front and a smaller one from the right, whose frames take long. */
async function openSlowViews() {
	document.body.innerHTML = '<canvas style="width:128px;height:64px"></canvas><canvas style="width:64px;height:64px"></canvas>';
	const [main, inset] = document.querySelectorAll("canvas") as unknown as [HTMLCanvasElement, HTMLCanvasElement];
	await openScene(main);
	engine.registerView(main);
	engine.registerView(inset, new FreeCamera("right", new Vector3(10, 0, -10), scene));
	const hold = scene.onAfterRenderObservable.add(() => {
		for (const start = performance.now(); performance.now() - start < 50; ) {}
	});
	engine.runRenderLoop(() => scene.render());
	return { main, inset, hold };
}

/** Two views whose frames take long: what stands above and below the middle of each. */
export async function showSlowViews() {
	const { main, inset, hold } = await openSlowViews();
	const halves = (canvas: HTMLCanvasElement) => [readPixel(canvas, 0.5, 0.3), readPixel(canvas, 0.5, 0.7)];
	let seen: Pixel[] = [];
	let told: Pixel[] = [];
	engine.views.find(({ target }) => target === inset)!.onFrameShown = () => {
		told = halves(inset);
	};
	engine.onEndFrameObservable.add(() => {
		// The engine's own canvas can only be read in the frame that draws to it.
		const present = halves(main);
		seen = present[0]![3] === 255 ? present : seen;
	});
	await rendered(4);
	for (const box of scene.meshes) {
		box.position.y = 2;
	}
	await rendered(2);
	let frameCount = 0;
	// Until the last one has come.
	for (let quiet = 0; quiet < 4; ) {
		await rendered(2);
		const isQuiet = engine.renderer!.frameCount === frameCount && !engine.renderer!.isBehind;
		quiet = isQuiet ? quiet + 1 : 0;
		frameCount = engine.renderer!.frameCount;
	}
	scene.onAfterRenderObservable.remove(hold);
	engine.stopRenderLoop();
	engine.dispose();
	return { main: seen, inset: told };
}

/** Frames take long, and in one view things never stand still. After how many frames has the other one shown a change? */
export async function changeBesideRestlessView() {
	const { main } = await openSlowViews();
	scene.onBeforeRenderObservable.add(() => void (scene.getMeshByName("green")!.rotation.y += 0.1));
	const red = scene.getMeshByName("red")!;
	let frames = 0;
	await new Promise<void>((resolve) => {
		engine.onEndFrameObservable.add(() => {
			// The engine's own canvas can only be read in the frame that draws to it.
			const [brightness, , , alpha] = readPixel(main, 0.5, 0.5);
			if (brightness === 255) {
				red.position.y = 5;
			}
			if ((alpha === 255 && brightness === 0 && red.position.y === 5) || ++frames === 60) {
				resolve();
			}
		});
	});
	engine.stopRenderLoop();
	engine.dispose();
	return frames;
}

/** A view shows on another canvas for a while, as during a game, and both get lower meanwhile. What stands in its middle then. */
export async function returnToLowerCanvas() {
	document.body.innerHTML = '<canvas style="width:64px;height:64px"></canvas>'.repeat(2);
	const [own, other] = document.querySelectorAll("canvas") as unknown as [HTMLCanvasElement, HTMLCanvasElement];
	await openScene(own);
	const view = engine.registerView(own);
	const showOn = (canvas: HTMLCanvasElement) => {
		view.target = canvas;
		engine.getRenderingCanvas = () => canvas;
	};
	// Frames take long, and each is new.
	engine.onEndFrameObservable.add(() => {
		scene.clearColor.b = (scene.clearColor.b + 0.05) % 1;
		for (const start = performance.now(); performance.now() - start < 50; ) {}
	});
	engine.runRenderLoop(() => scene.render());
	await rendered(10);
	showOn(other);
	await rendered(10);
	own.style.height = other.style.height = "32px";
	await rendered(10);
	showOn(own);
	engine.resize();
	let middle: Pixel = [];
	engine.onEndFrameObservable.add(() => {
		// The engine's own canvas can only be read in the frame that draws to it.
		const pixel = readPixel(own, 0.5, 0.5);
		middle = pixel[3] === 255 ? pixel : middle;
	});
	await rendered(10);
	engine.dispose();
	return middle;
}

/** Frames take long, and things never stand still. After how many frames have all of three views shown two changes? */
export async function waitForRestlessViews() {
	document.body.innerHTML = '<canvas style="width:64px;height:64px"></canvas>'.repeat(3);
	const canvases = [...document.querySelectorAll("canvas")];
	await openScene(canvases[0]!);
	for (const canvas of canvases.slice(1)) {
		engine.registerView(canvas, scene.activeCamera!);
	}
	const color = (scene.getMeshByName("red")!.material as PBRMaterial).albedoColor;
	scene.onAfterRenderObservable.add(() => {
		color.g = (color.g + 0.05) % 1;
		for (const start = performance.now(); performance.now() - start < 50; ) {}
	});
	const seen = canvases.map(() => new Set<number>());
	let frames = 0;
	engine.runRenderLoop(() => scene.render());
	await new Promise<void>((resolve) => {
		engine.onEndFrameObservable.add(() => {
			for (const [index, canvas] of canvases.entries()) {
				const [, green, , alpha] = readPixel(canvas, 0.5, 0.5);
				// The engine's own canvas can only be read in the frame that draws to it.
				if (alpha === 255) {
					seen[index]!.add(green!);
				}
			}
			if (seen.every(({ size }) => size > 2) || ++frames === 60) {
				resolve();
			}
		});
	});
	engine.dispose();
	return frames;
}

/** A key moves a box in a scene that lies still. How often is that scene looked at until its frame is shown? */
export async function countLooksAtEdit() {
	document.body.innerHTML = '<canvas style="width:64px;height:64px"></canvas>';
	await openScene(document.querySelector("canvas")!);
	engine.registerView(engine.getRenderingCanvas() as HTMLCanvasElement); // see above
	engine.runRenderLoop(() => scene.render());
	await rendered(10);
	let looks = 0;
	const settle = scene._settle.bind(scene);
	scene._settle = () => {
		looks++;
		settle();
	};
	const { frameCount } = engine.renderer!;
	dispatchEvent(new KeyboardEvent("keydown"));
	scene.meshes[0]!.position.y = 0.5;
	while (engine.renderer!.frameCount === frameCount) {
		await new Promise(requestAnimationFrame);
	}
	engine.dispose();
	return looks;
}

/** A screenshot of a given size, taken between two frames of a smaller view. */
export async function takeSizedScreenshot(width: number, height: number) {
	document.body.innerHTML = '<canvas style="width:200px;height:100px"></canvas>';
	const main = document.querySelector("canvas")!;
	const working = document.createElement("canvas");
	await openScene(working);
	engine.registerView(main);
	engine.runRenderLoop(() => scene.render());
	await rendered(2);
	const image = await new Promise<Blob>((resolve) => {
		scene.onAfterRenderObservable.addOnce(() => {
			const level = engine.hardwareScalingLevel;
			[working.width, working.height] = [width, height];
			engine.hardwareScalingLevel = 0.25;
			engine.resize();
			scene.render();
			resolve(engine.readCanvas());
			engine.hardwareScalingLevel = level;
			engine.resize();
		});
	});
	await rendered(2);
	const bitmap = await createImageBitmap(image);
	const copy = document.createElement("canvas");
	[copy.width, copy.height] = [bitmap.width, bitmap.height];
	copy.getContext("2d")!.drawImage(bitmap, 0, 0);
	const result = {
		size: [bitmap.width, bitmap.height],
		middle: readPixel(copy, 0.5, 0.5),
		view: [main.width, main.height],
		viewMiddle: readPixel(main, 0.5, 0.5),
	};
	engine.dispose();
	return result;
}

/** Ends and makes again on one canvas, as a viewport does with each scene. */
export async function reuseCanvas(times: number) {
	document.body.innerHTML = '<canvas style="width:64px;height:64px"></canvas>';
	const canvas = document.querySelector("canvas")!;
	let middle: Pixel = [];
	for (let count = 0; count < times; count++) {
		await openScene(canvas);
		scene.render();
		middle = readPixel(canvas, 0.5, 0.5);
		engine.dispose();
	}
	return middle;
}

/** Each engine ends while it still opens, as when a page is loaded anew by two saves in a row. The last one stays. */
export async function replaceOpeningEngines(delays: readonly number[]) {
	document.body.innerHTML = '<canvas style="width:64px;height:64px"></canvas>';
	const canvas = document.querySelector("canvas")!;
	const openings: Promise<void>[] = [];
	for (const delay of delays) {
		const ended = new Engine(canvas);
		openings.push(ended.initialize());
		await new Promise((resolve) => setTimeout(resolve, delay));
		ended.dispose();
	}
	await openScene(canvas);
	await Promise.allSettled(openings);
	// The browser tells of a lost context a little later.
	await new Promise((resolve) => setTimeout(resolve));
	scene.render();
	return readPixel(canvas, 0.5, 0.5);
}

/** What a model viewer shows before anybody has touched it. */
export async function showModel() {
	document.body.innerHTML = '<canvas style="width:400px;height:300px"></canvas>';
	engine = new Engine(document.querySelector("canvas")!, { antialias: true });
	await engine.initialize();
	scene = new Scene(engine);
	const body = MeshBuilder.CreateTorusKnot("knot", { radius: 40, tube: 12, radialSegments: 32, tubularSegments: 128 }, scene);
	body.position.set(100, 60, 0);
	const material = new PBRMaterial("metal", scene);
	material.albedoColor = new Color3(0.8, 0.3, 0.2);
	material.metallic = 0.1;
	material.roughness = 0.5;
	body.material = material;
	scene.createDefaultCameraAndLight();
	scene.createDefaultEnvironment();
	const camera = scene.activeCamera as ArcRotateCamera;
	camera.alpha = -0.666 * Math.PI;
	camera.beta = 0.35 * Math.PI;
	for (let frame = 0; frame < 3; frame++) {
		scene.render();
		await new Promise((resolve) => setTimeout(resolve, 50));
	}
	scene.render();
	const canvas = document.querySelector("canvas")!;
	const pixels = { model: readPixel(canvas, 0.33, 0.45), shadow: readPixel(canvas, 0.28, 0.81), ground: readPixel(canvas, 0.85, 0.81) };
	engine.dispose();
	return pixels;
}

/** Takes everything out of a scene and puts it back in another order; tells how many pixels differ before, without and after. */
export async function removeAndAddBack() {
	document.body.innerHTML = '<canvas style="width:120px;height:90px"></canvas>';
	const canvas = document.querySelector("canvas")!;
	await openScene(canvas);
	const light = new PointLight("lamp", new Vector3(-12, 4, -6), scene);
	light.range = 100;
	const parent = new TransformNode("parent", scene);
	parent.position.x = -8;
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 1.5 }, scene);
	ball.parent = parent;
	const twin = ball.createInstance("twin");
	twin.position.x = -12;
	const read = () => {
		scene.render();
		const copy = document.createElement("canvas");
		[copy.width, copy.height] = [canvas.width, canvas.height];
		const context = copy.getContext("2d")!;
		context.drawImage(canvas, 0, 0);
		return new Uint32Array(context.getImageData(0, 0, copy.width, copy.height).data.buffer);
	};
	const before = read();
	const difference = (pixels: Uint32Array) => pixels.filter((pixel, index) => pixel !== before[index]).length;

	const camera = scene.activeCamera!;
	const meshes = scene.meshes.slice();
	ball.removeInstance(twin);
	for (const mesh of meshes) {
		scene.removeMesh(mesh);
	}
	scene.removeTransformNode(parent);
	scene.removeLight(light);
	const empty = difference(read());
	scene.removeCamera(camera);
	scene.render();

	scene.addLight(light);
	for (const mesh of meshes.reverse()) {
		scene.addMesh(mesh);
	}
	ball.addInstance(twin);
	scene.addTransformNode(parent);
	scene.addCamera(camera);
	scene.activeCamera = camera;
	const result = { empty, after: difference(read()), instances: ball.instances.length, meshes: scene.meshes.length };
	engine.dispose();
	return result;
}

/** Frames after which an expected redraw has come, with one to spare. */
const soon = 4;

/** What must cause a redraw, besides the values of things in the scene. */
const causes: Record<string, () => void | Promise<void>> = {
	"a camera in motion": () => {
		scene.activeCamera!.position.x += 0.1;
	},
	"a mesh that comes": () => {
		paint("late", new Color3(0, 0, 1), -9);
	},
	"a mesh that goes": () => scene.getMeshByName("late")!.dispose(),
	"another camera": () => {
		scene.activeCamera = new FreeCamera("other", new Vector3(-10, 1, -10), scene);
	},
	"a texture that arrives": async () => {
		const image = new OffscreenCanvas(2, 2);
		image.getContext("2d")!.fillRect(0, 0, 2, 2);
		const url = URL.createObjectURL(await image.convertToBlob());
		await new Promise<void>((onLoad) => {
			(scene.getMeshByName("red")!.material as PBRMaterial).albedoTexture = new Texture(url, scene, { onLoad });
		});
	},
	"a scene over it": () => {
		const over = new Scene(engine);
		over.autoClear = false;
		new FreeCamera("over", new Vector3(0, 0, -5), over);
		scene.onAfterRenderObservable.add(() => over.render());
	},
	"a picture of another size": () =>
		new Promise<void>((resolve) => {
			scene.onAfterRenderObservable.addOnce(() => {
				const [width, height] = [engine.getRenderWidth(), engine.getRenderHeight()];
				engine.setSize(50, 50);
				scene.render();
				engine.setSize(width, height);
				resolve();
			});
		}),
};

/** The same for canvases that stand on a page. */
const pageCauses: typeof causes = {
	"a resized view": () => {
		engine.getRenderingCanvas()!.style.width = "120px";
	},
	"a finer screen": () => {
		Object.defineProperty(window, "devicePixelRatio", { value: 2, configurable: true });
	},
};

/** Gives the causes that brought no redraw or were followed by redraws without end; and the size on a screen of higher density. */
export async function countFrames({ webgpu, hasInset }: { webgpu: boolean; hasInset: boolean }) {
	if (webgpu && !(await Engine.IsWebGPUSupported())) {
		return null;
	}
	document.body.innerHTML = '<canvas style="width:100px;height:60px"></canvas><canvas style="width:40px;height:30px"></canvas>';
	const [visible, inset] = document.querySelectorAll("canvas") as unknown as [HTMLCanvasElement, HTMLCanvasElement];
	const canvas = webgpu ? new OffscreenCanvas(128, 64) : visible;
	engine = new Engine(canvas, { adaptToDeviceRatio: true, webgpu });
	await engine.initialize();
	scene = new Scene(engine);
	new FreeCamera("left", new Vector3(-10, 0, -10), scene);
	paint("red", new Color3(1, 0, 0), -10);
	if (webgpu) {
		drawOffscreen(engine, canvas.width, canvas.height);
	} else {
		engine.registerView(visible);
	}
	if (hasInset) {
		const other = new FreeCamera("inset", new Vector3(-10, 1, -10), scene);
		other.rotation.y = 0.3;
		engine.registerView(inset, other);
		// It is nearer to this one, and shows it another level of detail.
		const tree = paint("tree", new Color3(0, 1, 0), -10);
		tree.position.set(-10, 10, -10);
		tree.addLODLevel(9.5, paint("far tree", new Color3(0, 0, 1), -10));
		// Its splats are sorted for one camera after the other.
		new GaussianSplattingMesh("capture", scene).updateData(new Uint8Array(64));
		// Its shadows are finer near the camera.
		const shadows = new CascadedShadowGenerator(64, new DirectionalLight("sun", new Vector3(1, -1, 1), scene));
		shadows.getShadowMap()!.renderList = [...scene.meshes];
	}
	engine.runRenderLoop(() => scene.render());
	const renderer = engine.renderer!;
	const count = async () => {
		const before = renderer.frameCount;
		await rendered(soon);
		return renderer.frameCount - before;
	};
	await rendered(10);
	const wrong: string[] = [];
	for (const [name, cause] of Object.entries(webgpu ? causes : { ...causes, ...pageCauses })) {
		const before = renderer.frameCount;
		await cause();
		await count();
		if (renderer.frameCount === before) {
			wrong.push(`${name}: no picture`);
		}
		await rendered(soon);
		if ((await count()) > 0) {
			wrong.push(`${name}: no rest`);
		}
	}
	const box = scene.getMeshByName("red")!;
	// Scenes that rest for long aren't looked at in every frame.
	const frames = hasInset ? 2 : 1;
	await rendered(80 * frames);
	const before = renderer.frameCount;
	box.position.y = 0.5;
	await rendered(20 * frames);
	if (renderer.frameCount === before) {
		wrong.push("a value after a long rest: no picture");
	}
	const moves = new Animation("moves", "position.y", 60, Animation.ANIMATIONTYPE_FLOAT, Animation.ANIMATIONLOOPMODE_CYCLE);
	moves.setKeys([
		{ frame: 0, value: 0 },
		{ frame: 600, value: 1 },
	]);
	scene.beginDirectAnimation(box, [moves], 0, 600, true);
	await rendered(soon);
	const isMoving = (await count()) > 0;
	const size = [canvas.width, canvas.height];
	engine.dispose();
	Reflect.deleteProperty(window, "devicePixelRatio");
	return { wrong, isMoving, size };
}
