import type { Engine } from "../engine/index.ts";
import { listenToUser } from "../engine/userInput.ts";
import type { Node } from "../scene/index.ts";
import { SceneListener } from "./sceneListener.ts";

/** The browser's audio context. Created with the engine's first sound, and closed with the engine. */
export class AudioOutput {
	readonly listener = new SceneListener();
	private _context: AudioContext | null = null;
	private _updates = new Set<() => void>();
	private readonly _waiting = new AbortController();

	constructor(private readonly _engine: Engine) {
		const frames = _engine.onEndFrameObservable.add(() => this._update());
		_engine.onDisposeObservable.addOnce(() => {
			_engine.onEndFrameObservable.remove(frames);
			outputs.delete(_engine);
			this._waiting.abort();
			void this._context?.close().catch(() => {}); // already closed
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

	/** Browsers mute a page until the user interacts with it. Sounds that are already playing would stay muted, so they start then. */
	private _awaitUser(context: AudioContext): void {
		const resume = () =>
			void context.resume().then(
				() => this._waiting.abort(),
				() => {}, // closed meanwhile
			);
		listenToUser(this._engine, ["pointerdown", "pointerup", "keydown"], resume, this._waiting.signal);
	}

	/** Called after each frame, when all positions are up to date. */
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

/** Null where there is no audio: in Node, and for engines created without it. */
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

/** Moves the listener of this engine with the camera. Null: uses the listener's own position. */
export function listenFrom(engine: Engine, camera: Node | null): void {
	getAudioOutput(engine)?.listener.attach(camera);
}
