import { Animation, Engine, type EngineOptions, SceneLoader } from "korvale";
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
 * The window's engine, drawing into a canvas of its own that the views copy from. A project that asks for WebGPU gets
 * WebGL where WebGPU is missing or fails to start.
 */
export async function startEngine(editor: Editor, canvas: HTMLCanvasElement): Promise<Engine> {
	SceneLoader.ShowLoadingScreen = false;
	Animation.AllowMatricesInterpolation = true;

	const wantsWebGPU = new URLSearchParams(location.search).get("isWebGPU") === "true";
	if (wantsWebGPU && (await Engine.IsWebGPUSupported())) {
		const engine = new Engine(canvas, { ...options, webgpu: true });
		try {
			await engine.initialize();
			return engine;
		} catch (error) {
			engine.dispose();
			editor.layout.console.error(
				`WebGPU could not be started, the viewport uses WebGL: ${error instanceof Error ? error.message : error}`,
			);
		}
	}
	const engine = new Engine(canvas, options);
	await engine.initialize();
	return engine;
}
