import { GetReason } from "./otherPages.ts";
import { TimeSlicer } from "./timeSlicer.ts";

/**
 * Reads files that requests of a page can't access: tests and tools in Node set `read`. While it is null, files are requested
 * over the network.
 */
export const FileReading: { read: ((url: string) => Promise<ArrayBuffer>) | null } = { read: null };

const isInline = (url: string): boolean => /^(data|blob):/.test(url);

/** The engine loads all files by this class. Replace `open` on the prototype to redirect requests. */
export class WebRequest {
	method = "GET";
	url = "";
	signal: AbortSignal | null = null;

	open(method: string, url: string): void {
		this.method = method;
		this.url = url;
	}

	/** The result of `FileReading.read`; null for network requests and data URLs. */
	read(): Promise<ArrayBuffer> | null {
		return FileReading.read && !isInline(this.url) ? FileReading.read(this.url) : null;
	}

	async send(): Promise<Response> {
		const bytes = await this.read();
		// Games keep their name when they are updated, and many servers don't say how long a file holds.
		const cache = /\.korvale(\?|$)/.test(this.url) ? "no-cache" : "default";
		return bytes ? new Response(bytes) : fetch(this.url, { method: this.method, cache, signal: this.signal });
	}
}

/**
 * A URL without its query. In paths on the disk, names may contain "#", and names of folders "?". Cutting there would lose the
 * file's extension and the files beside it.
 */
export function GetUrlPath(url: string): string {
	return url.replace(/^[a-z][a-z0-9+.-]+:\/\//i.test(url) ? /[?#].*$/ : /\?[^/]*$/, "");
}

/** Absolute URLs and paths. Names of files may hold a colon: "Level1: Forest". */
const isAbsoluteUrl = (name: string) => /^([a-z][a-z0-9+.-]*:\/|(data|blob):|[a-z]:\\|\/|\\\\)/i.test(name);

/**
 * Escapes a file name for use in a URL, where "#" and "?" would end it, and "%" begins an escape sequence. Names in paths on the
 * disk stay the same, because the code that requests them escapes them.
 */
export const NameInFolder = (name: string, folder: string): string =>
	/^[a-z][a-z0-9+.-]+:\/\//i.test(folder) ? name.replace(/[%#?]/g, encodeURIComponent) : name;

/** The URL of a file relative to `rootUrl`. Absolute URLs stay the same. */
export const ResolveUrl = (name: string, rootUrl: string): string => (isAbsoluteUrl(name) ? name : rootUrl + NameInFolder(name, rootUrl));

export type LoadProgress = (event: { loaded: number; total: number; lengthComputable: boolean }) => void;

function openRequest(url: string): WebRequest {
	const request = new WebRequest();
	request.open("GET", url);
	return request;
}

/** `url` is the requested one, even if the request was redirected. */
function fail(url: string, reason: unknown, cause = reason): never {
	const shownUrl = url.startsWith("data:") ? `${url.slice(0, 40)}…` : url;
	throw new Error(`Can't load "${shownUrl}": ${GetReason(reason)}`, { cause });
}

/** Servers that have answered. Of others, nobody knows whether they exist. */
const knownServers = new Set<string>();

/** "null" for URLs without one. Those of inline data aren't parsed: with a large model in it, that takes half a second. */
const serverOf = (url: string): string => (isInline(url) ? "null" : new URL(url, globalThis.document?.baseURI ?? "file:").origin);

async function request(url: string, opened = openRequest(url)): Promise<Response> {
	const response = await opened.send().catch((error) => fail(url, error));
	knownServers.add(serverOf(url));
	if (response.ok) {
		return response;
	}
	return fail(
		url,
		response.status === 404 ? "there is no such file" : `the server answered ${response.status} ${response.statusText}`.trimEnd(),
		response,
	);
}

/** Milliseconds until a request is repeated. */
const pauses = [1000, 2000, 4000];

/**
 * Waits until a failed request can be repeated; throws the error if that won't help. Phones that leave their Wi-Fi break off all that
 * is under way, and busy servers refuse requests. Both pass.
 */
async function waitForServer(url: string, error: unknown, attempt: number): Promise<void> {
	const causes = [error, (error as Error).cause] as (Partial<Error & Response> | undefined)[];
	const isPassing = causes.some((cause) => cause?.name === "TypeError" || cause?.status === 429 || cause?.status === 503);
	const server = serverOf(url);
	const isKnown = server !== "null" && (knownServers.has(server) || server === globalThis.location?.origin);
	if (!isPassing || attempt >= pauses.length || !isKnown) {
		throw error;
	}
	await new Promise((resolve) => setTimeout(resolve, pauses[attempt]));
}

async function persist<T>(url: string, load: () => Promise<T>): Promise<T> {
	for (let attempt = 0; ; attempt++) {
		try {
			return await load();
		} catch (error) {
			await waitForServer(url, error, attempt);
		}
	}
}

/** The parts of a file in the order in which they arrive. `size`: the total size; 0 if the server doesn't send it. */
export type FileChunks = AsyncIterable<Uint8Array<ArrayBuffer>> & { readonly size: number };

async function* readChunks(response: Response, onProgress?: LoadProgress): AsyncGenerator<Uint8Array<ArrayBuffer>> {
	const total = Number(response.headers.get("content-length") ?? 0);
	let loaded = 0;
	const pauses = new TimeSlicer();
	const reader = response.body!.getReader(); // asked for only with one
	for (let part = await reader.read(); !part.done; part = await reader.read()) {
		loaded += part.value.length;
		// Data that has already arrived is returned without yielding to the event loop.
		if (pauses.isDue) {
			await pauses.take();
		}
		onProgress?.({ loaded, total, lengthComputable: total > 0 });
		yield part.value;
	}
}

/** Goes on where an answer broke off: the next one passes over what has been handed on. */
async function* readAllChunks(url: string, first: Response, onProgress?: LoadProgress): AsyncGenerator<Uint8Array<ArrayBuffer>> {
	let response = first;
	let passed = 0;
	for (let attempt = 0; ; attempt++) {
		let loaded = 0;
		try {
			for await (const chunk of readChunks(response, onProgress)) {
				loaded += chunk.length;
				if (loaded > passed) {
					const rest = chunk.subarray(chunk.length - Math.min(chunk.length, loaded - passed));
					passed = loaded;
					yield rest;
				}
			}
			return;
		} catch (error) {
			await waitForServer(url, error, attempt);
			response = await persist(url, () => request(url));
		}
	}
}

/** Bytes. Joining the parts of a larger file would block the page. */
const largeBytes = 1024 * 1024;

/** Returns the parts of a large file, for passing them to a worker. A small file is returned as a whole. */
export function LoadChunks(url: string, onProgress?: LoadProgress): Promise<FileChunks | ArrayBuffer> {
	return persist(url, async () => {
		const response = await request(url);
		const size = response.headers.get("content-length");
		// Not every server says how much it sends.
		const isSmall = size !== null && Number(size) < largeBytes;
		return response.body && !isSmall
			? Object.assign(readAllChunks(url, response, onProgress), { size: Number(size) })
			: response.arrayBuffer();
	});
}

/** Browsers refuse more than about a thousand simultaneous requests, and scenes can have more files. */
const filesAtOnce = 500;
let activeRequests = 0;
const waiting: (() => void)[] = [];

/** `onTag` is called with the "etag" of files from the network. */
export async function LoadFile(
	url: string,
	onProgress?: LoadProgress,
	onTag?: (tag: string | null) => void,
	signal: AbortSignal | null = null,
): Promise<ArrayBuffer> {
	// `FileReading.read` may combine requests that are made at the same time.
	const opened = openRequest(url);
	opened.signal = signal;
	const bytes = await opened.read()?.catch((error) => fail(url, error));
	if (bytes) {
		onProgress?.({ loaded: bytes.byteLength, total: bytes.byteLength, lengthComputable: true });
		return bytes;
	}
	if (activeRequests >= filesAtOnce) {
		// A finished request passes its slot to the next one.
		await new Promise<void>((resolve) => waiting.push(resolve));
	} else {
		activeRequests++;
	}
	try {
		return await persist(url, async () => {
			const response = await request(url, opened);
			onTag?.(response.headers.get("etag"));
			return loadWhole(response, onProgress).catch((error) => fail(url, error));
		});
	} finally {
		const next = waiting.shift();
		next ? next() : activeRequests--;
	}
}

async function loadWhole(response: Response, onProgress?: LoadProgress): Promise<ArrayBuffer> {
	const total = Number(response.headers.get("content-length"));
	const reader = total >= largeBytes && total <= maxDeclaredSize ? openInPlace(response) : null;
	if (reader) {
		return readInPlace(reader, total, onProgress);
	}
	if (!onProgress || !response.body) {
		return response.arrayBuffer();
	}
	const chunks: BlobPart[] = [];
	for await (const chunk of readChunks(response, onProgress)) {
		chunks.push(chunk);
	}
	return new Blob(chunks).arrayBuffer();
}

/** Limits the memory that is allocated because of the size that a server has sent. */
const maxDeclaredSize = 2 ** 31;

/** Null for bodies that can't be read into existing memory. */
function openInPlace({ body }: Response): ReadableStreamBYOBReader | null {
	try {
		return body?.getReader({ mode: "byob" }) ?? null;
	} catch {
		return null;
	}
}

/** Writes each part of a large file directly to its offset, which takes little more than half the time of `arrayBuffer`. */
async function readInPlace(reader: ReadableStreamBYOBReader, total: number, onProgress?: LoadProgress): Promise<ArrayBuffer> {
	let file = new ArrayBuffer(total);
	let loaded = 0;
	/** More data than announced: the size was that of the compressed file. */
	const rest: Uint8Array<ArrayBuffer>[] = [];
	while (true) {
		const isFull = loaded >= total;
		const { done, value } = await reader.read(isFull ? new Uint8Array(largeBytes) : new Uint8Array(file, loaded));
		if (!isFull && value) {
			// Each read transfers the memory to a new buffer.
			file = value.buffer;
		}
		if (done) {
			break;
		}
		if (isFull) {
			rest.push(value);
		}
		loaded += value.length;
		onProgress?.({ loaded, total, lengthComputable: true });
	}
	if (rest.length > 0) {
		return new Blob([file, ...rest]).arrayBuffer();
	}
	return loaded < total ? file.slice(0, loaded) : file;
}

export function LoadText(url: string): Promise<string> {
	return persist(url, async () => (await request(url)).text());
}

export async function LoadJson<T = unknown>(url: string): Promise<T> {
	const text = await LoadText(url);
	try {
		return JSON.parse(text);
	} catch (error) {
		throw new Error(`"${url}" is not valid JSON`, { cause: error });
	}
}
