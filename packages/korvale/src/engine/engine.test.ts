/*
 * Checks the engine without a GPU: how it sizes canvases, runs its frame loop, slows down when
 * nothing happens, shows several views and ends. A stub takes the renderer's place, and tests
 * steer the engine by changing its `frameCount`, `isBusy` or `isBehind`. Canvases are mostly plain
 * objects, so the sizes are known numbers. Tests either wait for real frames with `frames` or move
 * a fake clock and count them by `frameId`. Engines are collected in one list and disposed after
 * each test, so no loop runs on into the next.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { Animation } from "../animations/index.ts";
import { FreeCamera } from "../cameras/freeCamera.ts";
import { Vector3 } from "../maths/vector3.ts";
import { Scene } from "../scene/scene.ts";
import { Sprite, SpriteManager } from "../sprites/index.ts";
import { Engine } from "./engine.ts";
import { NullEngine } from "./nullEngine.ts";
import type { Renderer } from "./renderer.ts";

const engines: Engine[] = [];

afterEach(() => {
	// `splice(0)` empties the list while handing its engines over. Some tests have already
	// disposed theirs, which does no harm because a second `dispose` returns at once.
	for (const engine of engines.splice(0)) {
		engine.dispose();
	}
});

/** As much of a canvas as sizes need. */
function makeCanvas(clientWidth: number, clientHeight: number, width = 300, height = 150) {
	// There is no `style` or `addEventListener`, so the engine writes no CSS here and has no input
	// element.
	return { clientWidth, clientHeight, width, height } as HTMLCanvasElement;
}

/**
 * With a page width of 0, the default canvas counts as being on no page, and the engine adopts its
 * 300 × 150 pixels.
 */
function makeEngine(canvas: HTMLCanvasElement | null = makeCanvas(0, 0)) {
	const engine = new Engine(canvas);
	engines.push(engine);
	const renderer = {
		setSize: vi.fn(),
		render: vi.fn(),
		beginView: vi.fn(),
		endView: vi.fn(),
		finishView: vi.fn(),
		forgetScene: vi.fn(),
		wipeCaches: vi.fn(),
		dispose: vi.fn(),
		capabilities: { maxTextureSize: 8192, textureFormats: [] },
		drawCalls: 0,
		frameCount: 0,
	} satisfies Renderer;
	// Set directly, without `initialize`, so drawing code isn't loaded. The constructor has
	// already called `resize` by now, so the stub doesn't see that first size.
	engine.renderer = renderer;
	return { engine, renderer: renderer };
}

/**
 * Resolves at the end of the `count`-th frame from now. `count` must be at least 1: from 0 it
 * would go to -1 and the promise would stay open.
 */
const frames = (engine: Engine, count: number) =>
	new Promise<void>((resolve) => {
		const end = engine.onEndFrameObservable.add(() => {
			if (--count === 0) {
				engine.onEndFrameObservable.remove(end);
				resolve();
			}
		});
	});

describe("size", () => {
	test("a canvas without a size in CSS keeps its own on the page, whatever the screen's pixel ratio", () => {
		const style = { width: "", height: "" };
		// Imitates a browser: without CSS, the size on the page follows the resolution; with
		// "300px", it is 300.
		const read = (text: string, resolution: number) => (text ? Number.parseInt(text, 10) : resolution);
		const canvas = {
			width: 300,
			height: 150,
			style,
			get clientWidth() {
				return read(style.width, this.width);
			},
			get clientHeight() {
				return read(style.height, this.height);
			},
		};
		const { engine } = makeEngine(canvas as unknown as HTMLCanvasElement);
		// At ratio 1.5, 300 page pixels become 450 render pixels, which would also widen the
		// canvas on the page to 450. The engine therefore pins the style to 300px. The second
		// `resize` shows that this holds: without the pin, it would go on from 450 to 675.
		for (const ratio of [1.5, 0.8, 2]) {
			engine.hardwareScalingLevel = 1 / ratio;
			engine.resize();
			engine.resize();
			expect([canvas.width, canvas.clientWidth, canvas.clientHeight]).toEqual([300 * ratio, 300, 150]);
		}
	});

	test("follows the canvas on the page and the scaling level", () => {
		const { engine } = makeEngine(makeCanvas(400, 200));
		expect([engine.getRenderWidth(), engine.getRenderHeight()]).toEqual([400, 200]);
		engine.hardwareScalingLevel = 0.5;
		// A new scaling level does nothing by itself. Only `resize` applies it: 400 / 0.5 = 800
		// and 200 / 0.5 = 400.
		expect(engine.getRenderWidth()).toBe(400);
		engine.resize();
		expect([engine.getRenderWidth(), engine.getRenderingCanvas()!.height]).toEqual([800, 400]);
	});

	test("a canvas on no page keeps exactly the pixels that it was given", () => {
		const { engine } = makeEngine();
		const canvas = engine.getRenderingCanvas()!;
		canvas.width = 1280;
		canvas.height = 720;
		// The level must be ignored here; applied to 1280, it would give 5120.
		engine.hardwareScalingLevel = 0.25;
		engine.resize();
		expect([engine.getRenderWidth(), engine.getRenderHeight()]).toEqual([1280, 720]);
	});
});

describe("the frame loop", () => {
	test("runs its functions in order, and lets them go one by one", async () => {
		const { engine } = makeEngine();
		const heard: string[] = [];
		const [a, b] = [() => heard.push("a"), () => heard.push("b")];
		engine.runRenderLoop(a);
		engine.runRenderLoop(b);
		// Adding a function a second time has no effect, so "a" is heard once in the first frame.
		engine.runRenderLoop(a);
		await frames(engine, 1);
		engine.stopRenderLoop(a);
		await frames(engine, 1);
		expect(heard).toEqual(["a", "b", "b"]);
		expect(engine.activeRenderLoops).toEqual([b]);
	});

	test("leaves out no frame when the highest rate is that of the screen", () => {
		// `performance` is replaced too, because `beginFrame` measures time with it.
		vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
		try {
			const { engine } = makeEngine();
			engine.maxFPS = 60;
			engine.runRenderLoop(() => {});
			vi.advanceTimersByTime(1000);
			// A limiter that dropped frames arriving slightly early would lose about every second
			// one and end near 30.
			expect(engine.frameId).toBeGreaterThan(55);
			// Stops the clock while the fake timers are still installed.
			engine.dispose();
		} finally {
			vi.useRealTimers();
		}
	});

	test("holds a frame rate when asked", async () => {
		const { engine } = makeEngine();
		engine.maxFPS = 20;
		engine.runRenderLoop(() => {});
		// Measuring starts at the end of a frame. Four more at 20 per second take about 200 ms;
		// 180 leaves some tolerance.
		await frames(engine, 1);
		const start = performance.now();
		await frames(engine, 4);
		expect(performance.now() - start).toBeGreaterThan(180);
	});
});

describe("a page that lies still", () => {
	beforeEach(() => {
		vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
	});

	afterEach(() => {
		vi.useRealTimers();
	});

	/** After two seconds in which nothing has happened. */
	function openStill({ mayRest = true } = {}) {
		const { engine, renderer } = makeEngine();
		const scene = new Scene(engine);
		// The permission to rest has to be given again in each frame, because `_runFrame` clears
		// it at the start.
		engine.runRenderLoop(() => {
			scene.render();
			if (mayRest) {
				engine.restWhenStill();
			}
		});
		vi.advanceTimersByTime(2000);
		return { engine, renderer: renderer, scene };
	}

	function countFrames(engine: Engine, milliseconds: number) {
		const before = engine.frameId;
		vi.advanceTimersByTime(milliseconds);
		return engine.frameId - before;
	}

	test("has a frame only now and then, where that is asked for", () => {
		const { engine } = openStill();
		// 1600 ms with 10 frames means one every 160 ms.
		expect(countFrames(engine, 1600)).toBe(10);
		// Frames during a rest aren't sampled, so the rate still tells what the page can do.
		expect(engine.getFps()).toBeGreaterThan(50);
		expect(countFrames(openStill({ mayRest: false }).engine, 1600)).toBeGreaterThan(60);
	});

	test("has a frame rate that tells how often something new could be shown", () => {
		const { engine, renderer } = openStill({ mayRest: false });
		expect(engine.getFps()).toBeGreaterThan(50);
		// Busy with an unchanged `frameCount` marks each frame as merely waiting for the GPU. Such
		// frames go on, but don't raise the rate.
		Object.assign(renderer, { isBusy: true });
		vi.advanceTimersByTime(5000);
		expect(engine.getFps()).toBeLessThan(1);
		// One new picture every 500 ms gives a rate of 2, however many frames run in between.
		for (renderer.frameCount = 1; renderer.frameCount < 10; renderer.frameCount++) {
			vi.advanceTimersByTime(500);
		}
		expect(Math.round(engine.getFps())).toBe(2);
	});

	type Still = ReturnType<typeof openStill>;
	// Each cause has to end the rest by itself. The size must differ from the current 300 × 150,
	// since `setSize` otherwise returns without waking.
	const causes: [name: string, cause: (still: Still) => unknown][] = [
		["something that the user does", ({ engine }) => engine.wake()],
		["an animation", ({ scene }) => scene.beginDirectAnimation({}, [], 0, 1)],
		["another size", ({ engine }) => engine.setSize(10, 10)],
		["a new view", ({ engine }) => engine.registerView(makeCanvas(1, 1))],
		["a new loop", ({ engine }) => engine.runRenderLoop(() => {})],
		["somebody who waits for a frame", ({ engine }) => engine.onEndFrameObservable.addOnce(() => {})],
		["somebody who waits for a frame of the scene", ({ scene }) => scene.onAfterRenderObservable.addOnce(() => {})],
	];

	test.each(causes)("has all frames at once after %s, and the first doesn't count the pause", (_, cause) => {
		const still = openStill();
		vi.advanceTimersByTime(100);
		cause(still);
		expect(countFrames(still.engine, 17)).toBe(1);
		// The pause was longer than 100 ms, but the first frame after a rest counts at most 1000 /
		// 60 ms.
		expect(still.engine.getDeltaTime()).toBeLessThan(20);
		expect(countFrames(still.engine, 900)).toBeGreaterThan(50);
		// Some 80 ms of the waking second are left, about 5 frames; the rest of the time brings
		// about 12 more.
		expect(countFrames(still.engine, 2000)).toBeLessThan(30);
	});

	test("moves a pushed camera with its first frame, however soon that comes", () => {
		const { engine, scene } = openStill();
		const camera = new FreeCamera("camera", Vector3.Zero(), scene);
		vi.advanceTimersByTime(100);
		camera.cameraDirection.z = 100;
		engine.wake();
		// Run by hand, so that the fake clock doesn't move between the push and the frame.
		engine.beginFrame();
		scene.render();
		engine.endFrame();
		expect(camera.position.z).toBeGreaterThan(20);
	});

	test("has all frames while a sprite plays, however long it keeps a cell", () => {
		const { engine, scene } = openStill();
		// A cell lasts 5000 ms, far longer than the second after which a still page rests, so
		// changes in the picture alone wouldn't keep the frames coming.
		new Sprite("lamp", new SpriteManager("lamps", null, 1, { width: 1, height: 1 }, scene)).playAnimation(0, 1, true, 5000);
		vi.advanceTimersByTime(2000);
		expect(countFrames(engine, 1600)).toBeGreaterThan(90);
	});

	test("has all frames while something new is drawn, is under way or moves", () => {
		const { engine, renderer, scene } = openStill();
		// Stands for a renderer that draws something new each time: `_choosePace` wakes the engine
		// when the count differs from the last one.
		const draw = scene.onBeforeRenderObservable.add(() => void renderer.frameCount++);
		expect(countFrames(engine, 3000)).toBeGreaterThan(150);
		scene.onBeforeRenderObservable.remove(draw);
		Object.assign(renderer, { isBehind: true });
		expect(countFrames(engine, 3000)).toBeGreaterThan(150);
		Object.assign(renderer, { isBehind: false });
		// 180 frames at 60 per second last 3 seconds, just as long as the frames are counted.
		const moves = new Animation("x", "x", 60, Animation.ANIMATIONTYPE_FLOAT);
		moves.setKeys([
			{ frame: 0, value: 0 },
			{ frame: 180, value: 1 },
		]);
		scene.beginDirectAnimation({ x: 0 }, [moves], 0, 180);
		expect(countFrames(engine, 3000)).toBeGreaterThan(150);
		// Leaves time for the second without events that must pass before the engine rests again.
		vi.advanceTimersByTime(2000);
		expect(countFrames(engine, 1600)).toBe(10);
	});
});

describe("views", () => {
	test("each is drawn in its own size, with its own camera", async () => {
		const { engine, renderer } = makeEngine();
		const scene = new Scene(engine);
		const [main, other] = [new FreeCamera("main", Vector3.Zero(), scene), new FreeCamera("other", Vector3.Zero(), scene)];
		const [big, small] = [makeCanvas(640, 360), makeCanvas(100, 50)];
		const seen: unknown[] = [];
		engine.registerView(big);
		engine.registerView(small, other).customResize = () => engine.setSize(1280, 720);
		engine.runRenderLoop(() => {
			scene.render();
			seen.push([engine.activeView?.camera?.name, engine.getRenderWidth()]);
		});
		await frames(engine, 1);
		// The engine's own canvas is on no page, so the first registered view, `big`, is the main
		// one and comes last. `small` has the 1280 of its `customResize` instead of its 100 page
		// pixels.
		expect(seen).toEqual([
			["other", 1280],
			[undefined, 640],
		]);
		expect(renderer.render.mock.calls.map(([, camera]) => camera)).toEqual([other, main]);
		expect(renderer.beginView.mock.calls).toEqual([[small], [big]]);
		expect(renderer.endView).toHaveBeenCalledTimes(2);
		expect(scene.activeCamera).toBe(main);
		expect(engine.activeView).toBeNull();
		engine.unregisterView(small);
		expect(engine.views).toHaveLength(1);
	});

	// The cases share these canvases. Drawing may change their resolution, but the checks use only
	// identity and the size on the page, which stays.
	const own = makeCanvas(640, 360);
	const hidden = makeCanvas(0, 0);
	const other = makeCanvas(100, 50);

	// An own canvas that isn't registered is added as the last view. If it is registered but
	// disabled, that entry still counts as the main view and is then left out, so nothing takes
	// its place.
	test.each([
		{ name: "the engine's own canvas comes last", canvas: own, views: [other], drawn: [other, own] },
		{ name: "wherever it was registered", canvas: own, views: [own, other], drawn: [other, own] },
		{ name: "it isn't drawn if it is on no page: then the first one comes last", canvas: hidden, views: [own, other], drawn: [other, own] },
		{ name: "or disabled", canvas: own, views: [own, other], disabled: own, drawn: [other] },
		{ name: "a disabled view isn't drawn", canvas: own, views: [other], disabled: other, drawn: [own] },
	])("$name", async ({ canvas, views, disabled, drawn }) => {
		const { engine, renderer } = makeEngine(canvas);
		const scene = new Scene(engine);
		new FreeCamera("camera", Vector3.Zero(), scene);
		for (const target of views) {
			engine.registerView(target).enabled = target !== disabled;
		}
		engine.runRenderLoop(() => scene.render());
		await frames(engine, 1);
		// Compares by identity and order: an unexpected canvas gives -1, and a missing or repeated
		// one changes the list.
		expect(renderer.beginView.mock.calls.map(([target]) => drawn.indexOf(target))).toEqual([...drawn.keys()]);
		// Between frames, the engine keeps the size of the view drawn last. At scaling level 1,
		// that is its width on the page.
		expect(engine.getRenderWidth()).toBe(drawn.at(-1)!.clientWidth);
	});

	test("one in which nothing was rendered keeps its size", async () => {
		const { engine } = makeEngine();
		const canvas = makeCanvas(640, 360, 10, 10);
		engine.registerView(canvas);
		// Views get their size in `prepareView`, which scenes call when they render. This loop
		// renders none, so the canvas stays at 10 instead of 640.
		engine.runRenderLoop(() => {});
		await frames(engine, 2);
		expect(canvas.width).toBe(10);
	});
});

test("an engine ends once, with its scenes", () => {
	const { engine, renderer } = makeEngine();
	const scene = new Scene(engine);
	engine.runRenderLoop(() => scene.render());
	engine.dispose();
	engine.dispose();
	expect(scene.isDisposed).toBe(true);
	expect(renderer.dispose).toHaveBeenCalledTimes(1);
	expect(engine.activeRenderLoops).toEqual([]);
});

test("an engine without a renderer carries scenes", () => {
	const engine = new NullEngine({ renderWidth: 64, renderHeight: 32 });
	// Added by hand, since `makeEngine` didn't create it.
	engines.push(engine);
	const scene = new Scene(engine);
	new FreeCamera("camera", Vector3.Zero(), scene);
	scene.render();
	// 64 / 32, as the camera's viewport has equal shares of width and height.
	expect(engine.getAspectRatio(scene.activeCamera!)).toBe(2);
	expect(engine.inputElement).toBeNull();
});
