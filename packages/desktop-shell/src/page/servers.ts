import { on, request, send } from "./link.ts";
import { logError } from "./originals.ts";

export interface ServerRequest {
	method: string;
	target: string;
	/** Names in lower case. */
	headers: Record<string, string>;
	/** Rejects when it is larger than the listener takes. */
	body(): Promise<Uint8Array>;
}

export interface ServerAnswer {
	status: number;
	headers?: Record<string, string>;
	body?: string | Uint8Array;
}

type RequestListener = (request: ServerRequest) => Promise<ServerAnswer>;

const listeners = new Map<number, RequestListener>();
let lastId = 0;

on("servers.request", async (id, requestId, facts) => {
	let answer: ServerAnswer;
	try {
		const listener = listeners.get(id);
		answer = listener ? await listener({ ...facts, body: () => request("servers.body", requestId) }) : { status: 503 };
	} catch (error) {
		logError(error);
		answer = { status: 500, body: error instanceof Error ? error.message : String(error) };
	}
	send("servers.answer", requestId, answer.status, answer.headers ?? {}, answer.body ?? "");
});

export const servers = {
	/** On 127.0.0.1 only. Port 0 takes a free one. Rejects when the port is taken. */
	async listen({ port = 0, largestBody = 32 * 1024 * 1024 }: { port?: number; largestBody?: number }, onRequest: RequestListener) {
		const id = ++lastId;
		listeners.set(id, onRequest);
		try {
			return {
				port: await request("servers.listen", id, port, largestBody),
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
