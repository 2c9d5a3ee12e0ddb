import { type ServerAnswer, type ServerRequest, servers } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { reasonOf } from "../tools/reason.ts";

export const MCPTokenHeader = "x-korvale-editor-token";
export const MCPMaxRequestBodySize = 32 * 1024 * 1024;

export interface MCPListenerOptions {
	token: string;
	/** The signal aborts when the caller no longer waits for the answer. */
	getAction(endpoint: string): ((data: PlainRecord, signal: AbortSignal) => unknown) | undefined;
	onRequest?(endpoint: string): void;
	onResponse?(endpoint: string, succeeded: boolean): void;
}

/** Takes the same time wherever the first difference is, so that a token can't be guessed byte by byte. */
export function isMCPTokenValid(received: string | undefined, expected: string): boolean {
	if (received === undefined) {
		return false;
	}
	const [own, other] = [expected, received].map((text) => new TextEncoder().encode(text)) as [Uint8Array, Uint8Array];
	return own.length === other.length && own.reduce((difference, byte, index) => difference | (byte ^ other[index]!), 0) === 0;
}

const answer = (status: number, value: unknown): ServerAnswer => ({
	status,
	headers: { "Content-Type": "application/json" },
	body: JSON.stringify(value ?? null),
});

const refuse = (status: number, error: string) => answer(status, { error });

/** A request with these headers comes from a web page, or reached this computer by a foreign host name. */
export const isFromWebPage = ({ headers }: ServerRequest, port: number): boolean =>
	Boolean(headers["origin"]) || headers["host"] !== `127.0.0.1:${port}`;

/** Answers one request: JSON with the name of an endpoint and its arguments. */
async function answerRequest(request: ServerRequest, port: number, options: MCPListenerOptions): Promise<ServerAnswer> {
	const { token, getAction, onRequest, onResponse } = options;
	if (isFromWebPage(request, port)) {
		return refuse(403, "Forbidden");
	}
	if (!isMCPTokenValid(request.headers[MCPTokenHeader], token)) {
		return refuse(401, "Unauthorized");
	}
	if (request.method !== "POST") {
		return refuse(405, "Method not allowed");
	}
	let body: Uint8Array;
	try {
		body = await request.body();
	} catch {
		return refuse(400, "Request body is too large.");
	}
	let data: PlainRecord | null;
	try {
		data = JSON.parse(new TextDecoder().decode(body));
	} catch (error) {
		return refuse(400, reasonOf(error));
	}
	const endpoint = data?.["endpoint"];
	if (typeof endpoint !== "string") {
		return refuse(400, "Missing endpoint.");
	}
	const action = getAction(endpoint);
	if (!action) {
		return refuse(404, `Unknown endpoint: ${endpoint}`);
	}
	onRequest?.(endpoint);
	let result: unknown;
	try {
		result = await action(data!, request.signal);
	} catch (error) {
		onResponse?.(endpoint, false);
		return refuse(500, reasonOf(error));
	}
	onResponse?.(endpoint, true);
	try {
		return answer(200, result);
	} catch (error) {
		return refuse(500, reasonOf(error));
	}
}

/** Only reachable from this computer, and as long as the page lives. */
export async function listenMCPServer(options: MCPListenerOptions, port: number) {
	const server = await servers.listen({ port, maxBody: MCPMaxRequestBodySize }, (request) => answerRequest(request, server.port, options));
	return server;
}
