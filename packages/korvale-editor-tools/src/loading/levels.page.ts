// A game with several levels on a page that has more than the game: a menu before it and, if asked for, a long text.

import { Color4, Engine, FileReading, FreeCamera, MeshBuilder, Scene, SceneSerializer, Vector3 } from "korvale";
import { openScene, showScene } from "../index.ts";

let engine: Engine;
/** What scripts have told. */
let heard: string[] = [];
let isFailing = false;
const levels = new Map<string, string>();

const colors: Record<string, Color4> = {
	title: new Color4(0, 0, 1, 1),
	first: new Color4(1, 0, 0, 1),
	second: new Color4(0, 1, 0, 1),
};

async function provideLevels() {
	const maker = new Engine(null);
	for (const [name, color] of Object.entries(colors)) {
		const scene = new Scene(maker);
		scene.clearColor = color;
		new FreeCamera("camera", new Vector3(0, 0, -500), scene);
		MeshBuilder.CreateBox("box", { size: 100 }, scene).metadata = { scripts: [{ key: "player.ts", enabled: true }] };
		levels.set(`${name}.korvale`, JSON.stringify(await SceneSerializer.SerializeAsync(scene)));
	}
	maker.dispose();
	FileReading.read = async (url) => {
		const text = levels.get(url.split("/").at(-1)!);
		if (!text) {
			throw new Error("there is no such file");
		}
		return new TextEncoder().encode(text).buffer;
	};
}

/** As the skill for scripts tells to write one. */
class Player {
	private readonly _name: string;

	constructor(private readonly _mesh: { getScene(): Scene }) {
		this._name = Object.keys(colors).find((name) => this._mesh.getScene().clearColor.equals(colors[name]!))!;
	}

	onStart() {
		const scene = this._mesh.getScene();
		const ending = new AbortController();
		scene.onDisposeObservable.addOnce(() => ending.abort());
		const next = { title: "first", first: "second", second: "title" }[this._name]!;
		window.addEventListener("keydown", ({ code }) => code === "KeyN" && void openScene(scene, next), { signal: ending.signal });
		window.addEventListener("keydown", ({ code }) => code === "KeyM" && void openScene(scene, "missing").catch(() => {}), {
			signal: ending.signal,
		});
		heard.push(`${this._name} starts`);
	}

	onUpdate() {
		if (isFailing) {
			throw new Error("no saved game");
		}
		if (heard.at(-1) !== this._name) {
			heard.push(this._name);
		}
	}
}

export async function start(style: string, before = "", after = ""): Promise<void> {
	await provideLevels();
	document.body.innerHTML = `${before}<canvas style="${style}"></canvas>${after}`;
	engine = new Engine(document.querySelector("canvas"));
	await showScene(engine, "/scene/", "title", { "player.ts": { default: Player } });
}

const mounted = new Map<string, Engine>();

/** A scene among the text of a page, as components of websites show one. */
export async function mount(place: string, level: string): Promise<void> {
	const canvas = document.createElement("canvas");
	canvas.style.cssText = "width: 200px; height: 100px";
	document.getElementById(place)!.append(canvas);
	const engine = new Engine(canvas, { adaptToDeviceRatio: true });
	mounted.set(place, engine);
	await showScene(engine, "/scene/", level, { "player.ts": { default: Player } });
}

export function unmount(place: string): void {
	mounted.get(place)!.dispose();
	mounted.delete(place);
	document.getElementById(place)!.replaceChildren();
}

export async function openArticle(places: string[]): Promise<void> {
	await provideLevels();
	document.body.innerHTML = places.map((place) => `<p style="height: 400px">About it</p><div id="${place}"></div>`).join("");
}

/**
 * As some frameworks do with each component while a page is developed, and others when the next page takes its place. Tells whether
 * there still is something of the game.
 */
export async function leaveAtOnce(): Promise<boolean> {
	document.body.innerHTML = "<canvas></canvas>";
	const canvas = document.querySelector("canvas")!;
	engine = new Engine(canvas);
	const showing = showScene(engine, "/scene/", "title", {});
	const { nextSibling } = canvas;
	engine.dispose();
	document.body.insertBefore(document.createElement("main"), nextSibling);
	await showing;
	return canvas.hasAttribute("tabindex") || document.body.children.length > 2;
}

export const read = () => ({
	heard: heard.splice(0),
	scenes: engine.scenes.length,
	loops: engine.activeRenderLoops.length,
	frames: engine.renderer!.frameCount,
	hasKeyboard: document.activeElement === engine.inputElement,
});

/** Makes the canvas narrower. Tells whether it still has its picture when the browser is about to show the page. */
export async function narrow(): Promise<boolean> {
	const canvas = document.querySelector("canvas")!;
	const { width } = canvas;
	await new Promise<void>((resolve) =>
		new ResizeObserver((_, observer) => {
			if (canvas.style.width === "50%") {
				observer.disconnect();
				resolve();
			}
			canvas.style.width = "50%";
		}).observe(canvas),
	);
	return canvas.width === width;
}

/** Turns the camera for some frames, so that each has something new. */
export async function turn(frames: number): Promise<void> {
	for (let frame = 0; frame < frames; frame++) {
		engine.scenes[0]!.activeCamera!.position.x++;
		await new Promise<unknown>((resolve) => engine.onEndFrameObservable.addOnce(resolve));
	}
}

/** Twice, as hasty players do. */
export function askForNext(): void {
	for (const _ of ["pressed", "pressed again"]) {
		window.dispatchEvent(new KeyboardEvent("keydown", { code: "KeyN" }));
	}
}

/** Errors that are expected. */
const isExpected = (event: Event) => event.preventDefault();

export function fail(value: boolean): void {
	addEventListener("error", isExpected);
	isFailing = value;
}

export function stop(): void {
	engine?.dispose();
	[...mounted.keys()].forEach(unmount);
	heard = [];
	isFailing = false;
	document.body.innerHTML = "";
}
