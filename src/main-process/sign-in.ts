import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { isOwnConnection, listenOnLoopback, type ShellWindow } from "desktop-shell/main";
import { reasonOf } from "../tools/reason.ts";
import { callbackPage } from "./sign-in-page.ts";

// Receives the answer after a sign-in in the browser. The access token is in the fragment of the callback URL, which only the
// page in the browser can read. The page posts it here, and it is passed on to the one window that has asked for it.

const port = 9542;
const callbackPath = "/sketchfab/callback";
const acceptedHosts = ["localhost", "127.0.0.1", "[::1]"].map((name) => `${name}:${port}`);
const maxFragmentLength = 16_384;
// In milliseconds.
const signInTimeout = 5 * 60_000;
const afterAnswer = 2000;
/** Milliseconds to wait for the window. It answers at once, unless its main thread is blocked. */
const patience = 5000;

/** The latest sign-in, until its answer has come. */
let pending: { window: ShellWindow; state: string } | undefined;
let server: ReturnType<typeof listenOnLoopback> | undefined;
let stopTimer: NodeJS.Timeout | undefined;
/** Called with the window's result for the answer. */
let tellOutcome = (_problem: string | null) => {};

/** Fails when the port is in use. */
export async function startSignInListener(window: ShellWindow, state: string): Promise<void> {
	pending = { window, state };
	// A server that is about to stop after an answer would miss the next one.
	stopIn(signInTimeout);
	if (server) {
		await server;
		return;
	}
	const starting = createServer((request, response) => {
		answer(request, response).catch(() => response.destroy());
	});
	server = listenOnLoopback(starting, port);
	try {
		await server;
		console.log(`OAuth callback server listening on http://localhost:${port}`);
	} catch (error) {
		console.error(`OAuth callback server error: ${reasonOf(error)}`);
		stopSignInListener();
		throw error;
	}
}

function stopIn(time: number): void {
	clearTimeout(stopTimer);
	stopTimer = setTimeout(stopSignInListener, time);
}

function stopSignInListener(): void {
	clearTimeout(stopTimer);
	if (server) {
		server.then(
			({ close }) => close(),
			() => {}, // it never started
		);
		server = undefined;
		console.log("OAuth callback server stopped.");
	}
}

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
	const { host = "", origin } = request.headers;
	// Another account could end the listener by a request, and then listen on the port itself before the user comes back.
	if (!acceptedHosts.includes(host) || (await isOwnConnection(request.socket)) === false) {
		response.writeHead(403).end();
		return;
	}
	if (request.url?.split("?")[0] !== callbackPath) {
		response.writeHead(404).end();
		return;
	}
	if (request.method === "POST") {
		// Only the page below may send a token, but any other site can post here, too.
		if (origin !== `http://${host}`) {
			response.writeHead(403).end();
			return;
		}
		const fragment = await readText(request);
		if (!fragment?.startsWith("#")) {
			response.writeHead(fragment === null ? 413 : 400).end();
			return;
		}
		const problem = await deliverAnswer(`korvale-editor://oauth${fragment}`);
		response.writeHead(200, { "Content-Type": "application/json" }).end(JSON.stringify({ problem }));
		return;
	}
	// Any site can load this page, for example as an image, so a GET request must not end the sign-in.
	response.writeHead(200, { "Content-Type": "text/html" }).end(callbackPage);
}

/** Returns null when it has signed the user in, otherwise the problem. */
async function deliverAnswer(url: string): Promise<string | null> {
	if (!isAwaited(url)) {
		return "No window of Korvale Editor is waiting for this sign-in.";
	}
	const outcome = new Promise<string | null>((resolve) => {
		tellOutcome = resolve;
		setTimeout(() => resolve("Korvale Editor doesn't answer."), patience).unref();
	});
	await deliverSchemeUrl(url);
	const problem = await outcome;
	if (!pending) {
		stopIn(afterAnswer);
	}
	return problem;
}

export const endSignIn = (problem: string | null): void => tellOutcome(problem);

async function readText(request: IncomingMessage): Promise<string | null> {
	let text = "";
	for await (const chunk of request) {
		text += chunk;
		if (text.length > maxFragmentLength) {
			return null;
		}
	}
	return text;
}

/** Refusals contain the state, too. Without this check, any site could end a sign-in, or send a token of its own. */
function isAwaited(url: string): boolean {
	const state = new URLSearchParams(url.split("#")[1]).get("state");
	return pending !== undefined && !pending.window.closed && pending.state === state;
}

/**
 * Passes a URL of the application's scheme to the window that waits for it, once. Never logged or sent to another window, because
 * it contains an access token.
 */
export async function deliverSchemeUrl(url: string): Promise<void> {
	if (!pending || !isAwaited(url)) {
		return;
	}
	const { window } = pending;
	pending = undefined;
	stopIn(patience + afterAnswer);
	window.send("sign-in:callback", url);
	await window.focus();
}
