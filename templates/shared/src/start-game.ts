import { Engine, Scene } from "korvale";
import { onFirstPicture } from "korvale-editor-tools";
import { loadScene, scriptsMap } from "./scripts";

/** Stands over the page until the scene is there. */
function showProgress(): HTMLProgressElement {
	const progress = document.createElement("progress");
	progress.ariaLabel = "Loading";
	progress.style.cssText = "position: fixed; top: 50%; left: 30%; width: 40%";
	document.body.append(progress);
	return progress;
}

/**
 * Shows an exported scene of the project on a canvas. Returns how to end it.
 * "example" is the scene assets/example.scene, as the editor writes it to public/scene at each save. A page that is open
 * already shows it when it is loaded again. Pictures, sounds and other files that are new or were renamed come with "Generate
 * Current Scene" in the editor's menu "File".
 */
export function startGame(canvas: HTMLCanvasElement, sceneName = "example"): () => void {
	const engine = new Engine(canvas, { antialias: true, audioEngine: true, adaptToDeviceRatio: true });
	const scene = new Scene(engine);
	const progress = showProgress();
	const resizing = new ResizeObserver(() => engine.resize());

	async function run() {
		await engine.initialize();
		// Beside the page, wherever on the web server that is.
		const folder = new URL("scene/", document.baseURI).href;
		const onProgress = (value: number) => {
			progress.value = value;
		};
		// A script's field for a scene holds the name of its file.
		const file = sceneName.replace(/(\.korvale)?$/, ".korvale");
		await loadScene(folder, file, scene, scriptsMap, { quality: "high", onProgress });
		// The game begins when all of it can be seen.
		await Promise.allSettled(scene.meshes.map((mesh) => (mesh.material ?? scene.defaultMaterial).forceCompilationAsync(mesh)));
		if (scene.isDisposed) {
			return;
		}
		scene.activeCamera?.attachControl();
		engine.runRenderLoop(() => scene.render());
		resizing.observe(canvas);
		await new Promise<void>((resolve) => onFirstPicture(scene, resolve));
	}
	run()
		.catch((error) => console.error(`The scene "${sceneName}" could not be started.`, error))
		.finally(() => progress.remove());

	return () => {
		progress.remove();
		resizing.disconnect();
		scene.dispose();
		engine.dispose();
	};
}
