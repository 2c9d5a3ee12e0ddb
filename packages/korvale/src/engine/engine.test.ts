import { afterEach, describe, expect, test, vi } from "vitest";
import { FreeCamera } from "../cameras/freeCamera.ts";
import { Vector3 } from "../maths/vector3.ts";
import { Scene } from "../scene/scene.ts";
import type { Drawing } from "./drawing.ts";
import { Engine } from "./engine.ts";
import { NullEngine } from "./nullEngine.ts";

const engines: Engine[] = [];

afterEach(() => {
	for (const engine of engines.splice(0)) {
		engine.dispose();
	}
});

/** As much of a canvas as sizes need. */
function makeCanvas(clientWidth: number, clientHeight: number, width = 300, height = 150) {
	return { clientWidth, clientHeight, width, height } as HTMLCanvasElement;
}

function makeEngine(canvas: HTMLCanvasElement | null = makeCanvas(0, 0)) {
	const engine = new Engine(canvas);
	engines.push(engine);
	const drawing = {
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
		pictures: 0,
	} satisfies Drawing;
	engine.drawing = drawing;
	return { engine, drawing };
}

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
	test("follows the canvas on the page and the scaling level", () => {
		const { engine } = makeEngine(makeCanvas(400, 200));
		expect([engine.getRenderWidth(), engine.getRenderHeight()]).toEqual([400, 200]);
		engine.hardwareScalingLevel = 0.5;
		expect(engine.getRenderWidth()).toBe(400);
		engine.resize();
		expect([engine.getRenderWidth(), engine.getRenderingCanvas()!.height]).toEqual([800, 400]);
	});

	test("a canvas on no page keeps exactly the pixels that it was given", () => {
		const { engine } = makeEngine();
		const canvas = engine.getRenderingCanvas()!;
		canvas.width = 1280;
		canvas.height = 720;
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
		engine.runRenderLoop(a);
		await frames(engine, 1);
		engine.stopRenderLoop(a);
		await frames(engine, 1);
		expect(heard).toEqual(["a", "b", "b"]);
		expect(engine.activeRenderLoops).toEqual([b]);
	});

	test("leaves out no frame when the highest rate is that of the screen", () => {
		vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
		try {
			const { engine } = makeEngine();
			engine.maxFPS = 60;
			engine.runRenderLoop(() => {});
			vi.advanceTimersByTime(1000);
			expect(engine.frameId).toBeGreaterThan(55);
			engine.dispose();
		} finally {
			vi.useRealTimers();
		}
	});

	test("holds a frame rate when asked", async () => {
		const { engine } = makeEngine();
		engine.maxFPS = 20;
		engine.runRenderLoop(() => {});
		await frames(engine, 1);
		const start = performance.now();
		await frames(engine, 4);
		expect(performance.now() - start).toBeGreaterThan(180);
	});
});

describe("views", () => {
	test("each is drawn in its own size, with its own camera", async () => {
		const { engine, drawing } = makeEngine();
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
		expect(seen).toEqual([
			[undefined, 640],
			["other", 1280],
		]);
		expect(drawing.render.mock.calls.map(([, camera]) => camera)).toEqual([main, other]);
		expect(drawing.beginView.mock.calls).toEqual([[big], [small]]);
		expect(drawing.endView).toHaveBeenCalledTimes(2);
		expect(scene.activeCamera).toBe(main);
		expect(engine.activeView).toBeNull();
		engine.unregisterView(small);
		expect(engine.views).toHaveLength(1);
	});

	test("one in which nothing was rendered keeps its size", async () => {
		const { engine } = makeEngine();
		const canvas = makeCanvas(640, 360, 10, 10);
		engine.registerView(canvas);
		engine.runRenderLoop(() => {});
		await frames(engine, 2);
		expect(canvas.width).toBe(10);
	});
});

test("an engine ends once, with its scenes", () => {
	const { engine, drawing } = makeEngine();
	const scene = new Scene(engine);
	engine.runRenderLoop(() => scene.render());
	engine.dispose();
	engine.dispose();
	expect(scene.isDisposed).toBe(true);
	expect(drawing.dispose).toHaveBeenCalledTimes(1);
	expect(engine.activeRenderLoops).toEqual([]);
});

test("an engine without pictures carries scenes", () => {
	const engine = new NullEngine({ renderWidth: 64, renderHeight: 32 });
	engines.push(engine);
	const scene = new Scene(engine);
	new FreeCamera("camera", Vector3.Zero(), scene);
	scene.render();
	expect(engine.getAspectRatio(scene.activeCamera!)).toBe(2);
	expect(engine.inputElement).toBeNull();
});
