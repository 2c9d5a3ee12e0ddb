// Gives debugging tools access to the pages, by the usual port and protocol. The browser's own port would be open to all accounts
// of the machine, so the browser only listens to its pipe, and this server passes messages on.
import { randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import type { Duplex } from "node:stream";
import type { WebSocket, WebSocketServer } from "ws";
import { maxFrame } from "../../urls.ts";
import { listenOnLoopback } from "../http/loopback.ts";
import { refuseForeignPage } from "../http/request-auth.ts";
import { isOwnConnection } from "../http/whose-connection.ts";
import type { Devtools, DevtoolsCommand, DevtoolsEvent } from "./devtools.ts";

interface TargetInfo {
	targetId: string;
	type: string;
	title: string;
	url: string;
}

/** Host names that only this machine can resolve to itself. A web page could make other names lead here. */
const isLocalHost = (host: string) => /^(localhost|\d+(\.\d+){3}|\[[\da-f:]+\])(:\d+)?$/i.test(host);

export class DebuggingPort {
	port = 0;
	/** The requested port is used by another program. */
	taken: number | undefined;
	private close = () => {};
	private links: WebSocketServer | undefined;
	/** The endpoint of the browser as a whole. */
	readonly browserPath = `/devtools/browser/${randomUUID()}`;
	private readonly owners = new WeakMap<Socket, Promise<boolean>>();
	// The browser's own inspector sends no Host header.
	private readonly server = createServer({ requireHostHeader: false }, (request, response) => {
		this.serve(request, response).catch((error) => response.writeHead(500).end(String(error?.message ?? error)));
	});

	/** The browser may be restarted while the port stays open. */
	constructor(private readonly getDevtools: () => Devtools) {
		this.server.on("connection", (socket: Socket) => {
			// If the system can't tell whose connection it is, it is accepted.
			this.owners.set(
				socket,
				isOwnConnection(socket).then((isOwn) => isOwn ?? true),
			);
		});
		this.server.on("upgrade", (request, socket, head) => {
			socket.on("error", () => socket.destroy());
			this.connect(request, socket, head).catch(() => socket.destroy());
		});
	}

	async listen(wanted = 8315): Promise<void> {
		const { KORVALE_DEBUGGING_PORT } = process.env;
		const port = KORVALE_DEBUGGING_PORT ? Number(KORVALE_DEBUGGING_PORT) : wanted;
		const listening = await listenOnLoopback(this.server, port).catch(() => {
			this.taken = port;
			return listenOnLoopback(this.server, 0);
		});
		this.port = listening.port;
		this.close = listening.close;
	}

	/** By a debugging tool. */
	get isUsed(): boolean {
		return (this.links?.clients.size ?? 0) > 0;
	}

	end(): void {
		for (const link of this.links?.clients ?? []) {
			link.terminate();
		}
		this.close();
	}

	private hostOf({ headers }: IncomingMessage): string {
		return headers.host ?? `localhost:${this.port}`;
	}

	/** Why a request is refused; undefined when it isn't. */
	private async refuse(request: IncomingMessage): Promise<string | undefined> {
		if (!(await this.owners.get(request.socket))) {
			return "This port only accepts the user account that runs the application.";
		}
		const host = this.hostOf(request);
		return isLocalHost(host) ? refuseForeignPage(request, host) : "The host must be localhost or an IP address.";
	}

	private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
		const refusal = await this.refuse(request);
		if (refusal) {
			response.writeHead(500, { connection: "close" }).end(refusal);
			return;
		}
		const host = this.hostOf(request);
		const [path = "", query = ""] = (request.url ?? "").split("?");
		const [, action = "", id = ""] = /^\/json(?:\/(\w+)(?:\/([\w-]+))?)?\/?$/.exec(path) ?? [];
		const devtools = this.getDevtools();
		const answer = (content: unknown) => {
			const text = Buffer.from(JSON.stringify(content, null, 2));
			// The inspector can't read chunked answers.
			response.writeHead(200, { "content-type": "application/json; charset=UTF-8", "content-length": text.length }).end(text);
		};
		if (action === "version") {
			const { product, userAgent, jsVersion, protocolVersion, revision } =
				await devtools.send<Record<string, string>>("Browser.getVersion");
			answer({
				Browser: product,
				"Protocol-Version": protocolVersion,
				"User-Agent": userAgent,
				"V8-Version": jsVersion,
				"WebKit-Version": `537.36 (${revision})`,
				webSocketDebuggerUrl: `ws://${host}${this.browserPath}`,
			});
		} else if (path.startsWith("/json") && (action === "" || action === "list")) {
			const { revision = "" } = await devtools.send<{ revision?: string }>("Browser.getVersion");
			const { targetInfos } = await devtools.send<{ targetInfos: TargetInfo[] }>("Target.getTargets");
			answer(targetInfos.map((target) => describe(target, host, revision)));
		} else if (action === "new" && request.method === "PUT") {
			const { targetId } = await devtools.send<TargetInfo>("Target.createTarget", { url: decodeURIComponent(query) || "about:blank" });
			answer(describe({ targetId, type: "page", title: "", url: decodeURIComponent(query) }, host, ""));
		} else if (action === "activate" && id) {
			await devtools.send("Target.activateTarget", { targetId: id });
			response.end("Target activated");
		} else if (action === "close" && id) {
			await devtools.send("Target.closeTarget", { targetId: id });
			response.end("Target is closing");
		} else {
			response.writeHead(404).end();
		}
	}

	private async connect(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
		const [, targetId] = /^\/devtools\/page\/([\w-]+)$/.exec(request.url ?? "") ?? [];
		const isKnown = targetId !== undefined || request.url === this.browserPath || request.url === "/devtools/browser";
		// Debugging tools send no origin, but web pages do.
		if (!isKnown || request.headers.origin !== undefined || (await this.refuse(request))) {
			socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
			return;
		}
		const { WebSocketServer } = await import("ws");
		this.links ??= new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: maxFrame });
		this.links.handleUpgrade(request, socket, head, (link) => {
			new Guest(this.getDevtools(), link, targetId);
		});
	}
}

function describe({ targetId, type, title, url }: TargetInfo, host: string, revision: string) {
	const path = `${host}/devtools/page/${targetId}`;
	return {
		description: "",
		devtoolsFrontendUrl: `https://chrome-devtools-frontend.appspot.com/serve_rev/${revision}/inspector.html?ws=${path}`,
		id: targetId,
		title,
		type,
		url,
		webSocketDebuggerUrl: `ws://${path}`,
	};
}

/** A debugging tool: its own session on the browser's pipe, and all sessions that it opens from there. */
class Guest {
	private readonly sessions = new Set<string>();
	private readonly root: Promise<string>;

	constructor(
		private readonly devtools: Devtools,
		private readonly link: WebSocket,
		targetId: string | undefined,
	) {
		this.root = this.attach(targetId);
		this.root.catch(() => link.close());
		link.on("error", () => link.terminate());
		link.on("close", () => this.leave());
		// Each message waits for the root session once, so they keep their order.
		link.on("message", (data) => void this.root.then((root) => this.pass(JSON.parse(String(data)), root)).catch(() => link.close()));
	}

	private async attach(targetId: string | undefined): Promise<string> {
		const { sessionId } = await (targetId
			? this.devtools.send<{ sessionId: string }>("Target.attachToTarget", { targetId, flatten: true })
			: this.devtools.send<{ sessionId: string }>("Target.attachToBrowserTarget"));
		this.own(sessionId, sessionId);
		return sessionId;
	}

	private own(sessionId: string, root: string): void {
		this.sessions.add(sessionId);
		this.devtools.lend(sessionId, (event) => this.hear(event, root));
	}

	/** For the tool, its root session is the connection itself, which has no id. */
	private tell(message: object, sessionId: string | undefined, root: string): void {
		this.link.send(JSON.stringify({ ...message, sessionId: sessionId === root ? undefined : sessionId }));
	}

	private pass({ id, ...command }: DevtoolsCommand & { id: number }, root: string): void {
		const { sessionId = root } = command;
		this.devtools.ask({ ...command, sessionId }, (reply) => this.tell({ ...reply, id }, sessionId, root));
	}

	private hear(event: DevtoolsEvent, root: string): void {
		if (event.method === "Target.attachedToTarget") {
			this.own(event.params.sessionId, root);
		} else if (event.method === "Target.detachedFromTarget") {
			this.sessions.delete(event.params.sessionId);
			this.devtools.takeBack(event.params.sessionId);
		}
		this.tell(event, event.sessionId, root);
	}

	private async leave(): Promise<void> {
		const root = await this.root.catch(() => undefined);
		if (root) {
			await this.devtools.send("Target.detachFromTarget", { sessionId: root }).catch(() => {});
		}
		for (const sessionId of this.sessions) {
			this.devtools.takeBack(sessionId);
		}
	}
}
