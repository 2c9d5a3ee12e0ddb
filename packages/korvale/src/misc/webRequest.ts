import { TimeSlicer } from "./timeSlicer.ts";

/**
 * Reads files where the page's requests don't reach: tests and tools in Node set `read`. While it is null,
 * requests go over the network.
 */
export const FileReading: { read: ((url: string) => Promise<ArrayBuffer>) | null } = { read: null };

/** Every file of the engine is asked for through this class. `open` may be replaced on the prototype to lead requests elsewhere. */
export class WebRequest {
	method = "GET";
	url = "";

	open(method: string, url: string): void {
		this.method = method;
		this.url = url;
	}

	/** What the reader gives; null for what comes over the network, or is a data URL. */
	read(): Promise<ArrayBuffer> | null {
		const isInline = /^(data|blob):/.test(this.url);
		return FileReading.read && !isInline ? FileReading.read(this.url) : null;
	}

	async send(): Promise<Response> {
		const bytes = await this.read();
		return bytes ? new Response(bytes) : fetch(this.url, { method: this.method });
	}
}

/**
 * A URL without its query. On a disk "#" may stand in any name, and "?" in those of folders: cut off there, a
 * file would lose its extension and its neighbours.
 */
export function GetUrlPath(url: string): string {
	return url.replace(/^[a-z][a-z0-9+.-]+:\/\//i.test(url) ? /[?#].*$/ : /\?[^/]*$/, "");
}

/** Absolute URLs and paths. */
const isAbsoluteUrl = (name: string) => /^([a-z][a-z0-9+.-]*:|\/|\\\\)/i.test(name);

/**
 * A name as it stands behind a folder. On the web "#" and "?" would end it, and "%" begins another letter. Paths on a disk have
 * names as they are: who asks for these escapes them.
 */
export const NameInFolder = (name: string, folder: string): string =>
	/^[a-z][a-z0-9+.-]+:\/\//i.test(folder) ? name.replace(/[%#?]/g, encodeURIComponent) : name;

/** The URL of a file that is named relative to `rootUrl`. Absolute URLs stay. */
export const ResolveUrl = (name: string, rootUrl: string): string => (isAbsoluteUrl(name) ? name : rootUrl + NameInFolder(name, rootUrl));

export type LoadProgress = (event: { loaded: number; total: number; lengthComputable: boolean }) => void;

function openRequest(url: string): WebRequest {
	const request = new WebRequest();
	request.open("GET", url);
	return request;
}

/** `url` is what was asked for; the request may have been led elsewhere. */
function fail(url: string, reason: unknown): never {
	const shownUrl = url.startsWith("data:") ? `${url.slice(0, 40)}…` : url;
	throw new Error(`Can't load "${shownUrl}": ${reason instanceof Error ? reason.message : reason}`, { cause: reason });
}

async function request(url: string, opened = openRequest(url)): Promise<Response> {
	const response = await opened.send().catch((error) => fail(url, error));
	if (response.ok) {
		return response;
	}
	return fail(
		url,
		response.status === 404 ? "there is no such file" : `the server answered ${response.status} ${response.statusText}`.trimEnd(),
	);
}

/** The parts of a file in the order in which they arrive. `size`: of all together; 0 when the server doesn't tell. */
export type FileChunks = AsyncIterable<Uint8Array<ArrayBuffer>> & { readonly size: number };

async function* readChunks(response: Response, onProgress?: LoadProgress): AsyncGenerator<Uint8Array<ArrayBuffer>> {
	const total = Number(response.headers.get("content-length") ?? 0);
	let loaded = 0;
	const pauses = new TimeSlicer();
	const reader = response.body!.getReader(); // asked for only with one
	for (let part = await reader.read(); !part.done; part = await reader.read()) {
		loaded += part.value.length;
		// What is there already comes without yielding to the event loop.
		if (pauses.isDue) {
			await pauses.take();
		}
		onProgress?.({ loaded, total, lengthComputable: total > 0 });
		yield part.value;
	}
}

/** Of this size and more, putting a file together would block the page. */
const largeBytes = 1024 * 1024;

/** A large file part by part, for those who hand it on to a worker; a small one whole. */
export async function LoadChunks(url: string, onProgress?: LoadProgress): Promise<FileChunks | ArrayBuffer> {
	const response = await request(url);
	const size = response.headers.get("content-length");
	// Not every server says how much it sends.
	const isSmall = size !== null && Number(size) < largeBytes;
	return response.body && !isSmall ? Object.assign(readChunks(response, onProgress), { size: Number(size) }) : response.arrayBuffer();
}

/** Browsers refuse requests when a thousand are under way, and scenes have more files than that. */
const filesAtOnce = 500;
let activeRequests = 0;
const waiting: (() => void)[] = [];

/** `onTag` hears the "etag" of what comes over the network. */
export async function LoadFile(url: string, onProgress?: LoadProgress, onTag?: (tag: string | null) => void): Promise<ArrayBuffer> {
	// The reader may answer many at once, if they are asked for at once.
	const opened = openRequest(url);
	const bytes = await opened.read()?.catch((error) => fail(url, error));
	if (bytes) {
		onProgress?.({ loaded: bytes.byteLength, total: bytes.byteLength, lengthComputable: true });
		return bytes;
	}
	if (activeRequests >= filesAtOnce) {
		// Whoever finishes hands its slot on.
		await new Promise<void>((resolve) => waiting.push(resolve));
	} else {
		activeRequests++;
	}
	try {
		const response = await request(url, opened);
		onTag?.(response.headers.get("etag"));
		return await loadWhole(response, onProgress);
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

/** The memory is taken before anything has come, so a server may not tell just any size. */
const maxDeclaredSize = 2 ** 31;

/** Null for bodies that can't write into the memory of others. */
function openInPlace({ body }: Response): ReadableStreamBYOBReader | null {
	try {
		return body?.getReader({ mode: "byob" }) ?? null;
	} catch {
		return null;
	}
}

/** Each part of a large file is written straight to its offset, in little more than half the time that `arrayBuffer` takes. */
async function readInPlace(reader: ReadableStreamBYOBReader, total: number, onProgress?: LoadProgress): Promise<ArrayBuffer> {
	let file = new ArrayBuffer(total);
	let loaded = 0;
	/** What comes behind the size that was told: that of the packed file. */
	const rest: Uint8Array<ArrayBuffer>[] = [];
	while (true) {
		const isFull = loaded >= total;
		const { done, value } = await reader.read(isFull ? new Uint8Array(largeBytes) : new Uint8Array(file, loaded));
		if (!isFull && value) {
			// The memory changes hands with each part.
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

export async function LoadText(url: string): Promise<string> {
	return (await request(url)).text();
}

export async function LoadJson<T = unknown>(url: string): Promise<T> {
	const text = await LoadText(url);
	try {
		return JSON.parse(text);
	} catch (error) {
		throw new Error(`"${url}" is not valid JSON`, { cause: error });
	}
}
