import { Engine, Scene } from "korvale";
import { onFirstPicture } from "korvale-editor-tools";
import { loadScene, scriptsMap } from "./scripts";

/** Stands over the page until the scene is there. If it can't be started, the reason stands there instead. */
function showNotice(): HTMLElement {
	const notice = document.createElement("p");
	notice.innerHTML = '<progress aria-label="Loading" style="width: 100%"></progress>';
	notice.style.cssText = "position: fixed; inset: 0; margin: auto; width: 70%; height: fit-content; color: black; font: 16px/1.5 sans-serif";
	document.body.append(notice);
	return notice;
}

/**
 * Shows an exported scene of the project on a canvas. Returns how to end it.
 * The editor writes each scene of the folder "assets" to public/scene when it is saved. A page that is open already shows it when it
 * is loaded again. Pictures, sounds and other files that are new or were renamed come with "Generate Current Scene" in the editor's
 * menu "File".
 */
export function startGame(canvas: HTMLCanvasElement, sceneName: string): () => void {
	const engine = new Engine(canvas, { antialias: true, audioEngine: true, adaptToDeviceRatio: true });
	// A hidden page only gets one frame a second, in which scripts would move things through walls.
	engine.renderEvenInBackground = false;
	const scene = new Scene(engine);
	const notice = showNotice();
	const progress = notice.querySelector("progress")!;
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
	run().then(
		() => notice.remove(),
		(error) => {
			console.error(`The scene "${sceneName}" could not be started.`, error);
			notice.role = "alert";
			notice.style.background = "white";
			notice.innerText = [
				`The scene "${sceneName}" can't be started.`,
				error instanceof Error ? error.message : error,
				'If it was renamed or removed, name another one where the code of the game calls "startGame".',
			].join("\n");
		},
	);

	return () => {
		notice.remove();
		resizing.disconnect();
		scene.dispose();
		engine.dispose();
	};
}
