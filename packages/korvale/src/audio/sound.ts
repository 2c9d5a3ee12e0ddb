import type { Engine } from "../engine/index.ts";
import { LoadFile } from "../misc/webRequest.ts";
import type { Scene } from "../scene/index.ts";
import { type AudioOutput, getAudioOutput } from "./audioOutput.ts";
import { SpatialSound } from "./spatialSound.ts";

export const SoundState = { Stopped: 0, Started: 1 } as const;
export type SoundState = (typeof SoundState)[keyof typeof SoundState];

export interface SoundPlayOptions {
	loop?: boolean;
	/** Seconds from the beginning of the file. */
	startOffset?: number;
	/** Seconds after which it ends, if the file doesn't before. */
	duration?: number | undefined;
}

/** The scene may end while a sound is loaded. */
const findOutput = (scene: Scene): AudioOutput | null => (scene.isDisposed ? null : getAudioOutput(scene.getEngine()));

/**
 * Which second of its file a sound should play. Null: what it belongs to is paused, so that nothing is heard. Undefined: it
 * goes on by itself.
 */
export type SoundTime = number | null | undefined;

/** Seconds between a sound and what it belongs to that nobody notices. Correcting less would be heard. */
const unnoticed = 0.05;

const links = Symbol("links");

/** What is heard of a sound, in seconds. */
interface Voice {
	source: AudioBufferSourceNode;
	/** On the sound system's clock: when the file would have begun. */
	origin: number;
}

interface SoundLinks {
	output: AudioOutput | null;
	gain: GainNode | null;
	voice: Voice | null;
	/** The second of the file at which it ends. */
	end: number;
	/** Ends what `keepInStep` has begun. */
	leaveStep: (() => void) | null;
	isDisposed: boolean;
	/** Forgets the scene, with which the sound would end. */
	leaveScene: () => void;
}

/** A sound file, which ends with its scene. Where nothing can be heard, it is a whole but silent object. */
export class Sound {
	name: string;
	/** What was loaded; its `duration` counts seconds. Null where nothing can be heard. */
	readonly buffer: AudioBuffer | null;
	private _volume = 1;
	private _state: SoundState = SoundState.Stopped;
	private _spatial: SpatialSound | null = null;
	/** Off the enumerable fields, as all links are. */
	[links]: SoundLinks;

	private constructor(name: string, buffer: AudioBuffer | null, scene: Scene) {
		this.name = name;
		this.buffer = buffer;
		const output = buffer && findOutput(scene);
		const gain = output?.context.createGain() ?? null;
		gain?.connect(output!.context.destination);
		const ending = scene.onDisposeObservable.addOnce(() => this.dispose());
		const leaveScene = () => void scene.onDisposeObservable.remove(ending);
		this[links] = { output, gain, voice: null, end: 0, leaveStep: null, isDisposed: false, leaveScene };
	}

	/** Rejects when the file can't be loaded or holds no sound. */
	static async CreateAsync(name: string, url: string, scene: Scene): Promise<Sound> {
		const bytes = await LoadFile(url);
		const output = findOutput(scene);
		let buffer: AudioBuffer | null = null;
		try {
			buffer = (await output?.context.decodeAudioData(bytes)) ?? null;
		} catch (error) {
			throw new Error(`"${url}" is not a sound that can be played`, { cause: error });
		}
		return new Sound(name, buffer, scene);
	}

	getClassName(): string {
		return "Sound";
	}

	get state(): SoundState {
		return this._state;
	}

	get volume(): number {
		return this._volume;
	}

	set volume(volume: number) {
		this._volume = volume;
		const { gain } = this[links];
		if (gain) {
			gain.gain.value = volume;
		}
	}

	// ── Position ──

	/** Null while the sound is heard alike everywhere. */
	get spatial(): SpatialSound | null {
		return this._spatial;
	}

	get isSpatial(): boolean {
		return this._spatial !== null;
	}

	set isSpatial(isSpatial: boolean) {
		const { output, gain, isDisposed } = this[links];
		if (isSpatial === this.isSpatial || isDisposed) {
			return;
		}
		this._spatial?.dispose();
		this._spatial = isSpatial ? new SpatialSound(output) : null;
		if (gain && output) {
			gain.disconnect();
			gain.connect(this._spatial?.panner ?? output.context.destination);
		}
	}

	// ── Playing ──

	/** From the beginning, or from the given second. A sound has one voice: it starts anew when it plays already. */
	play({ loop = false, startOffset = 0, duration }: SoundPlayOptions = {}): void {
		const own = this[links];
		if (own.isDisposed) {
			return;
		}
		this.stop();
		this._state = SoundState.Started;
		if (!own.output || !own.gain || !this.buffer) {
			return;
		}
		void own.output.context.resume().catch(() => {}); // the page may not be allowed to sound yet
		const start = Math.min(Math.max(0, startOffset), this.buffer.duration);
		own.end = Math.min(this.buffer.duration, start + (duration ?? Number.POSITIVE_INFINITY));
		this._begin(start, duration, loop);
	}

	private _begin(start: number, duration?: number, loop = false): void {
		const own = this[links];
		const { context } = own.output!; // whoever plays has one
		const source = context.createBufferSource();
		source.buffer = this.buffer;
		source.loop = loop;
		source.connect(own.gain!);
		source.onended = () => {
			if (own.voice?.source !== source) {
				return;
			}
			this._quieten();
			// What it belongs to may not be as far yet.
			if (!own.leaveStep) {
				this.stop();
			}
		};
		source.start(0, start, duration);
		own.voice = { source, origin: context.currentTime - start };
	}

	private _quieten(): void {
		const own = this[links];
		own.voice?.source.stop();
		own.voice?.source.disconnect();
		own.voice = null;
	}

	/**
	 * Keeps what plays now in sync with something in a scene, such as a cinematic, until it is played or stopped anew. By
	 * themselves the two drift apart: while the page is busy, or isn't allowed to sound yet.
	 */
	keepInStep(scene: Scene, getTime: () => SoundTime): void {
		const own = this[links];
		if (own.voice) {
			const frames = scene.onBeforeRenderObservable;
			const observer = frames.add(() => this._step(scene.getEngine(), getTime()));
			own.leaveStep = () => void frames.remove(observer);
		}
	}

	private _step(engine: Engine, time: SoundTime): void {
		const { output, voice, end } = this[links];
		const { context } = output!; // as it has played
		if (time === undefined) {
			if (!voice) {
				this.stop();
			}
			return;
		}
		if (time === null || context.state !== "running") {
			this._quieten();
			return;
		}
		// What is seen stands where it stood when the frame began.
		const late = engine.isInFrame ? (performance.now() - engine.frameStart) / 1000 : 0;
		const wanted = Math.min(end, time + late);
		const offset = voice ? context.currentTime - voice.origin : end;
		if (Math.abs(offset - wanted) > unnoticed) {
			this._quieten();
			this._begin(wanted, end - wanted);
		} else if (!voice) {
			this.stop();
		}
	}

	stop(): void {
		const own = this[links];
		this._state = SoundState.Stopped;
		own.leaveStep?.();
		own.leaveStep = null;
		this._quieten();
	}

	dispose(): void {
		const own = this[links];
		this.stop();
		this.isSpatial = false;
		own.isDisposed = true;
		own.leaveScene();
		own.gain?.disconnect();
		own.gain = null;
	}
}
