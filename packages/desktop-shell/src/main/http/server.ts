import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import type { WebSocket, WebSocketServer } from "ws";
import { linkPath, maxFrame, requestPath, storagePath, windowHeader, writePath } from "../../urls.ts";
import { decodeFrame, encodeFrame, type Message } from "../../wire.ts";
import { writeStream } from "../services/write-file.ts";
import type { Page } from "../windows/page.ts";
import type { Window } from "../windows/window.ts";
import { readBody, TooLarge } from "./read-body.ts";
import type { RequestAuth } from "./request-auth.ts";
import { type FileRules, serveFile } from "./serve-file.ts";

export interface Sender {
	window: Window;
	page: Page;
}

export interface PageServerOptions extends FileRules {
	auth: RequestAuth;
	/** The window with this secret. */
	findWindow: (credentials: string) => Window | undefined;
	/** A new window first opens a URL with its id. Resolves with the URL of its page. */
	awaitBootstrap: (windowId: number) => Promise<string | undefined>;
	/** The backup of the local storage, as JSON. */
	readStorage: () => string;
	/** Handles a named request. */
	answer: (sender: Sender, name: string, args: unknown[]) => unknown;
}

const maxBlockingRequest = 64 * 1024 * 1024;
/** Milliseconds. On a busy machine, a page can wait long for its turn once it is connected. */
const timeToIntroduce = 5 * 60_000;
const farewellTimeout = 1000;

/** Serves all windows: files by their paths, synchronous requests, and a web socket (the "link") for each page. */
export class PageServer {
	private readonly server: Server;
	private links: Promise<WebSocketServer> | undefined;

	constructor(private readonly options: PageServerOptions) {
		// Games in the editor keep their saves in cookies, too, which come with every request: browsers hold 180 of 4 KB.
		this.server = createServer({ maxHeaderSize: 2 ** 20 }, (request, response) => {
			this.serve(request, response).catch((error) => {
				if (!response.headersSent) {
					const status = error instanceof TooLarge ? 413 : 500;
					// The rest of a refused body is not read.
					response.writeHead(status, { connection: "close", "content-type": "text/plain" }).end(String(error?.message ?? error));
				} else {
					response.destroy();
				}
			});
		});
		// No timeout: a blocked page may wait for a dialog as long as the user needs, and large files may be written slowly.
		this.server.requestTimeout = 0;
		this.server.on("upgrade", (request, socket, head) => {
			const refusal = request.url === linkPath ? options.auth.refuse(request) : "Unknown address.";
			// A page always sends its origin. A request without one comes from another program.
			if (refusal || request.headers.origin === undefined) {
				socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
				return;
			}
			socket.on("error", () => socket.destroy());
			void this.prepareLinks().then((links) => links.handleUpgrade(request, socket, head, (link) => this.introduce(link)));
		});
	}

	/** Loads the web socket library after the browser has been started, but before the first page connects. */
	prepareLinks(): Promise<WebSocketServer> {
		this.links ??= import("ws").then(
			({ WebSocketServer }) => new WebSocketServer({ noServer: true, maxPayload: maxFrame, perMessageDeflate: false }),
		);
		return this.links;
	}

	async listen(): Promise<number> {
		await new Promise<void>((resolve, reject) => {
			this.server.once("error", reject);
			this.server.listen(0, "127.0.0.1", resolve);
		});
		return (this.server.address() as AddressInfo).port;
	}

	/** Handles the last messages of the pages: their links are closed, but messages may still be on the way. */
	async hearOut(): Promise<void> {
		const { clients } = await this.prepareLinks();
		const closed = [...clients].map((link) => new Promise((resolve) => link.once("close", resolve)));
		await Promise.race([Promise.all(closed), pause(farewellTimeout, undefined, { ref: false })]);
	}

	close(): void {
		void this.links?.then(({ clients }) => {
			for (const link of clients) {
				link.terminate();
			}
		});
		this.server.close();
		this.server.closeAllConnections();
	}

	private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
		const target = request.url ?? "/";
		const [, bootstrap] = /^\/~shell\/window\/(\d+)$/.exec(target) ?? [];
		const refusal = bootstrap ? this.options.auth.refuseStranger(request) : this.options.auth.refuse(request);
		if (refusal) {
			response.writeHead(403, { connection: "close", "content-type": "text/plain" }).end(refusal);
			return;
		}
		if (target === requestPath || target.startsWith(`${writePath}?`)) {
			await this.serveRequest(target, request, response);
			return;
		}
		const url = bootstrap && (await this.options.awaitBootstrap(Number(bootstrap)));
		if (url) {
			response.writeHead(302, { location: url, "cache-control": "no-store" }).end();
			return;
		}
		if (target === storagePath) {
			response.writeHead(200, { "content-type": "application/json", "cache-control": "no-store" }).end(this.options.readStorage());
			return;
		}
		if (request.method !== "GET" && request.method !== "HEAD") {
			response.writeHead(405).end();
			return;
		}
		await serveFile(request, response, this.options);
	}

	/** A synchronous request, or a file that is streamed to the disk. */
	private async serveRequest(target: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
		const [credentials = "", documentId = "", id = ""] = String(request.headers[windowHeader] ?? "").split("/");
		const window = this.options.findWindow(credentials);
		const page = window?.pageOf(documentId);
		if (!window || !page) {
			response.writeHead(403, { connection: "close" }).end("Unknown window.");
			return;
		}
		if (target !== requestPath) {
			const query = new URLSearchParams(target.slice(writePath.length));
			const mode = query.get("mode");
			const path = await window.fileAccess.resolveToWrite(query.get("path") ?? "");
			await writeStream(path, request, mode ? Number(mode) : undefined);
			response.writeHead(204).end();
			return;
		}
		const [name, args] = decodeFrame(await readBody(request, maxBlockingRequest)) as [string, unknown[]];
		const frame = await page.answerOnce(id, async () => {
			page.waitingRequests++;
			try {
				return encodeFrame(["reply", 0, await this.options.answer({ window, page }, name, args)]);
			} catch (error) {
				return encodeFrame(["failure", 0, error instanceof Error ? error : new Error(String(error))]);
			} finally {
				page.waitingRequests--;
			}
		});
		const content = typeof frame === "string" ? Buffer.from(frame) : frame;
		const headers = { "content-type": "application/octet-stream", "content-length": content.length, "cache-control": "no-store" };
		response.writeHead(200, headers).end(content);
	}

	/** The first message contains the window's secret. Nothing else is read before it. */
	private introduce(link: WebSocket): void {
		const late = setTimeout(() => link.terminate(), timeToIntroduce);
		link.on("error", () => link.terminate());
		link.once("message", (data) => {
			clearTimeout(late);
			const [credentials = "", documentId = "", session = "", received] = String(data).split("/");
			const window = this.options.findWindow(credentials);
			const page = window?.pageOf(documentId);
			if (!window || !page) {
				link.close(1008, "Unknown window.");
				return;
			}
			window.connect(page, link, session, Number(received));
			link.on("message", (data, isBinary) => {
				page.receive(link, isBinary ? (data as Buffer) : data.toString(), (frame) => this.receive({ window, page }, frame));
			});
			link.on("close", () => window.disconnect(page, link));
		});
	}

	private receive(sender: Sender, frame: string | Uint8Array): void {
		const messages = decodeFrame(frame) as Message[];
		for (const message of messages) {
			if (message[0] === "send") {
				const [, name, args] = message;
				this.run(sender, name, args).catch((error) => console.error(`${name}:`, error));
			} else if (message[0] === "request") {
				const [, id, name, args] = message;
				this.run(sender, name, args).then(
					(value) => sender.page.post(["reply", id, value]),
					(error) => sender.page.post(["failure", id, error instanceof Error ? error : new Error(String(error))]),
				);
			}
		}
	}

	private async run(sender: Sender, name: string, args: unknown[]): Promise<unknown> {
		return this.options.answer(sender, name, args);
	}
}
