/*
 * Loads small answers into memory and large ones straight to disk. Both ways go through the same
 * steps: `withReason` wraps the whole run and rewords its errors, a `Silence` watches for pauses,
 * and `open` follows redirects until it has a successful response with a body. The caller then
 * reads that body, restarting the silence timer with each piece and counting bytes against its
 * limit. The timer must be closed in the end, whether the run succeeded or failed.
 */
import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";

// What comes from foreign servers: only by HTTPS, never for ever, and never more than was asked for.

export interface WebRequest {
	url: string;
	headers?: Record<string, string> | undefined;
	signal?: AbortSignal | undefined;
}

export interface WebLimits {
	/** Milliseconds without a byte. A slow answer is none that has stopped. */
	longestSilence: number;
	/**
	 * This and the next limit are in bytes; exactly the limit is still allowed.
	 */
	largestText: number;
	largestFile: number;
}

const megabyte = 1024 * 1024;
export const usualLimits: WebLimits = { longestSilence: 30_000, largestText: 64 * megabyte, largestFile: 4096 * megabyte };

const loopback = ["localhost", "127.0.0.1", "[::1]"];

/** An answer that came by HTTPS names nothing else: it could point at what listens on this computer. */
export function checkAddress(address: string, before?: URL): URL {
	const url = URL.canParse(address, before) ? new URL(address, before) : null;
	const isLocal = url?.protocol === "http:" && loopback.includes(url.hostname) && (!before || before.protocol === "http:");
	if (!url || (url.protocol !== "https:" && !isLocal)) {
		throw new Error(`"${address.slice(0, 100)}" is no address that may be loaded`);
	}
	return url;
}

/**
 * Five redirects are followed, which makes six requests; if the sixth answer is a redirect too,
 * the loop ends and `open` throws.
 */
const mostRedirects = 5;

async function open({ url: address, headers = {}, signal }: WebRequest, silence: Silence): Promise<{ response: Response; url: URL }> {
	let url = checkAddress(address);
	const signals = AbortSignal.any([silence.signal, ...(signal ? [signal] : [])]);
	for (let redirects = 0; redirects <= mostRedirects; redirects++) {
		// Redirects are handled by hand because `fetch` would follow them without asking
		// `checkAddress` about each target.
		const response = await fetch(url, { headers: { "User-Agent": "korvale-editor", ...headers }, redirect: "manual", signal: signals });
		silence.end();
		// A 3xx status without a location gives null here and ends as an error below, since such a
		// response isn't ok.
		const next = response.status >= 300 && response.status < 400 && response.headers.get("location");
		if (!next) {
			if (!response.ok || !response.body) {
				throw new Error(`${url.hostname} answered ${response.status}`);
			}
			return { response, url };
		}
		// The body of a redirect is of no use; cancelling it releases the connection.
		await response.body?.cancel();
		// A relative location is resolved against the current address. The host includes the port,
		// so another port loses the headers as well, and they don't come back if a later redirect
		// returns to the first host.
		const target = checkAddress(next, url);
		// Credentials are for the host that asked for them.
		headers = target.host === url.host ? headers : {};
		url = target;
	}
	throw new Error(`${url.hostname} leads in a circle`);
}

/** Aborts when nothing has come for too long. */
class Silence {
	private readonly _controller = new AbortController();
	private _timer: NodeJS.Timeout | undefined;

	constructor(private readonly _longest: number) {
		// The timer starts at once, so waiting for the first answer counts as silence too.
		this.end();
	}

	get signal(): AbortSignal {
		return this._controller.signal;
	}

	/** Something has come. */
	end(): void {
		clearTimeout(this._timer);
		// The error given to `abort` is what the pending fetch or read rejects with, so its text
		// reaches the user: 300 ms reads "no answer for 0.3 seconds".
		this._timer = setTimeout(() => this._controller.abort(new Error(`no answer for ${this._longest / 1000} seconds`)), this._longest);
	}

	close(): void {
		// Without this the timer would keep running after the work is done and hold the process
		// open until it fires.
		clearTimeout(this._timer);
	}
}

/** Names the server, never the query: that may hold a signature. */
async function withReason<T>({ url, signal }: WebRequest, run: () => Promise<T>): Promise<T> {
	try {
		return await run();
	} catch (error) {
		// Checked first, because after an abort by the caller whatever error arrives is only a
		// consequence of it.
		if (signal?.aborted) {
			throw new Error("Download aborted by user.");
		}
		// Node's `fetch` reports network failures as a bare "fetch failed" and puts the real
		// reason into `cause`. Other messages are passed on as they are.
		const { message, cause } = error as Error & { cause?: Error };
		const host = URL.canParse(url) ? new URL(url).hostname : "the server";
		throw new Error(message === "fetch failed" ? `${host} can't be reached${cause ? ` (${cause.message})` : ""}` : message);
	}
}

/** A small answer, whole. */
export function getBytes(request: WebRequest, { longestSilence, largestText } = usualLimits): Promise<Buffer> {
	return withReason(request, async () => {
		const silence = new Silence(longestSilence);
		try {
			const { response, url } = await open(request, silence);
			const pieces: Uint8Array[] = [];
			let size = 0;
			for await (const piece of response.body as unknown as AsyncIterable<Uint8Array>) {
				silence.end();
				size += piece.length;
				// Checked before the piece is kept, so what is collected never exceeds the limit,
				// whatever length the server states.
				if (size > largestText) {
					throw new Error(`${url.hostname} answered more than ${largestText / megabyte} MB`);
				}
				pieces.push(piece);
			}
			return Buffer.concat(pieces);
		} finally {
			silence.close();
		}
	});
}

/** An answer as JSON. */
export async function getJson(request: WebRequest, limits = usualLimits): Promise<unknown> {
	const bytes = await getBytes(request, limits);
	try {
		return JSON.parse(bytes.toString("utf8"));
	} catch {
		// Parsing is outside of `withReason`, so the host is named here. The address can be parsed
		// without a check, as `open` has already accepted it.
		throw new Error(`${new URL(request.url).hostname} answered something that is no JSON`);
	}
}

/** A file, straight to the disk. With an `md5` it must be that one. */
export function download(
	request: WebRequest & { path: string; md5?: string | undefined },
	onProgress: (loaded: number) => void,
	{ longestSilence, largestFile } = usualLimits,
): Promise<void> {
	return withReason(request, async () => {
		const silence = new Silence(longestSilence);
		try {
			const { response, url } = await open(request, silence);
			await mkdir(dirname(request.path), { recursive: true });
			const digest = createHash("md5");
			let loaded = 0;
			// Each piece passes through here on its way to the disk: it restarts the silence
			// timer, is counted and hashed, and is reported. An error given to `done` makes the
			// whole pipeline fail, which stops a file that grows beyond the limit.
			const meter = new Transform({
				transform(piece: Uint8Array, _, done) {
					silence.end();
					loaded += piece.length;
					digest.update(piece);
					onProgress(loaded);
					done(loaded > largestFile ? new Error(`The file of ${url.hostname} is larger than ${largestFile / megabyte} MB`) : null, piece);
				},
			});
			await pipeline(Readable.fromWeb(response.body as never), meter, createWriteStream(request.path), { signal: request.signal });
			// The digest is complete only once the pipeline has finished. Announced digests may be
			// in upper case, while `digest` gives lower case.
			if (request.md5 && digest.digest("hex") !== request.md5.toLowerCase()) {
				throw new Error(`The file of ${url.hostname} isn't the one that was announced`);
			}
		} finally {
			silence.close();
		}
	});
}
