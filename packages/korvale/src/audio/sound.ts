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
	/** Seconds after which the sound stops, unless the file ends before. */
	duration?: number | undefined;
}

/** The scene may be disposed while a sound is loading. */
const findOutput = (scene: Scene): AudioOutput | null => (scene.isDisposed ? null : getAudioOutput(scene.getEngine()));

/**
 * The second of the file that a sound should play. Null: its owner is paused, so the sound is paused, too. Undefined: the sound
 * plays independently.
 */
export type SoundTime = number | null | undefined;

/** In seconds. Longer ones may be music, which begins late rather than not at all. */
const shortSound = 3;

/** Seconds by which a sound may differ from its owner without being noticed. Smaller corrections would be audible. */
const unnoticed = 0.05;

const links = Symbol("links");

/** In seconds: a sudden change of volume would click. */
const fadeTime = 0.01;

/** The part of the sound that is played, in seconds. */
interface Voice {
	source: AudioBufferSourceNode;
	/** Fades it out when it is stopped. */
	fade: GainNode;
	/** In the audio context's time: when the beginning of the file would have been played. */
	origin: number;
}

interface SoundLinks {
	output: AudioOutput | null;
	gain: GainNode | null;
	voice: Voice | null;
	/** The second of the file at which it stops. */
	end: number;
	/** Ends the synchronization of `keepInStep`. */
	leaveStep: (() => void) | null;
	isDisposed: boolean;
	/** Removes the observer that disposes the sound with its scene. */
	leaveScene: () => void;
}

/** A sound file. It is disposed with its scene. Where there is no audio, the object works, but is silent. */
export class Sound {
	name: string;
	/** The decoded file, with its `duration` in seconds. Null where there is no audio. */
	readonly buffer: AudioBuffer | null;
	private _volume = 1;
	private _state: SoundState = SoundState.Stopped;
	private _spatial: SpatialSound | null = null;
	/** Not enumerable, like all references to other objects. */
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

	/** Rejects when the file can't be loaded or decoded. */
	static async CreateAsync(name: string, url: string, scene: Scene): Promise<Sound> {
		const bytes = await LoadFile(url);
		const output = findOutput(scene);
		let buffer: AudioBuffer | null = null;
		try {
			buffer = (await output?.decode(bytes)) ?? null;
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
		const { gain, voice, output } = this[links];
		if (gain && voice) {
			gain.gain.setTargetAtTime(volume, output!.context.currentTime, fadeTime); // it is heard
		} else if (gain) {
			gain.gain.cancelScheduledValues(0);
			gain.gain.value = volume;
		}
	}

	// ── Position ──

	/** Null while the sound has no position. */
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

	/** Plays from the beginning, or from the given second. If the sound is already playing, it starts again. */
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
		own.output.wake();
		const start = Math.min(Math.max(0, startOffset), this.buffer.duration);
		own.end = Math.min(this.buffer.duration, start + (duration ?? Number.POSITIVE_INFINITY));
		this._spatial?.begin(loop);
		this._begin(start, duration, loop);
		const length = own.end - start;
		const { voice } = own;
		if (!loop && length < shortSound) {
			// Until the page may sound, the time of the audio stands still: with the first click, all steps and doors so far would be heard.
			setTimeout(() => own.voice === voice && own.output!.context.state === "suspended" && this.stop(), length * 1000);
		}
	}

	private _begin(start: number, duration?: number, loop = false): void {
		const own = this[links];
		const { context } = own.output!; // only called where there is audio
		const source = context.createBufferSource();
		source.buffer = this.buffer;
		source.loop = loop;
		const fade = context.createGain();
		source.connect(fade).connect(own.gain!);
		source.onended = () => {
			fade.disconnect();
			if (own.voice?.source !== source) {
				return;
			}
			this._quieten();
			// The owner may not have reached the start yet.
			if (!own.leaveStep) {
				this.stop();
			}
		};
		source.start(0, start, duration);
		own.voice = { source, fade, origin: context.currentTime - start };
	}

	private _quieten(): void {
		const own = this[links];
		if (own.voice) {
			const { currentTime } = own.output!.context; // it was playing
			own.voice.fade.gain.setTargetAtTime(0, currentTime, fadeTime);
			// Until the page may sound, no time passes: all that has ended would fade out together with the first click.
			own.voice.source.stop(currentTime > 0 ? currentTime + 5 * fadeTime : 0);
		}
		own.voice = null;
	}

	/**
	 * Keeps the current playback in sync with something in a scene, such as a cinematic, until the sound is played or stopped
	 * again. Otherwise the two would drift apart while the page is busy, or isn't allowed to play sounds yet.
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
		const { context } = output!; // it was playing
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
		// The frame shows the state at its beginning.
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
