import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import { Delivery, type Frame } from "../../delivery.ts";
import type { ShellNotifications } from "../../messages.ts";
import { encodeFrame, type Message } from "../../wire.ts";

/** A terminal, watcher, process or listener. It ends with the page that has opened it. */
export interface PageResource {
	end(): void;
}

type ResourceKind<T> = abstract new (...args: never[]) => T;

/** One loaded document of a window. A reload creates a new one. */
export class Page {
	private socket: WebSocket | undefined;
	private readonly delivery = new Delivery();
	/** Tells the document whether this still knows it, with all that it has opened. */
	private readonly session = randomUUID();
	/** To requests by HTTP. The page repeats those whose answer was lost. */
	private readonly answers = new Map<string, Promise<Frame>>();
	private outgoing: Message[] = [];
	private flushing = false;
	private resources = new Map<string, PageResource>();
	private ended = false;
	/** The folder of the game that runs in the page. */
	site: string | null = null;
	/** Number of synchronous requests without an answer. They block the page. */
	waitingRequests = 0;

	constructor(readonly documentId: string) {}

	/** `received` frames of this session have arrived at the page. */
	connect(socket: WebSocket, session: string, received: number): void {
		this.socket?.close();
		this.socket = socket;
		socket.send(`${this.session}/${this.delivery.received}`);
		for (const frame of this.delivery.confirm(session === this.session ? received : 0)) {
			socket.send(frame);
		}
		this.flush();
	}

	disconnect(): void {
		this.socket = undefined;
	}

	get isConnected(): boolean {
		return this.socket !== undefined;
	}

	isConnectedBy(socket: WebSocket): boolean {
		return this.socket === socket;
	}

	receive(socket: WebSocket, frame: string | Uint8Array, read: (frame: string | Uint8Array) => void): void {
		// What comes by a replaced connection comes again by the new one. A page that is gone has no other for its last messages.
		if (this.ended || this.isConnectedBy(socket)) {
			this.delivery.receive(frame, (count) => socket.send(count), read);
		}
	}

	/** Runs a request, or returns the answer that it already has. */
	answerOnce(id: string, run: () => Promise<Frame>): Promise<Frame> {
		const answer = this.answers.get(id) ?? run();
		this.answers.set(id, answer);
		return answer;
	}

	forgetAnswer(id: string): void {
		this.answers.delete(id);
	}

	/** Sends one of the shell's own messages to its part in the page. Dropped when the page is closed. */
	tell<K extends keyof ShellNotifications>(name: K, ...args: ShellNotifications[K]): void {
		this.post(["send", name, args]);
	}

	post(message: Message): void {
		if (this.ended) {
			return;
		}
		this.outgoing.push(message);
		if (!this.flushing && this.socket) {
			this.flushing = true;
			// Messages of the same turn of the event loop are sent in one frame.
			setImmediate(() => this.flush());
		}
	}

	/** Bytes that are not yet sent. Without a connection, nothing more should be sent. */
	get backlog(): number {
		return this.socket?.bufferedAmount ?? Number.POSITIVE_INFINITY;
	}

	private flush(): void {
		this.flushing = false;
		if (this.socket && this.outgoing.length > 0) {
			this.deliver(this.outgoing.splice(0));
		}
	}

	private deliver(messages: Message[]): void {
		const [[kind, id]] = messages as [Message];
		try {
			this.socket?.send(this.delivery.keep(encodeFrame(messages)));
		} catch (error) {
			// Some answers can't be sent, such as a `bigint`. They must cost only themselves.
			if (messages.length > 1) {
				for (const message of messages) {
					this.deliver([message]);
				}
			} else if (kind === "reply") {
				this.deliver([["failure", id, error as Error]]);
			} else {
				console.error(error);
			}
		}
	}

	/** Registers a resource that the page has opened, under an id that the page has chosen. Fails if the id is in use. */
	own<T extends PageResource>(id: string | number, resource: T): T {
		const key = `${resource.constructor.name}:${id}`;
		if (this.ended || this.resources.has(key)) {
			resource.end();
			throw new Error(this.ended ? "The page is gone." : `The id ${id} is in use.`);
		}
		this.resources.set(key, resource);
		return resource;
	}

	/** Only finds resources of this page; ids of other pages are unknown here. */
	find<T extends PageResource>(kind: ResourceKind<T>, id: string | number): T | undefined {
		const resource = this.resources.get(`${kind.name}:${id}`);
		return resource instanceof kind ? resource : undefined;
	}

	release(kind: ResourceKind<PageResource>, id: string | number): void {
		this.resources.delete(`${kind.name}:${id}`);
	}

	endResources(): void {
		const resources = [...this.resources.values()];
		this.resources.clear();
		for (const resource of resources) {
			resource.end();
		}
	}

	end(): void {
		this.ended = true;
		this.endResources();
		this.socket?.close();
		this.socket = undefined;
	}
}
