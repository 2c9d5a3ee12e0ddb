import type { WebSocket } from "ws";
import type { ShellNotifications } from "../../messages.ts";
import { encodeFrame, type Message } from "../../wire.ts";

/** A terminal, watcher, process or listener: it ends with the page that opened it. */
export interface PageResource {
	end(): void;
}

type ResourceKind<T> = abstract new (...args: never[]) => T;

/** One loaded document of a window. A reload makes a new one. */
export class Page {
	private socket: WebSocket | undefined;
	private outgoing: Message[] = [];
	private flushing = false;
	private resources = new Map<string, PageResource>();
	private ended = false;
	/** The folder of a game that runs in it. */
	site: string | null = null;
	/** Synchronous requests, which block it until they are answered. */
	waitingRequests = 0;

	constructor(readonly documentId: string) {}

	connect(socket: WebSocket): void {
		this.socket?.close();
		this.socket = socket;
		this.flush();
	}

	isConnectedBy(socket: WebSocket): boolean {
		return this.socket === socket;
	}

	/** The shell's own messages to its page side. Dropped when the page is gone. */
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
			// What is answered in the same turn of the event loop shares a frame.
			setImmediate(() => this.flush());
		}
	}

	/** Bytes that the page has not taken yet. */
	get backlog(): number {
		return this.socket?.bufferedAmount ?? 0;
	}

	private flush(): void {
		this.flushing = false;
		if (this.socket && this.outgoing.length > 0) {
			const frame = encodeFrame(this.outgoing);
			this.outgoing = [];
			this.socket.send(frame);
		}
	}

	/** Registers what the page has opened, under the id that the page chose. An id in use is refused. */
	own<T extends PageResource>(id: string | number, resource: T): T {
		const key = `${resource.constructor.name}:${id}`;
		if (this.ended || this.resources.has(key)) {
			resource.end();
			throw new Error(this.ended ? "The page is gone." : `The id ${id} is in use.`);
		}
		this.resources.set(key, resource);
		return resource;
	}

	/** Only what this page opened itself; the ids of other pages mean nothing here. */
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
