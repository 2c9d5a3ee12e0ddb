/*
 * Answers the tool calls of agents for one editor window. Each request finds its handler by
 * endpoint name and runs it on the scene open at that moment, with a signal that either the
 * transport or `breakOff` can abort. The running calls share one set of controllers, which
 * `breakOff` goes through, also when the user leaves the scene.
 */
import { Observable } from "korvale";
import type { Editor } from "../editor/main.tsx";
import { onLeavingSceneObservable } from "../tools/activity.ts";
import { listen } from "../tools/listen.ts";
import { MCPEndpoints } from "./endpoints.ts";
import { leavingReason } from "./refusals.ts";
import { followClicks } from "./show.ts";
import { listenMCPServer } from "./transport.ts";

export interface MCPServerHandle {
	port: number;
	/** The token that requests must contain. */
	token: string;
	/** Called with the name of each tool before it runs. */
	onRequestObservable: Observable<string>;
	onResponseObservable: Observable<{ endpoint: string; succeeded: boolean }>;
	/** Cancels the running calls as far as possible. Some agents only stop listening when the user interrupts them. */
	breakOff(): void;
	close(): Promise<void>;
}

/** Lets agents use the tools on the scene of this window. */
export async function startMcpServer(editor: Editor, { port, token }: { port: number; token: string }): Promise<MCPServerHandle> {
	const onRequestObservable = new Observable<string>();
	const onResponseObservable = new Observable<{ endpoint: string; succeeded: boolean }>();
	const running = new Set<AbortController>();
	const server = await listenMCPServer(
		{
			token,
			getAction(endpoint) {
				// A name such as "toString" would otherwise be found on the prototype and count as
				// a tool.
				const handler = Object.hasOwn(MCPEndpoints, endpoint) ? MCPEndpoints[endpoint] : undefined;
				return (
					handler &&
					(async (data, unheard) => {
						const { scene } = editor.layout.preview;
						if (!scene) {
							throw new Error("No scene is open yet.");
						}
						const call = new AbortController();
						running.add(call);
						try {
							// Without `await`, `finally` would take the call out of `running` at
							// once, and `breakOff` could no longer reach it.
							return await handler(scene, data, { editor, signal: AbortSignal.any([call.signal, unheard]) });
						} finally {
							running.delete(call);
						}
					})
				);
			},
			onRequest: (endpoint) => onRequestObservable.notify(endpoint),
			onResponse: (endpoint, succeeded) => onResponseObservable.notify({ endpoint, succeeded }),
		},
		port,
	);
	const breakOff = (reason = "The request was broken off.") => {
		for (const call of running) {
			call.abort(new Error(reason));
		}
	};
	const stops = [followClicks(), listen(onLeavingSceneObservable, (isLeaving) => isLeaving && breakOff(leavingReason))];
	const close = () => {
		for (const stop of stops) {
			stop();
		}
		return server.close();
	};
	// Wrapped so that an argument from a caller, such as a click event, can't become the reason.
	return { port: server.port, token, onRequestObservable, onResponseObservable, breakOff: () => breakOff(), close };
}

/**
 * 32 random bytes become 64 hex digits; the padding turns 5 into "05", so the length stays the
 * same.
 */
export function createToken(): string {
	return [...crypto.getRandomValues(new Uint8Array(32))].map((byte) => byte.toString(16).padStart(2, "0")).join("");
}
