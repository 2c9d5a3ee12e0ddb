import type { Engine } from "../engine/index.ts";
import type { Node } from "../scene/index.ts";
import { SceneListener } from "./sceneListener.ts";

/** The browser's sound system, opened by an engine's first sound and closed with the engine. */
export class AudioOutput {
	readonly listener = new SceneListener();
	private _context: AudioContext | null = null;
	private _updates = new Set<() => void>();
	private readonly _waiting = new AbortController();

	constructor(engine: Engine) {
		const frames = engine.onEndFrameObservable.add(() => this._update());
		engine.onDisposeObservable.addOnce(() => {
			engine.onEndFrameObservable.remove(frames);
			outputs.delete(engine);
			this._waiting.abort();
			void this._context?.close().catch(() => {}); // closed already
			this._context = null;
		});
	}

	get context(): AudioContext {
		if (!this._context) {
			this._context = new AudioContext();
			this._awaitUser(this._context);
		}
		return this._context;
	}

	/** Browsers keep a page silent until its user does something, and would keep what plays by then silent for good. */
	private _awaitUser(context: AudioContext): void {
		const { signal } = this._waiting;
		const resume = () =>
			void context.resume().then(
				() => this._waiting.abort(),
				() => {}, // closed meanwhile
			);
		for (const event of ["pointerdown", "pointerup", "keydown"]) {
			globalThis.addEventListener?.(event, resume, { capture: true, passive: true, signal });
		}
	}

	/** Called after each frame, when everything has its new position. */
	follow(update: () => void): () => void {
		this._updates.add(update);
		update();
		return () => this._updates.delete(update);
	}

	private _update(): void {
		if (this._context && this._updates.size > 0) {
			this.listener.place(this._context.listener);
			for (const update of this._updates) {
				update();
			}
		}
	}
}

const outputs = new Map<Engine, AudioOutput>();

/** Null where nothing can be heard: in Node, and for engines made without audio. */
export function getAudioOutput(engine: Engine): AudioOutput | null {
	if (engine.options.audioEngine === false || engine.isDisposed || typeof AudioContext === "undefined") {
		return null;
	}
	let output = outputs.get(engine);
	if (!output) {
		output = new AudioOutput(engine);
		outputs.set(engine, output);
	}
	return output;
}

/** From now on the sounds of this engine are heard from where the camera is. Null: from where the listener stands. */
export function listenFrom(engine: Engine, camera: Node | null): void {
	getAudioOutput(engine)?.listener.attach(camera);
}
