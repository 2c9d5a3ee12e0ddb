import type { WebSocket } from "ws";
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
	private outgoing: Message[] = [];
	private flushing = false;
	private resources = new Map<string, PageResource>();
	private ended = false;
	/** The folder of the game that runs in the page. */
	site: string | null = null;
	/** Number of synchronous requests without an answer. They block the page. */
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

	/** Bytes that are not yet sent. */
	get backlog(): number {
		return this.socket?.bufferedAmount ?? 0;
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
			this.socket?.send(encodeFrame(messages));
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
