import type { Scene } from "korvale";

/** What is going on in this window. Commands, panels and agents' tools ask here, and nowhere else. */
export type Activity =
	| "editing"
	/** A game is exported and compiled. */
	| "preparing"
	/** The game's scene is loaded. Edits still mean the edited one, and are steps of its history. */
	| "loading"
	/** Tree, inspector and commands mean the game's objects. Nothing is recorded, so nothing comes or goes. */
	| "running"
	/** A video is drawn, frame by frame in the edited scene: nobody else may have it meanwhile. */
	| "rendering-video";

let activity: Activity = "editing";

export const getActivity = (): Activity => activity;

/** For whoever begins or ends it. */
export function setActivity(next: Activity): void {
	activity = next;
}

/** From the press on "Play" until "Stop": viewport and time belong to the game, whether it runs already or not. */
export const isPlaying = (): boolean => activity !== "editing" && activity !== "rendering-video";

export const isGameRunning = (): boolean => activity === "running";

export const isRenderingVideo = (): boolean => activity === "rendering-video";

const gameScenes = new WeakSet<Scene>();

export function giveToGame(scene: Scene): void {
	gameScenes.add(scene);
}

/** Whether an object, or a scene itself, is a game's: what changes there ends with the game. */
export function isOfGame(object: unknown): boolean {
	const { getScene } = (object ?? {}) as { getScene?(): Scene | null }; // kinds differ in whether they have one
	const scene = typeof getScene === "function" ? getScene.call(object) : object;
	return gameScenes.has(scene as Scene);
}
