import { type ServerAnswer, type ServerRequest, servers } from "desktop-shell/page";
import type { HookInput, Listener } from "../../../tools/agents/agent.ts";

export interface HooksServer extends Listener {
	close(): Promise<void>;
}

interface HooksOptions {
	events: readonly string[];
	/** Of the answer to an accepted event. */
	answer: string;
	onHook(event: string, input: HookInput): void;
}

/** Tools report their complete results, of which only the beginning is needed. */
const maxBody = 64 * 1024;

async function readInput(request: ServerRequest): Promise<HookInput> {
	try {
		const input: unknown = JSON.parse(new TextDecoder().decode(await request.body()));
		return typeof input === "object" && input !== null ? (input as HookInput) : {};
	} catch {
		return {}; // the event counts all the same
	}
}

/** Listens for the agent's event reports. Only programs on this computer that know the token can send them. */
export async function startHooksServer({ events, answer, onHook }: HooksOptions): Promise<HooksServer> {
	const { createToken } = await import("../../../mcp/server.ts");
	const { isFromWebPage, isMCPTokenValid, MCPTokenHeader } = await import("../../../mcp/transport.ts");
	const token = createToken();
	const getStatus = (request: ServerRequest, event: string): number => {
		const rules: [boolean, number][] = [
			[isFromWebPage(request, server.port), 403],
			[!isMCPTokenValid(request.headers[MCPTokenHeader], token), 401],
			[request.method !== "POST", 405],
			[!events.includes(event), 404],
		];
		return rules.find(([applies]) => applies)?.[1] ?? 200;
	};
	const server = await servers.listen({ maxBody, readsToTheEnd: true }, async (request): Promise<ServerAnswer> => {
		const event = URL.parse(request.target, "http://127.0.0.1")?.pathname.slice(1) ?? "";
		const status = getStatus(request, event);
		const input = await readInput(request);
		if (status === 200) {
			// Answer first, so that the agent doesn't wait for the handler.
			setTimeout(() => onHook(event, input));
		}
		return { status, body: status === 200 ? answer : "" };
	});
	return { url: `http://127.0.0.1:${server.port}`, token, close: () => server.close() };
}
