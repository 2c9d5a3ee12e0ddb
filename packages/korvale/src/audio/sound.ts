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

const links = Symbol("links");

interface SoundLinks {
	output: AudioOutput | null;
	gain: GainNode | null;
	voice: AudioBufferSourceNode | null;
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
		this[links] = { output, gain, voice: null, isDisposed: false, leaveScene };
	}

	/** Rejects when the file can't be loaded or holds no sound. */
	static async CreateAsync(name: string, url: string, scene: Scene): Promise<Sound> {
		const bytes = await LoadFile(url);
		const output = findOutput(scene);
		let buffer: AudioBuffer | null = null;
		try {
			buffer = (await output?.context.decodeAudioData(bytes)) ?? null;
		} catch (error) {
			throw new Error(`"${url}" is no sound that can be played`, { cause: error });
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

	// ── Place ──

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
		const { context } = own.output;
		void context.resume().catch(() => {}); // the page may not be allowed to sound yet
		const voice = context.createBufferSource();
		voice.buffer = this.buffer;
		voice.loop = loop;
		voice.connect(own.gain);
		voice.onended = () => {
			if (own.voice === voice) {
				this.stop();
			}
		};
		voice.start(0, Math.min(Math.max(0, startOffset), this.buffer.duration), duration);
		own.voice = voice;
	}

	stop(): void {
		const own = this[links];
		this._state = SoundState.Stopped;
		own.voice?.stop();
		own.voice?.disconnect();
		own.voice = null;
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
