import { Animation, Engine, type EngineOptions, SceneLoader } from "korvale";
import { configureDecoders } from "../../../loader/decoders.ts";
import "../../../loader/readers.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { tabRing } from "../../../ui/tab-ring.ts";
import type { Editor } from "../../main.tsx";

const options: EngineOptions = {
	antialias: true,
	audioEngine: true,
	adaptToDeviceRatio: true,
	useHighPrecisionFloats: true,
	useHighPrecisionMatrix: true,
	powerPreference: "high-performance",
	failIfMajorPerformanceCaveat: false,
	useExactSrgbConversions: true,
};

/**
 * The engine draws into one of these canvases, and the viewport shows it. A canvas can never switch between WebGL and WebGPU, so
 * there is one for each.
 */
const canvases: Partial<Record<"webgl" | "webgpu", HTMLCanvasElement>> = {};

function createCanvas(): HTMLCanvasElement {
	const canvas = document.createElement("canvas");
	canvas.tabIndex = -1;
	canvas.className = `block h-full w-full touch-none select-none object-contain ${tabRing}`;
	return canvas;
}

async function createEngine(kind: "webgl" | "webgpu"): Promise<Engine> {
	canvases[kind] ??= createCanvas();
	const engine = new Engine(canvases[kind], { ...options, webgpu: kind === "webgpu" });
	try {
		await engine.initialize();
	} catch (error) {
		engine.dispose();
		throw error;
	}
	// The viewport's own context menu opens over the canvas.
	engine.leaveContextMenuAlone = true;
	return engine;
}

/** As far as it is used here. The types of `navigator.gpu` come only with extra declarations. */
interface Gpu {
	requestAdapter(): Promise<{ requestDevice(): Promise<{ queue: { onSubmittedWorkDone(): Promise<void> }; destroy(): void }> }>;
	getPreferredCanvasFormat(): string;
}

/** Without a GPU, some browsers support WebGPU but can't show the result in a canvas: the viewport would stay empty. */
async function proveThatWebGPUShows(): Promise<void> {
	const { gpu } = navigator as unknown as { gpu: Gpu }; // only asked where there is one
	const device = await (await gpu.requestAdapter()).requestDevice();
	const context = new OffscreenCanvas(1, 1).getContext("webgpu" as "2d") as unknown as {
		configure(options: object): void;
		getCurrentTexture(): unknown;
	};
	context.configure({ device, format: gpu.getPreferredCanvasFormat() });
	context.getCurrentTexture();
	try {
		await device.queue.onSubmittedWorkDone();
	} catch {
		throw new Error("the browser can't draw on this machine");
	} finally {
		device.destroy();
	}
}

/** A project that asks for WebGPU gets WebGL where WebGPU is missing or fails to start. */
export async function startEngine(editor: Editor): Promise<Engine> {
	configureDecoders();
	SceneLoader.ShowLoadingScreen = false;
	Animation.AllowMatricesInterpolation = true;

	const wantsWebGPU = new URLSearchParams(location.search).get("isWebGPU") === "true";
	if (wantsWebGPU && (await Engine.IsWebGPUSupported())) {
		try {
			await proveThatWebGPUShows();
			return await createEngine("webgpu");
		} catch (error) {
			editor.layout.console.error(`WebGPU could not be started, so the viewport uses WebGL: ${reasonOf(error)}`);
		}
	}
	return createEngine("webgl");
}
