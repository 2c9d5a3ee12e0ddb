import type { Engine } from "../engine/index.ts";
import { listenToUser } from "../engine/userInput.ts";
import type { Node } from "../scene/index.ts";
import { SceneListener } from "./sceneListener.ts";

function digest(bytes: ArrayBuffer): string {
	let [a, b] = [0x811c9dc5, 0x9e3779b9];
	for (const byte of new Uint8Array(bytes)) {
		a = Math.imul(a ^ byte, 0x01000193);
		b = Math.imul(b ^ byte, 0x85ebca6b) + (b >>> 13);
	}
	return `${bytes.byteLength} ${a} ${b | 0}`;
}

/** The browser's audio context. Created with the engine's first sound, and closed with the engine. */
export class AudioOutput {
	readonly listener = new SceneListener();
	private _context: AudioContext | null = null;
	private _updates = new Set<() => void>();
	private readonly _decoded = new Map<string, Promise<WeakRef<AudioBuffer> | undefined>>();
	private readonly _waiting = new AbortController();
	private readonly _end = new AbortController();

	constructor(private readonly _engine: Engine) {
		const frames = _engine.onEndFrameObservable.add(() => this._update());
		_engine.onDisposeObservable.addOnce(() => {
			_engine.onEndFrameObservable.remove(frames);
			outputs.delete(_engine);
			this._waiting.abort();
			this._end.abort();
			void this._context?.close().catch(() => {}); // already closed
			this._context = null;
		});
	}

	get context(): AudioContext {
		if (!this._context) {
			this._context = new AudioContext();
			this._awaitUser(this._context);
			globalThis.document?.addEventListener("visibilitychange", () => this.wake(), { signal: this._end.signal });
		}
		return this._context;
	}

	/** Starts to sound, as soon as the page may. A game that stands still while nobody sees it is silent as well. */
	wake(): void {
		const isHidden = !this._engine.renderEvenInBackground && globalThis.document?.hidden === true;
		void (isHidden ? this.context.suspend() : this.context.resume()).catch(() => {}); // closed meanwhile, or not allowed yet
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

	/**
	 * Three minutes of music take 70 MB, and a level may have the same file in many places: equal ones are decoded once, as long as
	 * somebody uses them.
	 */
	decode(bytes: ArrayBuffer): Promise<AudioBuffer> {
		const key = digest(bytes);
		const known = this._decoded.get(key) ?? Promise.resolve(undefined);
		const decoding = known.then((buffer) => buffer?.deref() ?? this.context.decodeAudioData(bytes));
		this._decoded.set(
			key,
			decoding.then(
				(decoded) => new WeakRef(decoded),
				() => undefined,
			),
		);
		return decoding;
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
