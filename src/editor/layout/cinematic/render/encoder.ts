import { files, paths } from "desktop-shell/page";
import { BufferTarget, EncodedPacket, EncodedVideoPacketSource, Output, WebMOutputFormat } from "mediabunny";

const framesPerChunk = 60;
/** Frames that wait for the encoder. A 4K frame takes 30 MB. */
const maxWaiting = 4;

interface Chunk {
	encoder: VideoEncoder;
	output: Output<WebMOutputFormat, BufferTarget>;
	/** Packets reach the muxer one after the other. */
	written: Promise<void>;
}

/** Encodes frames as VP9 into files of about one second each, so that memory never holds more than that. */
export class VideoChunks {
	readonly paths: string[] = [];
	private _chunk: Promise<Chunk> | null = null;
	private _failure: unknown = null;
	/** Wakes the callers that wait for the encoder. */
	private _wake = () => {};
	private _count = 0;

	constructor(
		private readonly _folder: string,
		private readonly _size: { width: number; height: number },
		private readonly _rate: number,
	) {}

	private async _begin(): Promise<Chunk> {
		const output = new Output({ format: new WebMOutputFormat(), target: new BufferTarget() });
		const source = new EncodedVideoPacketSource("vp9");
		output.addVideoTrack(source, { frameRate: this._rate });
		await output.start();
		let start: number | undefined;
		const encoder = new VideoEncoder({
			output: (encoded, meta) => {
				const { data, type, timestamp, duration } = EncodedPacket.fromEncodedChunk(encoded);
				start ??= timestamp;
				const packet = new EncodedPacket(data, type, timestamp - start, duration);
				chunk.written = chunk.written.then(() => source.add(packet, meta)).catch((error) => this._fail(error));
			},
			error: (error) => this._fail(error),
		});
		const chunk: Chunk = { encoder, output, written: Promise.resolve() };
		encoder.configure({ codec: "vp09.00.10.08", ...this._size, bitrate: 50_000_000, framerate: this._rate, latencyMode: "quality" });
		return chunk;
	}

	private _fail(error: unknown): void {
		this._failure ??= error;
		this._wake();
	}

	private _check(): void {
		if (this._failure) {
			throw this._failure;
		}
	}

	/** Encodes the present content of the canvas. Resolves when there is room for the next frame. */
	async add(canvas: HTMLCanvasElement | OffscreenCanvas): Promise<void> {
		const index = this._count++;
		const time = (number: number) => Math.round((number * 1_000_000) / this._rate);
		// Synchronously: the canvas only keeps its content until the page is drawn.
		const frame = new VideoFrame(canvas, { timestamp: time(index), duration: time(1) });
		try {
			this._chunk ??= this._begin();
			const { encoder } = await this._chunk;
			this._check();
			encoder.encode(frame, { keyFrame: index % 30 === 0 });
			while (encoder.encodeQueueSize > maxWaiting && !this._failure) {
				await new Promise<void>((resolve) => {
					// One that has failed takes no more.
					this._wake = resolve;
					encoder.addEventListener("dequeue", () => resolve(), { once: true });
				});
			}
		} finally {
			frame.close();
		}
		this._check();
		if (index > 0 && index % framesPerChunk === 0) {
			await this.finish();
		}
	}

	/** Finishes the last file. */
	async finish(): Promise<void> {
		if (!this._chunk) {
			return;
		}
		const chunk = await this._chunk;
		await chunk.encoder.flush();
		chunk.encoder.close();
		this._chunk = null;
		await chunk.written;
		this._check();
		await chunk.output.finalize();
		const path = paths.join(this._folder, `${this.paths.length + 1}.webm`);
		await files.write(path, new Uint8Array(chunk.output.target.buffer!)); // it is finalized
		this.paths.push(path);
	}

	/** Discards everything, and makes sure that nothing more is written into the folder. */
	cancel(): void {
		this._fail(new Error("The video was cancelled"));
		this._chunk
			?.then(({ encoder, output }) => {
				if (encoder.state !== "closed") {
					encoder.close();
				}
				return output.cancel();
			})
			.catch((error) => console.warn("The encoder of a cancelled video can't be closed.", error));
	}
}
