import { Animation, Engine, type EngineOptions, SceneLoader } from "korvale";
import type { Editor } from "../../main.tsx";
import { configureDecoders } from "./decoders.ts";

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

/** The engine draws here; the views copy from it. A canvas serves one kind of graphics for ever, and every engine of that kind. */
const workingCanvases: Partial<Record<"webgl" | "webgpu", HTMLCanvasElement>> = {};

async function createEngine(kind: "webgl" | "webgpu", inputElement: HTMLElement): Promise<Engine> {
	workingCanvases[kind] ??= document.createElement("canvas");
	const engine = new Engine(workingCanvases[kind], { ...options, webgpu: kind === "webgpu" });
	try {
		await engine.initialize();
	} catch (error) {
		engine.dispose();
		throw error;
	}
	engine.inputElement = inputElement;
	// The viewport's own context menu opens over the canvas.
	engine.leaveContextMenuAlone = true;
	return engine;
}

/** A project that asks for WebGPU gets WebGL where WebGPU is missing or fails to start. */
export async function startEngine(editor: Editor, inputElement: HTMLElement): Promise<Engine> {
	configureDecoders();
	SceneLoader.ShowLoadingScreen = false;
	Animation.AllowMatricesInterpolation = true;

	const wantsWebGPU = new URLSearchParams(location.search).get("isWebGPU") === "true";
	if (wantsWebGPU && (await Engine.IsWebGPUSupported())) {
		try {
			return await createEngine("webgpu", inputElement);
		} catch (error) {
			const reason = error instanceof Error ? error.message : error;
			editor.layout.console.error(`WebGPU could not be started, so the viewport uses WebGL: ${reason}`);
		}
	}
	return createEngine("webgl", inputElement);
}
