import type { Page } from "playwright-core";

const rate = 8000;

/** A sound file with one channel. Samples lie between -1 and 1. */
function makeSound(seconds: number, getSample: (second: number) => number): Buffer {
	const count = Math.round(rate * seconds);
	const header = Buffer.alloc(44);
	header.write("RIFF\0\0\0\0WAVEfmt ", "latin1");
	header.writeUInt32LE(36 + count * 2, 4);
	header.writeUInt32LE(16, 16);
	header.writeUInt16LE(1, 20);
	header.writeUInt16LE(1, 22);
	header.writeUInt32LE(rate, 24);
	header.writeUInt32LE(rate * 2, 28);
	header.writeUInt16LE(2, 32);
	header.writeUInt16LE(16, 34);
	header.write("data", 36, "latin1");
	header.writeUInt32LE(count * 2, 40);
	const samples = Buffer.alloc(count * 2);
	for (let at = 0; at < count; at++) {
		samples.writeInt16LE(Math.round(getSample(at / rate) * 32_767), at * 2);
	}
	return Buffer.concat([header, samples]);
}

/** Silent up to its tone, which is high enough to be heard on one side only. In seconds. */
export const makeTone = ({ from = 0, to = 1 } = {}): Buffer =>
	makeSound(to, (second) => (second < from ? 0 : Math.sin(second * 3000 * Math.PI * 2) / 2));

/** Grows evenly from silence to its full loudness, so that what is heard tells where it stands. */
export const makeRise = (seconds: number): Buffer => makeSound(seconds, (second) => second / seconds);

type Loudness = readonly [left: number, right: number];

/** What `listen` leaves in the page. */
export interface Listening {
	/** All positions from which sounds have gone to the loudspeakers. */
	outputs: Set<AudioContext>;
	hear(): Loudness;
}

/** From now on all that goes to the loudspeakers is measured on its way. */
export async function listen(page: Page): Promise<() => Promise<Loudness>> {
	await page.evaluate(() => {
		const outputs = new Set<BaseAudioContext>();
		let ears: AnalyserNode[] = [];
		const connect = AudioNode.prototype.connect as (this: AudioNode, ...to: unknown[]) => unknown;
		AudioNode.prototype.connect = function (this: AudioNode, to: unknown, ...rest: unknown[]) {
			if (to instanceof AudioDestinationNode) {
				outputs.add(this.context);
				const context = this.context as AudioContext & { speakers?: GainNode };
				if (!context.speakers) {
					// A loudspeaker on either side plays what has one channel.
					context.speakers = new GainNode(context, { channelCount: 2, channelCountMode: "explicit" });
					const splitter = context.createChannelSplitter(2);
					connect.call(context.speakers, splitter);
					ears = [context.createAnalyser(), context.createAnalyser()];
					connect.call(splitter, ears[0], 0);
					connect.call(splitter, ears[1], 1);
				}
				connect.call(this, context.speakers);
			}
			return connect.call(this, to, ...rest);
		} as never;
		const measure = (ear: AnalyserNode | undefined) => {
			const samples = new Float32Array(2048);
			ear?.getFloatTimeDomainData(samples);
			return Math.sqrt(samples.reduce((sum, value) => sum + value * value, 0) / samples.length);
		};
		Object.assign(window, { outputs, hear: () => [measure(ears[0]), measure(ears[1])] });
	});
	return () => page.evaluate(() => (window as unknown as Listening).hear());
}
