import { createReadStream } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream";
import { lookup } from "mrmime";
import { toFileTag } from "./file-tag.ts";
import { candidatePaths, findFile } from "./find-file.ts";

/** The first and last byte requested; null when the range is outside the file. */
function readRange(header: string | undefined, size: number): { start: number; end: number } | null | undefined {
	const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? [];
	if (first === undefined || last === undefined || (first === "" && last === "")) {
		return undefined;
	}
	const start = first === "" ? Math.max(0, size - Number(last)) : Number(first);
	const end = first === "" || last === "" ? size - 1 : Math.min(Number(last), size - 1);
	return start <= end && start < size ? { start, end } : null;
}

const frameUses = new Set(["iframe", "frame", "embed", "object"]);

const workerUses = new Set(["worker", "sharedworker"]);

/** Names of built files contain a digest of their content. */
const digestInName = /\/assets\/[^/]+-[\w-]{8}\.(js|css|wasm|woff2?)$/;

/** From this size on, writing the browser's cached copy takes longer than reading the file again. */
const tooLargeToKeep = 8 * 1024 * 1024;

function getCacheRule(isImmutable: boolean, size: number): string {
	return isImmutable ? "max-age=31536000, immutable" : size < tooLargeToKeep ? "no-cache" : "no-store";
}

export interface FileRules {
	/** A built file of the application's pages. */
	isOwn: (path: string) => boolean;
	/** Other paths for a URL that leads to no file. */
	findInSites?: (target: string) => string[];
	/** Fails for a file that may not be read now. */
	checkFile: (path: string) => Promise<void>;
	/** A file of a project or plug-in that may run as a script. */
	mayRun: (path: string) => boolean;
}

const isFromOwnPage = ({ headers: { referer = "" } }: IncomingMessage, { isOwn }: FileRules): boolean =>
	URL.canParse(referer) && [...candidatePaths(new URL(referer).pathname)].some(isOwn);

export async function serveFile(request: IncomingMessage, response: ServerResponse, rules: FileRules): Promise<void> {
	const { findInSites = () => [], checkFile } = rules;
	const { url = "/" } = request;
	const found = await findFile(url, ...findInSites(url));
	if (!found) {
		response.writeHead(404).end();
		return;
	}
	const { path, stats } = found;
	const isOwn = rules.isOwn(path);
	if (!isOwn) {
		await checkFile(path);
	}
	const use = String(request.headers["sec-fetch-dest"]);
	// A game may show text from strangers as HTML, and a frame in it can ask for any file. The application's scripts and pages are for
	// its own pages only: some scripts run what other pages send to them, and in a hidden page the user would click on its settings.
	const isForOwnPages = isOwn && (use === "script" || frameUses.has(use));
	if (isForOwnPages ? !isFromOwnPage(request, rules) : use === "script" && !rules.mayRun(path)) {
		response.writeHead(403, { "content-type": "text/plain" }).end("Only files of the project and its plug-ins run here.");
		return;
	}
	const tag = toFileTag(stats);
	const type = lookup(path) ?? "application/octet-stream";
	response.setHeader("content-type", /^text\/|javascript|json/.test(type) ? `${type};charset=utf-8` : type);
	response.setHeader("x-content-type-options", "nosniff");
	// Even resolving the name of a link would send a request to its host.
	response.setHeader("x-dns-prefetch-control", "off");
	response.setHeader("accept-ranges", "bytes");
	response.setHeader("etag", tag);
	response.setHeader("cache-control", getCacheRule(isOwn && digestInName.test(path), stats.size));
	if (isOwn && workerUses.has(use)) {
		// The application's draw previews of projects that are not trusted yet, and whose images may have any URL.
		response.setHeader("content-security-policy", "default-src 'self' 'unsafe-inline' 'unsafe-eval' blob: data:");
	}
	if (!isOwn && (use === "document" || frameUses.has(use))) {
		// A page or SVG file of the user that is opened as a document must not get the application's rights.
		response.setHeader("content-security-policy", "sandbox");
	}
	if (request.headers["if-none-match"] === tag) {
		response.writeHead(304).end();
		return;
	}
	const range = readRange(request.headers.range, stats.size);
	if (range === null) {
		response.writeHead(416, { "content-range": `bytes */${stats.size}` }).end();
		return;
	}
	const { start, end } = range ?? { start: 0, end: stats.size - 1 };
	response.setHeader("content-length", end - start + 1);
	if (range) {
		response.setHeader("content-range", `bytes ${start}-${end}/${stats.size}`);
	}
	response.writeHead(range ? 206 : 200);
	if (request.method === "HEAD" || stats.size === 0) {
		response.end();
		return;
	}
	// A page that no longer needs the file closes the stream, which is no error.
	pipeline(createReadStream(path, { start, end, highWaterMark: 4 * 1024 * 1024 }), response, () => {});
}
