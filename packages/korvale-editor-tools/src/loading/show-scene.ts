import { type Engine, GetReason, Scene } from "korvale";
import type { ScriptsMap } from "../scripts/run-scripts.ts";
import { CanvasNotice } from "./canvas-notice.ts";
import { onFirstPicture } from "./first-frame.ts";
import { describeFailure } from "./game-page.ts";
import { getSceneSource, type LoadSceneOptions, loadScene } from "./load-scene.ts";

/** A script's field for a scene holds the name of its file. */
const toFileName = (name: string) => name.replace(/(\.korvale)?$/, ".korvale");

/** Loads an exported scene and draws it from then on. Resolves after its first frame. */
async function start(scene: Scene, folder: string, name: string, scriptsMap: ScriptsMap, options: LoadSceneOptions): Promise<void> {
	const engine = scene.getEngine();
	await loadScene(folder, toFileName(name), scene, scriptsMap, { ...options, controls: "own" });
	// The game begins when all of it can be seen.
	await Promise.allSettled(scene.meshes.map((mesh) => (mesh.material ?? scene.defaultMaterial).forceCompilationAsync(mesh)));
	if (scene.isDisposed) {
		return;
	}
	const draw = () => scene.render();
	engine.runRenderLoop(draw);
	scene.onDisposeObservable.addOnce(() => engine.stopRenderLoop(draw));
	await new Promise<unknown>((resolve) => scene.onAfterRenderObservable.addOnce(resolve));
}

/** Shows the player why a scene doesn't begin. */
function tellFailure(engine: Engine, name: string, error: unknown): string {
	const title = `The scene "${name}" can't be started.`;
	const advice = "If it was renamed or removed, the code of the game has to name another one.";
	CanvasNotice.of(engine)?.showError(`${title}\n${describeFailure(error, advice)}`);
	return title;
}

/**
 * Shows an exported scene on the canvas of a new engine, as the first one of a game. Until the player sees it, the canvas shows how
 * far it has loaded; if it can't be started, the reason.
 */
export async function showScene(
	engine: Engine,
	folder: string,
	name: string,
	scriptsMap: ScriptsMap,
	options: LoadSceneOptions = {},
): Promise<void> {
	const notice = CanvasNotice.of(engine);
	// A canvas that gets another size is empty: a frame has to follow before the browser shows it.
	const resizing = new ResizeObserver(() => engine.onBeginFrameObservable.addOnce(() => engine.resize()));
	engine.onDisposeObservable.addOnce(() => resizing.disconnect());
	const scene = new Scene(engine);
	try {
		notice?.showProgress(0);
		await engine.initialize();
		if (scene.isDisposed) {
			return;
		}
		resizing.observe(engine.getRenderingCanvas()!); // players see one
		await start(scene, folder, name, scriptsMap, { ...options, onProgress: (fraction) => notice?.showProgress(fraction) });
		onFirstPicture(scene, () => notice?.remove());
	} catch (error) {
		console.error(tellFailure(engine, name, error), error);
	}
}

const openings = new WeakMap<Scene, Promise<Scene>>();

/**
 * Opens the next level of a game, or the same one anew: loads an exported scene by its name, shows it in place of `former`, and ends
 * that with all that belongs to it. Until then, `former` goes on, and so it does when the new one can't be loaded. Other scenes stay.
 */
export function openScene(former: Scene, name: string): Promise<Scene> {
	// Whoever stands at the exit asks for the next level in each frame.
	let opening = openings.get(former);
	if (!opening) {
		opening = replaceScene(former, name);
		openings.set(former, opening);
		opening.catch(() => openings.delete(former));
	}
	return opening;
}

async function replaceScene(former: Scene, name: string): Promise<Scene> {
	const { folder, scriptsMap, options } = getSceneSource(former);
	const engine = former.getEngine();
	const scene = new Scene(engine);
	try {
		await start(scene, folder, name, scriptsMap, options);
		// Only now, so that both levels share what they have in common: images and shaders.
		former.dispose();
		// Another level may have been missing before.
		CanvasNotice.of(engine)?.remove();
		return scene;
	} catch (error) {
		scene.dispose();
		throw new Error(`${tellFailure(engine, name, error)} ${GetReason(error)}`, { cause: error });
	}
}
