import type { Readable, Writable } from "node:stream";

export interface DevtoolsEvent {
	method: string;
	// Every event has a shape of its own; whoever listens for one knows it.
	// biome-ignore lint/suspicious/noExplicitAny: see above
	params: any;
	sessionId?: string;
}

interface Waiting {
	method: string;
	resolve: (result: never) => void;
	reject: (error: Error) => void;
}

/**
 * The devtools protocol over a pair of pipes. Only this process can reach them, and the browser ends when they close:
 * so it never outlives the main process, however that died.
 */
export class Devtools {
	private lastId = 0;
	private waiting = new Map<number, Waiting>();
	private rest: Buffer[] = [];
	private closed = false;

	constructor(
		private readonly output: Writable,
		input: Readable,
		private readonly onEvent: (event: DevtoolsEvent) => void,
	) {
		input.on("data", (chunk: Buffer) => this.read(chunk));
		input.on("close", () => this.end());
		// Writing to a browser that has just died; "close" tells what there is to tell.
		output.on("error", () => this.end());
		input.on("error", () => this.end());
	}

	send<T = unknown>(method: string, params: object = {}, sessionId?: string): Promise<T> {
		if (this.closed) {
			return Promise.reject(new Error(`The browser has ended (${method}).`));
		}
		const id = ++this.lastId;
		return new Promise<T>((resolve, reject) => {
			this.waiting.set(id, { method, resolve, reject });
			this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
		});
	}

	private read(chunk: Buffer): void {
		let start = 0;
		for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
			const text = Buffer.concat([...this.rest, chunk.subarray(start, end)]).toString();
			this.rest = [];
			start = end + 1;
			this.receive(JSON.parse(text));
		}
		if (start < chunk.length) {
			this.rest.push(chunk.subarray(start));
		}
	}

	private receive(message: DevtoolsEvent & { id?: number; result?: unknown; error?: { message: string } }): void {
		if (message.id === undefined) {
			this.onEvent(message);
			return;
		}
		const waiting = this.waiting.get(message.id);
		this.waiting.delete(message.id);
		if (message.error) {
			waiting?.reject(new Error(`${waiting.method}: ${message.error.message}`));
		} else {
			waiting?.resolve(message.result as never);
		}
	}

	private end(): void {
		this.closed = true;
		for (const { method, reject } of this.waiting.values()) {
			reject(new Error(`The browser has ended (${method}).`));
		}
		this.waiting.clear();
	}
}
