import type { Readable, Writable } from "node:stream";

export interface DevtoolsEvent {
	method: string;
	// Each event has its own parameters; listeners know those of their event.
	// biome-ignore lint/suspicious/noExplicitAny: see above
	params: any;
	sessionId?: string;
}

export interface DevtoolsCommand {
	method: string;
	params?: object;
	sessionId?: string;
}

export interface DevtoolsReply {
	result?: unknown;
	error?: { message: string };
}

/**
 * The devtools protocol over a pair of pipes, which no other process can access. The browser ends when they close, so it never
 * outlives the main process, even if that crashes.
 */
export class Devtools {
	private lastId = 0;
	private waiting = new Map<number, (reply: DevtoolsReply) => void>();
	/** Sessions that belong to others. All other sessions are the shell's own. */
	private readonly guests = new Map<string, (event: DevtoolsEvent) => void>();
	private rest: Buffer[] = [];
	private closed = false;

	constructor(
		private readonly output: Writable,
		input: Readable,
		private readonly onEvent: (event: DevtoolsEvent) => void,
	) {
		input.on("data", (chunk: Buffer) => this.read(chunk));
		input.on("close", () => this.end());
		// Writing to a browser that has just crashed fails; the "close" event reports it.
		output.on("error", () => this.end());
		input.on("error", () => this.end());
	}

	send<T = unknown>(method: string, params: object = {}, sessionId?: string): Promise<T> {
		return new Promise<T>((resolve, reject) => {
			this.ask({ method, params, sessionId }, ({ result, error }) =>
				error ? reject(new Error(`${method}: ${error.message}`)) : resolve(result as T),
			);
		});
	}

	/** The reply is delivered before any event that follows it. */
	ask(command: DevtoolsCommand, onReply: (reply: DevtoolsReply) => void): void {
		if (this.closed) {
			onReply({ error: { message: "The browser has exited." } });
			return;
		}
		const id = ++this.lastId;
		this.waiting.set(id, onReply);
		this.output.write(`${JSON.stringify({ ...command, id })}\0`);
	}

	/** From now on, passes the events of this session to another listener. */
	lend(sessionId: string, onEvent: (event: DevtoolsEvent) => void): void {
		this.guests.set(sessionId, onEvent);
	}

	takeBack(sessionId: string): void {
		this.guests.delete(sessionId);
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

	private receive(message: (DevtoolsEvent & { id?: undefined }) | (DevtoolsReply & { id: number })): void {
		if (message.id === undefined) {
			const guest = this.guests.get(message.sessionId ?? "");
			(guest ?? this.onEvent)(message);
			return;
		}
		const onReply = this.waiting.get(message.id);
		this.waiting.delete(message.id);
		onReply?.(message);
	}

	private end(): void {
		this.closed = true;
		for (const onReply of this.waiting.values()) {
			onReply({ error: { message: "The browser has exited." } });
		}
		this.waiting.clear();
	}
}
