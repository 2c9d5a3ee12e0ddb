// What pages and the thread that reaches foreign servers say to each other.

export interface WebRequest {
	url: string;
	headers?: Record<string, string> | undefined;
	/** The URL is one that the user's own project names. Those of services have to be safe ones. */
	mayBePlain?: boolean;
}

export interface WebFile extends WebRequest {
	path: string;
	md5?: string | undefined;
}

/** Files are staged in a hidden folder beside the one that they are for. */
export interface Staging {
	staging: string;
	target: string;
}

export interface OrmMaps {
	ao?: string | undefined;
	roughness?: string | undefined;
	metallic?: string | undefined;
}

/** All paths are absolute. */
export interface WebTasks {
	/** A small answer, whole. */
	getBytes(request: WebRequest): Uint8Array<ArrayBuffer>;
	getJson(request: WebRequest): unknown;
	/** Straight to the disk. Returns how many bytes came. */
	download(file: WebFile): number;
	countEntries(archive: string): number;
	/** An archive is replaced by what it holds. */
	unpack(archive: string): void;
	/** Writes the .env file of a panorama beside it. */
	convertPanorama(panorama: string): void;
	packNormalParallax(maps: { normal: string; displacement: string; to: string }): void;
	packOrm(maps: OrmMaps & { to: string }): void;
	/** Returns which files of the target are going to be replaced. They have to be in the trash before the next step. */
	prepareMove(staging: Staging): string[];
	move(staging: Staging): void;
	/** Takes back what hasn't come to its end, and leaves nothing behind. */
	clear(staging: Staging): void;
}

export type WebTaskName = keyof WebTasks;
export type WebInput<K extends WebTaskName> = Parameters<WebTasks[K]>[0];

export type WebQuestion = { id: number; abort: true } | { id: number; name: WebTaskName; input: unknown };

export type WebReply =
	| { id: number; loaded: number }
	| { id: number; result: unknown }
	/** `status`: that of a server which refuses what was asked for. `isUnreached`: none has answered. */
	| { id: number; error: string; status?: number | undefined; isUnreached?: boolean | undefined };

const loopback = ["localhost", "127.0.0.1", "[::1]"];

/**
 * Where a URL leads that was found at another one. What came by HTTPS names nothing else: it could point at what listens
 * on this computer.
 */
export function readWebUrl(text: string, foundAt?: string, mayBePlain = false): URL | null {
	const url = URL.canParse(text, foundAt) ? new URL(text, foundAt) : null;
	const isSafeOrigin = !foundAt || foundAt.startsWith("http:");
	const isPlain = url?.protocol === "http:" && isSafeOrigin && (mayBePlain || loopback.includes(url.hostname));
	return url?.protocol === "https:" || isPlain ? url : null;
}
