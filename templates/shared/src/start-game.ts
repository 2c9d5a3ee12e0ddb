import { Engine, Scene } from "korvale";
import { loadScene, scriptsMap } from "./scripts";

/**
 * Shows an exported scene of the project on a canvas. Returns how to end it.
 * "example" is the scene assets/example.scene, as the editor writes it to public/scene at each save.
 */
export function startGame(canvas: HTMLCanvasElement, sceneName = "example"): () => void {
	const engine = new Engine(canvas, { antialias: true, audioEngine: true, adaptToDeviceRatio: true });
	const scene = new Scene(engine);
	const resizing = new ResizeObserver(() => engine.resize());

	async function run() {
		await engine.initialize();
		await loadScene("/scene/", `${sceneName}.korvale`, scene, scriptsMap, { quality: "high" });
		// The game begins when all of it can be seen.
		await Promise.allSettled(scene.meshes.map((mesh) => (mesh.material ?? scene.defaultMaterial).forceCompilationAsync(mesh)));
		if (scene.isDisposed) {
			return;
		}
		scene.activeCamera?.attachControl();
		engine.runRenderLoop(() => scene.render());
		resizing.observe(canvas);
	}
	run().catch((error) => console.error(`The scene "${sceneName}" could not be started.`, error));

	return () => {
		resizing.disconnect();
		scene.dispose();
		engine.dispose();
	};
}
