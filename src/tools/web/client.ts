import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { pipeline } from "node:stream/promises";
import { readWebUrl, type WebFile, type WebRequest } from "./tasks.ts";

// The one client for foreign servers: only safe protocols, never for ever, and never more than was asked for.

interface Limits {
	/** Milliseconds without a byte. A slow answer is none that has stopped. */
	silenceTimeout: number;
	/** Of what is kept in memory, and of what goes to the disk. */
	maxAnswerSize: number;
	maxFileSize: number;
}

const megabyte = 1024 * 1024;
const usualLimits: Limits = { silenceTimeout: 30_000, maxAnswerSize: 64 * megabyte, maxFileSize: 4096 * megabyte };

const maxRedirects = 5;

/** What a server has done; its name comes in front. */
class ServerFault extends Error {
	constructor(
		message: string,
		readonly status?: number,
	) {
		super(message);
	}
}

/** Aborts when nothing has come for too long. */
class Silence {
	private readonly _controller = new AbortController();
	private _timer: NodeJS.Timeout | undefined;

	constructor(private readonly _longest: number) {
		this.end();
	}

	get signal(): AbortSignal {
		return this._controller.signal;
	}

	/** Something has come. */
	end(): void {
		clearTimeout(this._timer);
		this._timer = setTimeout(
			() => this._controller.abort(new ServerFault(`has sent nothing for ${this._longest / 1000} s`)),
			this._longest,
		);
	}

	close(): void {
		clearTimeout(this._timer);
	}
}

async function open({ url: address, headers = {}, mayBePlain }: WebRequest, signal: AbortSignal): Promise<Response> {
	let url = readWebUrl(address, undefined, mayBePlain);
	if (!url) {
		throw new ServerFault("has no allowed URL");
	}
	for (let redirects = 0; redirects <= maxRedirects; redirects++) {
		const response = await fetch(url, { headers: { "User-Agent": "korvale-editor", ...headers }, redirect: "manual", signal });
		const next = response.status >= 300 && response.status < 400 && response.headers.get("location");
		if (!next) {
			if (!response.ok || !response.body) {
				throw new ServerFault(`answered ${response.status}`, response.status);
			}
			return response;
		}
		await response.body?.cancel();
		const target = readWebUrl(next, url.href, mayBePlain);
		if (!target) {
			throw new ServerFault("redirects to a URL that isn't allowed");
		}
		// Credentials are for the host that asked for them.
		headers = target.host === url.host ? headers : {};
		url = target;
	}
	throw new ServerFault("redirects in a circle");
}

/** Names the server, never the query: that may hold a signature. */
function explain({ url }: WebRequest, error: Error & { cause?: unknown }): Error {
	const server = URL.canParse(url) ? new URL(url).hostname : "The server";
	if (error instanceof ServerFault) {
		return Object.assign(new Error(`${server} ${error.message}`), { status: error.status });
	}
	const { cause } = error;
	if (error instanceof TypeError && cause instanceof Error) {
		// Of the connection, not of the disk.
		const isUnreached = error.message === "fetch failed";
		const message = `${server} ${isUnreached ? "can't be reached" : "broke off"} (${cause.message})`;
		return Object.assign(new Error(message), { isUnreached, isBroken: !isUnreached });
	}
	return error;
}

async function load(
	request: WebRequest,
	signal: AbortSignal | undefined,
	{ silenceTimeout, maxSize }: { silenceTimeout: number; maxSize: number },
	take: (pieces: AsyncIterable<Uint8Array>) => Promise<unknown>,
): Promise<void> {
	const silence = new Silence(silenceTimeout);
	async function* listen(body: AsyncIterable<Uint8Array>) {
		let size = 0;
		for await (const piece of body) {
			silence.end();
			size += piece.length;
			if (size > maxSize) {
				throw new ServerFault(`sends more than ${Math.round(maxSize / megabyte)} MB`);
			}
			yield piece;
		}
	}
	try {
		const { body } = await open(request, AbortSignal.any([silence.signal, ...(signal ? [signal] : [])]));
		await take(listen(body as unknown as AsyncIterable<Uint8Array>)); // the types of pages don't know that it is one
	} catch (error) {
		throw explain(request, silence.signal.aborted ? silence.signal.reason : (error as Error)); // whatever fails here throws errors
	} finally {
		silence.close();
	}
}

/** A small answer, whole. */
export async function getBytes(
	request: WebRequest,
	signal?: AbortSignal,
	{ silenceTimeout, maxAnswerSize } = usualLimits,
): Promise<Uint8Array<ArrayBuffer>> {
	const pieces: Uint8Array[] = [];
	await load(request, signal, { silenceTimeout, maxSize: maxAnswerSize }, async (coming) => {
		for await (const piece of coming) {
			pieces.push(piece);
		}
	});
	return new Uint8Array(Buffer.concat(pieces));
}

export async function getJson(request: WebRequest, signal?: AbortSignal, limits = usualLimits): Promise<unknown> {
	const text = new TextDecoder().decode(await getBytes(request, signal, limits));
	try {
		return JSON.parse(text);
	} catch {
		throw explain(request, new ServerFault("didn't answer with valid JSON"));
	}
}

/** Attempts to load a file whose connection breaks. */
const maxAttempts = 3;

/** A file, straight to the disk. With an `md5` it must be that one. Returns its size. */
export async function download(...task: Parameters<typeof downloadOnce>): Promise<number> {
	for (let attempt = 1; ; attempt++) {
		try {
			return await downloadOnce(...task);
		} catch (error) {
			if (attempt === maxAttempts || !(error as { isBroken?: boolean }).isBroken) {
				throw error;
			}
		}
	}
}

async function downloadOnce(
	file: WebFile,
	onProgress: (loaded: number) => void,
	signal?: AbortSignal,
	{ silenceTimeout, maxFileSize } = usualLimits,
): Promise<number> {
	const digest = createHash("md5");
	let loaded = 0;
	async function* measure(pieces: AsyncIterable<Uint8Array>) {
		for await (const piece of pieces) {
			digest.update(piece);
			loaded += piece.length;
			onProgress(loaded);
			yield piece;
		}
	}
	await mkdir(dirname(file.path), { recursive: true });
	await load(file, signal, { silenceTimeout, maxSize: maxFileSize }, (pieces) =>
		pipeline(measure(pieces), createWriteStream(file.path), { signal }),
	);
	if (file.md5 && digest.digest("hex") !== file.md5.toLowerCase()) {
		throw explain(file, new ServerFault("sent a file with a wrong checksum"));
	}
	return loaded;
}
