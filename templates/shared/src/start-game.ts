import { Engine } from "korvale";
import { showScene } from "korvale-editor-tools";
import { scriptsMap } from "./scripts";

/**
 * Shows an exported scene of the project on a canvas. Returns how to end it. Scripts open further levels with `openScene` of
 * "korvale-editor-tools".
 * The editor writes each scene of the folder "assets" to public/scene when it is saved. A page that is open already shows it when it
 * is loaded again. Pictures, sounds and other files that are new or were renamed come with "Generate Current Scene" in the editor's
 * menu "File".
 * `site` is the folder of the website, for pages that have further ones above them.
 */
export function startGame(canvas: HTMLCanvasElement, sceneName: string, site = "./"): () => void {
	// Phones with three pixels per point would draw more than twice as many, which nobody sees.
	const engine = new Engine(canvas, { antialias: true, audioEngine: true, adaptToDeviceRatio: true, limitDeviceRatio: 2 });
	// A hidden page only gets one frame a second, in which scripts would move things through walls. Leave this out of online games: a
	// host who changes the tab would stop the game for everybody.
	engine.renderEvenInBackground = false;
	const folder = new URL(`${site}scene/`, document.baseURI).href;
	void showScene(engine, folder, sceneName, scriptsMap, { quality: "high" });
	return () => engine.dispose();
}
