import type { Scene } from "korvale";
import { Observable } from "korvale/observable";

/** What is going on in this window. Commands, panels and agents' tools ask here, and nowhere else. */
export type Activity =
	| "editing"
	/** A game is exported and compiled. */
	| "preparing"
	/** The game's scene is loaded. Edits still mean the edited one, and are steps of its history. */
	| "loading"
	/** Scene tree, inspector and commands refer to the game's objects. Nothing is recorded for undo, so nothing can be added or removed. */
	| "running"
	/** A video is rendered frame by frame from the edited scene, so nothing else may change it. */
	| "rendering-video";

let activity: Activity = "editing";
const onVideoEndedObservable = new Observable<void>();

export const getActivity = (): Activity => activity;

/** For the code that begins or ends an activity. */
export function setActivity(next: Activity): void {
	if (isRenderingVideo()) {
		onVideoEndedObservable.notify();
	}
	activity = next;
}

/** From the click on "Play" until "Stop", whether the game is running yet or not: viewport and timers belong to the game. */
export const isPlaying = (): boolean => activity !== "editing" && activity !== "rendering-video";

export const isStartingGame = (): boolean => activity === "preparing" || activity === "loading";

export const isGameRunning = (): boolean => activity === "running";

export const isRenderingVideo = (): boolean => activity === "rendering-video";

/** For what has changed elsewhere: the rest of the video would show it. */
export async function waitForVideo(): Promise<void> {
	if (isRenderingVideo()) {
		await new Promise<void>((resolve) => onVideoEndedObservable.addOnce(() => resolve()));
	}
}

let isLeaving = false;

/** Notified when `isLeavingScene` changes. */
export const onLeavingSceneObservable = new Observable<boolean>();

/**
 * The user has decided to close the open scene, maybe after a last save, and what changes from now on may be lost. A game can be
 * running at the same time.
 */
export const isLeavingScene = (): boolean => isLeaving;

/** For the code that closes a scene. False: the next one is open, or the old one stays. */
export function setLeavingScene(value: boolean): void {
	if (value !== isLeaving) {
		isLeaving = value;
		onLeavingSceneObservable.notify(value);
	}
}

const gameScenes = new WeakSet<Scene>();

export function giveToGame(scene: Scene): void {
	gameScenes.add(scene);
}

/** Whether a scene, or the scene of an object, belongs to a game: changes there are gone when the game ends. */
export function isOfGame(object: unknown): boolean {
	const { getScene } = (object ?? {}) as { getScene?(): Scene | null }; // some kinds of objects have none
	const scene = typeof getScene === "function" ? getScene.call(object) : object;
	return gameScenes.has(scene as Scene);
}
