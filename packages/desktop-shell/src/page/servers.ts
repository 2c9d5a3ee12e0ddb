import { maxInLink, on, request, requestOverHttp, send } from "./link.ts";

export interface ServerRequest {
	method: string;
	target: string;
	/** Names in lower case. */
	headers: Record<string, string>;
	/** Rejects when the body is larger than `maxBody`. */
	body(): Promise<Uint8Array>;
	/** Aborts when the client closes the connection before the answer. */
	signal: AbortSignal;
}

export interface ServerAnswer {
	status: number;
	headers?: Record<string, string>;
	body?: string | Uint8Array;
}

type RequestListener = (request: ServerRequest) => Promise<ServerAnswer>;

const listeners = new Map<number, RequestListener>();
/** Requests without an answer. */
const open = new Map<number, AbortController>();
let lastId = 0;

/** A body of unknown length may be large. */
const isLarge = (length = Number.POSITIVE_INFINITY) => length > maxInLink;

function readBody(requestId: number, { "content-length": length }: Record<string, string>): Promise<Uint8Array> {
	const ask = isLarge(length === undefined ? length : Number(length)) ? requestOverHttp : request;
	return ask("servers.body", requestId);
}

async function answer(requestId: number, { status, headers = {}, body = "" }: ServerAnswer): Promise<void> {
	if (isLarge(body.length)) {
		// Bytes don't need to be encoded.
		const bytes = typeof body === "string" ? new TextEncoder().encode(body) : body;
		await requestOverHttp("servers.answer", requestId, status, headers, bytes);
	} else {
		send("servers.answer", requestId, status, headers, body);
	}
}

on("servers.left", (requestId) => open.get(requestId)?.abort(new Error("The client has gone.")));

on("servers.request", async (id, requestId, head) => {
	const client = new AbortController();
	open.set(requestId, client);
	try {
		const listener = listeners.get(id);
		const request = { ...head, body: () => readBody(requestId, head.headers), signal: client.signal };
		const found = listener ? await listener(request) : { status: 503 };
		await answer(requestId, found);
	} catch (error) {
		console.error(error);
		await answer(requestId, { status: 500, body: error instanceof Error ? error.message : String(error) });
	} finally {
		open.delete(requestId);
	}
});

interface ListenOptions {
	/** Default: 0, which uses a free port. */
	port?: number;
	maxBody?: number;
	/** Reads larger bodies to the end and drops them, for clients that only read the answer after they have sent everything. */
	readsToTheEnd?: boolean;
}

export const servers = {
	/** Listens on 127.0.0.1 only. Rejects when the port is in use. */
	async listen({ port = 0, maxBody = 32 * 1024 * 1024, readsToTheEnd = false }: ListenOptions, onRequest: RequestListener) {
		const id = ++lastId;
		listeners.set(id, onRequest);
		try {
			return {
				port: await request("servers.listen", id, port, { maxBody: maxBody, readsToTheEnd }),
				async close(): Promise<void> {
					await request("servers.close", id);
					listeners.delete(id);
				},
			};
		} catch (error) {
			listeners.delete(id);
			throw error;
		}
	},
};
