import type { ShellRequests } from "../../messages.ts";
import type { Sender } from "../http/server.ts";

export type Handler<K extends keyof ShellRequests> = (
	sender: Sender,
	...args: Parameters<ShellRequests[K]>
) => ReturnType<ShellRequests[K]> | Promise<ReturnType<ShellRequests[K]>>;

/** The handlers for all requests of a subject: `HandlersOf<"files">`. */
export type HandlersOf<Subject extends string> = {
	[K in Extract<keyof ShellRequests, `${Subject}.${string}`>]: Handler<K>;
};
