import { Delivery } from "../delivery.ts";
import type { ShellNotifications, ShellRequests } from "../messages.ts";
import { linkPath, maxFrame, requestPath, windowHeader } from "../urls.ts";
import { decodeFrame, encodeFrame, type Message } from "../wire.ts";
import { bootstrap, credentials } from "./bootstrap.ts";
import { runNext } from "./run-next.ts";
import { type Answer, fetchInWorker } from "./worker-fetch.ts";

/** Bytes. Larger messages would block the page while they arrive by the link. */
export const maxInLink = 128 * 1024;

interface Waiting {
	resolve: (value: never) => void;
	reject: (error: Error) => void;
}

type Listener = (...args: never[]) => void;

const outgoing: Message[] = [];
const incoming: Message[] = [];
const waiting = new Map<number, Waiting>();
const listeners = new Map<string, Set<Listener>>();
/** Messages that arrived before there was a listener. */
const early = new Map<string, unknown[][]>();
const onLost = new Set<() => void>();
let socket: WebSocket | undefined;
let delivery = new Delivery();
/** Given by the main process. Another one means that it has ended everything that this page had opened. */
let session = "";
let lastId = 0;
let lastHttpId = 0;
let flushing = false;
let delivering = false;

const outside = () => new Error("This page is not in a window of the application: there are no files, dialogs or processes.");

function connect(): void {
	const next = new WebSocket(`ws://${location.host}${linkPath}`);
	next.binaryType = "arraybuffer";
	next.onopen = () => {
		next.send(`${credentials}/${session}/${delivery.received}`);
	};
	next.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
		if (socket === next) {
			delivery.receive(typeof data === "string" ? data : new Uint8Array(data), (count) => next.send(count), read);
			return;
		}
		const [known = "", received] = String(data).split("/");
		if (session !== "" && session !== known) {
			startAnew();
		}
		session = known;
		socket = next;
		for (const frame of delivery.confirm(Number(received))) {
			next.send(frame);
		}
		flush();
	};
	next.onclose = () => {
		socket = undefined;
		setTimeout(connect, pause);
	};
}

function read(frame: string | Uint8Array): void {
	incoming.push(...(decodeFrame(frame) as Message[]));
	if (!delivering) {
		deliver();
	}
}

function startAnew(): void {
	delivery = new Delivery();
	const lost = new Error("The connection to the application was interrupted.");
	// Requests that aren't sent yet still get their answer.
	const unsent = new Set(outgoing.map(([, id]) => id));
	for (const [id, { reject }] of waiting) {
		if (!unsent.has(id)) {
			waiting.delete(id);
			reject(lost);
		}
	}
	for (const listener of onLost) {
		listener();
	}
}

/** Requests of the same turn of the event loop are sent in one frame. */
function post(message: Message): void {
	outgoing.push(message);
	if (!flushing) {
		flushing = true;
		queueMicrotask(flush);
	}
}

function flush(): void {
	flushing = false;
	if (!socket || outgoing.length === 0) {
		return;
	}
	const messages = outgoing.splice(0);
	const frame = encodeFrame(messages);
	if (frame.length < maxFrame / 2) {
		socket.send(delivery.keep(frame));
		return;
	}
	for (const message of messages) {
		const alone = encodeFrame([message]);
		if (alone.length < maxFrame / 2) {
			socket.send(delivery.keep(alone));
		} else if (message[0] === "request") {
			waiting.get(message[1])?.reject(new Error(`"${message[2]}": the message is too large.`));
			waiting.delete(message[1]);
		}
	}
}

/**
 * Notifications are delivered in a task of their own, so that code which has just received an answer can subscribe first: a
 * terminal's first output arrives in the same frame as the answer to its start.
 */
function deliver(): void {
	delivering = true;
	let count = 0;
	while (count < incoming.length && (count === 0 || incoming[count]![0] !== "send")) {
		receive(incoming[count]!);
		count++;
	}
	incoming.splice(0, count);
	if (incoming.length > 0) {
		runNext(deliver);
	} else {
		delivering = false;
	}
}

function receive(message: Message): void {
	if (message[0] === "send") {
		const [, name, args] = message;
		const known = listeners.get(name);
		if (known && known.size > 0) {
			call(known, args);
		} else {
			early.set(name, [...(early.get(name) ?? []), args]);
		}
	} else if (message[0] !== "request") {
		const [kind, id, outcome] = message;
		const one = waiting.get(id);
		waiting.delete(id);
		if (kind === "reply") {
			one?.resolve(outcome as never);
		} else {
			one?.reject(outcome as Error);
		}
	}
}

function call(listeners: Iterable<Listener>, args: unknown[]): void {
	for (const listener of [...listeners]) {
		try {
			listener(...(args as never[]));
		} catch (error) {
			console.error(error);
		}
	}
}

/** For the application's own messages, which can have any name. `request` is for those of the shell. */
export function requestAny(name: string, args: unknown[]): Promise<unknown> {
	if (!bootstrap) {
		return Promise.reject(outside());
	}
	return new Promise((resolve, reject) => {
		const id = ++lastId;
		waiting.set(id, { resolve, reject });
		post(["request", id, name, args]);
	});
}

export function sendAny(name: string, args: unknown[]): void {
	if (bootstrap) {
		post(["send", name, args]);
	}
}

/** Milliseconds between two attempts to reach the main process. */
const pause = 200;
/** Attempts. Browsers refuse connections from some seconds before the computer sleeps until it wakes up. */
const patience = 300;

function repeatSync<T>(act: () => T): T {
	for (let attempt = 1; ; attempt++) {
		try {
			return act();
		} catch (error) {
			if (attempt === patience) {
				throw error;
			}
			// A page has no other way to wait without ending its turn.
			for (const end = performance.now() + pause; performance.now() < end; );
		}
	}
}

/** Repeats what fails for lack of a connection: browsers then throw a `TypeError`. */
export async function repeat<T>(act: () => Promise<T>): Promise<T> {
	for (let attempt = 1; ; attempt++) {
		try {
			return await act();
		} catch (error) {
			if (!(error instanceof TypeError) || attempt === patience) {
				throw error;
			}
			await new Promise((resolve) => setTimeout(resolve, pause));
		}
	}
}

/** Blocks the page until the answer arrives, however long that takes. The main process can serve other pages meanwhile. */
export function requestAnySync(name: string, args: unknown[], binary = false): unknown {
	if (!bootstrap) {
		throw outside();
	}
	flush();
	const id = String(++lastHttpId);
	const frame = encodeFrame([name, args]);
	const send = () => {
		const request = new XMLHttpRequest();
		request.open("POST", requestPath, false);
		request.setRequestHeader(windowHeader, `${credentials}/${id}`);
		if (binary) {
			// A synchronous request can only receive bytes as text, with one character for each.
			request.overrideMimeType("text/plain; charset=x-user-defined");
		}
		request.send(frame);
		return request;
	};
	const request = repeatSync(send);
	sendAny("window.answered", [id]);
	if (request.status !== 200) {
		throw new Error(`"${name}" was refused: ${request.responseText || request.status}`);
	}
	const text = request.responseText;
	const [kind, , outcome] = decodeFrame(binary ? Uint8Array.from(text, (character) => character.charCodeAt(0) & 255) : text) as Message;
	if (kind === "failure") {
		throw outcome;
	}
	return outcome;
}

/**
 * For answers of many megabytes. Developer tools get a copy of everything that arrives by the link, and so does the main process
 * while it blocks the page's network access. Each copy would take longer than the answer itself. Byte arrays in the result share
 * one buffer.
 */
export const requestOverHttp = <K extends keyof ShellRequests>(name: K, ...args: Parameters<ShellRequests[K]>) => ask(fetch, name, args);

/** The same in a worker, for while the page is busy. */
export const requestFromWorker = <K extends keyof ShellRequests>(name: K, ...args: Parameters<ShellRequests[K]>) =>
	ask(fetchInWorker, name, args);

async function ask<K extends keyof ShellRequests>(
	by: (path: string, init: RequestInit) => Promise<Answer>,
	name: K,
	args: Parameters<ShellRequests[K]>,
): Promise<ReturnType<ShellRequests[K]>> {
	if (!bootstrap) {
		throw outside();
	}
	const id = String(++lastHttpId);
	const headers = { [windowHeader]: `${credentials}/${id}` };
	const frame = encodeFrame([name, args]);
	// The browser reads a blob piece by piece. Megabytes in one string would block the page.
	const body = frame.length > maxInLink ? new Blob([frame]) : frame;
	const [response, content] = await repeat(async () => {
		const response = await by(requestPath, { method: "POST", headers, body });
		return [response, new Uint8Array(await response.arrayBuffer())] as const;
	});
	sendAny("window.answered", [id]);
	if (!response.ok) {
		throw new Error(`"${name}" was refused: ${new TextDecoder().decode(content) || response.status}`);
	}
	const [kind, , outcome] = decodeFrame(content, true) as Message;
	if (kind === "failure") {
		throw outcome;
	}
	return outcome as ReturnType<ShellRequests[K]>; // both sides are compiled against the map
}

export function onAny(name: string, listener: Listener): () => void {
	const known = listeners.get(name) ?? new Set();
	listeners.set(name, known.add(listener));
	for (const args of early.get(name) ?? []) {
		call([listener], args);
	}
	early.delete(name);
	return () => known.delete(listener);
}

export const request = <K extends keyof ShellRequests>(
	name: K,
	...args: Parameters<ShellRequests[K]>
	// Both sides are compiled against the map.
): Promise<ReturnType<ShellRequests[K]>> => requestAny(name, args) as Promise<ReturnType<ShellRequests[K]>>;

export const requestSync = <K extends keyof ShellRequests>(name: K, ...args: Parameters<ShellRequests[K]>): ReturnType<ShellRequests[K]> =>
	requestAnySync(name, args) as ReturnType<ShellRequests[K]>;

export const send = <K extends keyof ShellRequests>(name: K, ...args: Parameters<ShellRequests[K]>): void => sendAny(name, args);

export const on = <K extends keyof ShellNotifications>(name: K, listener: (...args: ShellNotifications[K]) => void): (() => void) =>
	onAny(name, listener as unknown as Listener);

/** Called when the connection was lost for too long: everything that this page had opened in the main process has ended. */
export function onConnectionLost(listener: () => void): void {
	onLost.add(listener);
}

if (bootstrap) {
	connect();
}
