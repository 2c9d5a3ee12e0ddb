// For `sounds.page.test.ts`: what comes out of the engine, left and right apart.

import { Engine, FreeCamera, getAudioOutput, listenFrom, Scene, Sound, SoundState, TransformNode, Vector3 } from "../index.ts";

const tone = (seconds: number) => Math.sin(seconds * Math.PI * 2 * 400) * 0.6;

/** One second, 16 bits, as a ".wav" file. */
function makeTone(read = tone): string {
	const rate = 8000;
	const bytes = new DataView(new ArrayBuffer(44 + rate * 2));
	const write = (at: number, text: string) => new Uint8Array(bytes.buffer).set(new TextEncoder().encode(text), at);
	write(0, "RIFF");
	bytes.setUint32(4, 36 + rate * 2, true);
	write(8, "WAVEfmt ");
	bytes.setUint32(16, 16, true);
	bytes.setUint16(20, 1, true);
	bytes.setUint16(22, 1, true);
	bytes.setUint32(24, rate, true);
	bytes.setUint32(28, rate * 2, true);
	bytes.setUint16(32, 2, true);
	bytes.setUint16(34, 16, true);
	write(36, "data");
	bytes.setUint32(40, rate * 2, true);
	for (let index = 0; index < rate; index++) {
		bytes.setInt16(44 + index * 2, read(index / rate) * 32767, true);
	}
	return URL.createObjectURL(new Blob([bytes.buffer], { type: "audio/wav" }));
}

let engine: Engine;
let scene: Scene;
let meters: AnalyserNode[];
let context: AudioContext;

export async function open(): Promise<void> {
	engine = new Engine(new OffscreenCanvas(8, 8), { audioEngine: true });
	scene = new Scene(engine);
	({ context } = getAudioOutput(engine)!);
	// Everything that sounds goes to the output, so the meters stand before it.
	const splitter = context.createChannelSplitter(2);
	meters = [0, 1].map((channel) => {
		const meter = context.createAnalyser();
		splitter.connect(meter, channel);
		return meter;
	});
	// One of two forms, and the only one that is used here.
	const connect = AudioNode.prototype.connect as (this: AudioNode, target: AudioNode, ...rest: never[]) => AudioNode;
	const measured = function (this: AudioNode, target: AudioNode, ...rest: never[]) {
		if (target === context.destination) {
			const stereo = context.createGain();
			stereo.channelCount = 2;
			stereo.channelCountMode = "explicit";
			connect.call(stereo, splitter);
			return connect.call(this, stereo);
		}
		return connect.call(this, target, ...rest);
	};
	AudioNode.prototype.connect = measured as never;
}

/** Loudness of the next moments, left and right. */
async function listen(): Promise<number[]> {
	engine.beginFrame();
	engine.endFrame();
	await new Promise((resolve) => setTimeout(resolve, 350));
	return meters.map((meter) => {
		const samples = new Float32Array(meter.fftSize);
		meter.getFloatTimeDomainData(samples);
		return Math.sqrt(samples.reduce((sum, value) => sum + value * value, 0) / samples.length);
	});
}

export async function tryPlace() {
	const camera = new FreeCamera("camera", new Vector3(0, 0, 0), scene);
	camera.setTarget(new Vector3(0, 0, 1));
	listenFrom(engine, camera);
	const node = new TransformNode("stream", scene);
	const sound = await Sound.CreateAsync("tone", makeTone(), scene);
	const another = await Sound.CreateAsync("same tone", makeTone(), scene);
	sound.isSpatial = true;
	sound.spatial!.attach(node);
	sound.play({ loop: true });
	node.position.set(200, 0, 50);
	const atRight = await listen();
	camera.setTarget(new Vector3(0, 0, -1));
	const turned = await listen();
	node.position.set(0, 0, 2000);
	const beyond = await listen();
	sound.spatial!.distanceModel = "inverse";
	const carried = await listen();
	node.setEnabled(false);
	const hidden = await listen();
	sound.play({ loop: true });
	const begunHidden = await listen();
	node.setEnabled(true);
	sound.spatial!.maxDistance = 0;
	sound.isSpatial = false;
	const everywhere = await listen();
	sound.volume = 0.1;
	const quiet = await listen();
	sound.play({ loop: true });
	sound.stop();
	const stopped = await listen();
	sound.play({ startOffset: 0.9 });
	const { state } = sound;
	await new Promise((resolve) => setTimeout(resolve, 400));
	const ended = sound.state;
	sound.dispose();
	return {
		atRight,
		turned,
		beyond,
		carried,
		hidden,
		begunHidden,
		everywhere,
		quiet,
		stopped,
		duration: sound.buffer!.duration,
		isShared: another.buffer === sound.buffer,
		states: [state, ended],
	};
}

/** The largest leap from one sample to the next while a sound without any waves gets quieter and ends. */
export async function findClick(): Promise<{ leap: number; levels: number[] }> {
	const rate = 8000;
	const offline = Object.assign(new OfflineAudioContext(1, rate, rate), { close: async () => {} });
	globalThis.AudioContext = new Proxy(AudioContext, { construct: () => offline });
	const scene = new Scene(new Engine(new OffscreenCanvas(8, 8), { audioEngine: true }));
	const sound = await Sound.CreateAsync(
		"level",
		makeTone(() => 0.9),
		scene,
	);
	const change = async (second: number, act: () => void) => {
		await offline.suspend(second);
		act();
		await offline.resume();
	};
	sound.play();
	void change(0.2, () => void (sound.volume = 0.3));
	void change(0.5, () => sound.stop());
	const samples = (await offline.startRendering()).getChannelData(0).slice(rate / 10);
	const leap = samples.reduce((most, sample, index) => Math.max(most, Math.abs(sample - (samples[index - 1] ?? sample))), 0);
	return { leap, levels: [0.05, 0.35, 0.8].map((second) => samples[second * rate]!) };
}

export const states = () => [SoundState.Started, SoundState.Stopped];

export async function tryRubbish(): Promise<string> {
	const url = URL.createObjectURL(new Blob(["no sound at all"]));
	return Sound.CreateAsync("rubbish", url, scene).then(
		() => "loaded",
		(error) => String(error),
	);
}

/** Starts a sound at once, as a game does that begins with the page. Its browser lets it sound only in answer to a key. */
export async function playAtStart(): Promise<void> {
	await context.suspend();
	const { resume } = context;
	// Pages that are driven by a test may always sound.
	let isAllowed = false;
	context.resume = () => {
		isAllowed ||= globalThis.event?.type === "keydown";
		return isAllowed ? resume.call(context) : new Promise(() => {});
	};
	const sound = await Sound.CreateAsync("tone", makeTone(), scene);
	sound.play({ loop: true });
	step = await Sound.CreateAsync("step", makeTone(), scene);
	step.play();
}

let step: Sound;
/** Of a sound that was over before anything could be heard. */
export const readStep = () => step.state;

export const readState = () => context.state;

/** The user goes to another page, and comes back. */
export function hide(isHidden: boolean): void {
	engine.renderEvenInBackground = false;
	Object.defineProperty(document, "hidden", { value: isHidden, configurable: true });
	document.dispatchEvent(new Event("visibilitychange"));
	if (isHidden) {
		step.play({ loop: true });
	}
}

export const isHeard = async () => Math.max(...(await listen())) > 0.1;
