/*
 * Lets a page run HTTP servers on the local machine. For each request, `pass` stores an
 * `OpenRequest` with the page under a new id and tells the page, which may then fetch the body and
 * sends its answer by that id. When the response closes, for whatever reason, the entry is
 * released, so later calls with the id find nothing.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { BodyOptions } from "../../messages.ts";
import { readBody, readBodyToTheEnd } from "../http/read-body.ts";
import type { Page, PageResource } from "../windows/page.ts";
import type { HandlersOf } from "./handlers.ts";

class Listener implements PageResource {
	constructor(private readonly server: Server) {}

	async close(): Promise<void> {
		await new Promise<void>((resolve) => {
			this.server.close(() => resolve());
			// `close` waits for open connections, so its callback could be long in coming if they
			// weren't ended here.
			this.server.closeAllConnections();
		});
	}

	end(): void {
		void this.close();
	}
}

/** A request that waits for the page's answer. */
class OpenRequest implements PageResource {
	constructor(
		readonly request: IncomingMessage,
		readonly response: ServerResponse,
		readonly body: BodyOptions,
	) {}

	/**
	 * This leads to the `close` event, whose handler in `pass` releases the entry.
	 */
	end(): void {
		this.response.destroy();
	}
}

/**
 * Shared by all pages and servers, so that no two requests have the same id.
 */
let lastRequestId = 0;

function pass(page: Page, id: number, body: BodyOptions, request: IncomingMessage, response: ServerResponse): void {
	const requestId = ++lastRequestId;
	// The client may disconnect, and so may the page. Neither affects the other.
	request.on("error", () => {});
	// Without a listener, an `error` event would be thrown as an exception.
	response.on("error", () => {});
	response.on("close", () => {
		page.release(OpenRequest, requestId);
		// `close` also follows a complete answer. The page is only told if the client left before
		// that.
		if (!response.writableFinished) {
			page.tell("servers.left", requestId);
		}
	});
	try {
		page.own(requestId, new OpenRequest(request, response, body));
	} catch {
		return;
	}
	// Node.js gives some headers, such as `set-cookie`, as arrays. `String` joins them with
	// commas.
	const headers = Object.fromEntries(Object.entries(request.headers).map(([name, value]) => [name, String(value)]));
	page.tell("servers.request", id, requestId, { method: request.method ?? "GET", target: request.url ?? "/", headers });
}

export const servers: HandlersOf<"servers"> = {
	"servers.listen": async ({ page }, id, port, body) => {
		const server = createServer((request, response) => pass(page, id, body, request, response));
		await new Promise<void>((resolve, reject) => {
			server.once("error", reject);
			server.listen(port, "127.0.0.1", resolve);
		});
		page.own(id, new Listener(server));
		// For port 0, the system chooses a free one, which the page learns from this.
		return (server.address() as AddressInfo).port;
	},
	"servers.body": async ({ page }, requestId) => {
		const open = page.find(OpenRequest, requestId);
		if (!open) {
			throw new Error("The client is gone.");
		}
		const { maxBody, readsToTheEnd } = open.body;
		return (readsToTheEnd ? readBodyToTheEnd : readBody)(open.request, maxBody);
	},
	"servers.answer": ({ page }, requestId, status, headers, body) => {
		const open = page.find(OpenRequest, requestId);
		// An answer that comes too late is dropped, whereas asking for the body fails.
		if (!open) {
			return;
		}
		const { request, response } = open;
		const bytes = Buffer.from(body as Uint8Array);
		if (!request.complete) {
			// If the page didn't read the whole body, a small rest is read and dropped; after a body that was too large, the
			// connection is closed.
			response.setHeader("connection", "close");
			request.resume();
		}
		// The length counts bytes, not characters, and comes last to replace one given by the
		// page.
		response.writeHead(status, { ...headers, "content-length": bytes.length }).end(bytes);
	},
	"servers.close": async ({ page }, id) => {
		const listener = page.find(Listener, id);
		page.release(Listener, id);
		await listener?.close();
	},
};
