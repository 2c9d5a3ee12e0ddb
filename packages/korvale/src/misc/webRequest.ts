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

	async send(): Promise<Response> {
		const isInline = /^(data|blob):/.test(this.url);
		if (FileReading.read && !isInline) {
			return new Response(await FileReading.read(this.url));
		}
		return fetch(this.url, { method: this.method });
	}
}

/**
 * An address without its query. On a disk "#" may stand in any name, and "?" in those of folders: cut off there, a
 * file would lose its ending and its neighbours.
 */
export function GetAddressPath(address: string): string {
	return address.replace(/^[a-z][a-z0-9+.-]+:\/\//i.test(address) ? /[?#].*$/ : /\?[^/]*$/, "");
}

export type LoadProgress = (event: { loaded: number; total: number; lengthComputable: boolean }) => void;

async function request(url: string): Promise<Response> {
	const request = new WebRequest();
	request.open("GET", url);
	const shownUrl = url.startsWith("data:") ? `${url.slice(0, 40)}…` : url;
	let response: Response;
	try {
		response = await request.send();
	} catch (error) {
		throw new Error(`Can't load "${shownUrl}": ${error instanceof Error ? error.message : error}`, { cause: error });
	}
	if (!response.ok) {
		throw new Error(`Can't load "${shownUrl}": the server answered ${response.status} ${response.statusText}`.trimEnd());
	}
	return response;
}

export async function LoadFile(url: string, onProgress?: LoadProgress): Promise<ArrayBuffer> {
	const response = await request(url);
	if (!onProgress || !response.body) {
		return response.arrayBuffer();
	}
	const total = Number(response.headers.get("content-length") ?? 0);
	const chunks: Uint8Array[] = [];
	let loaded = 0;
	const reader = response.body.getReader();
	for (let part = await reader.read(); !part.done; part = await reader.read()) {
		chunks.push(part.value);
		loaded += part.value.length;
		onProgress({ loaded, total, lengthComputable: total > 0 });
	}
	const bytes = new Uint8Array(loaded);
	let offset = 0;
	for (const chunk of chunks) {
		bytes.set(chunk, offset);
		offset += chunk.length;
	}
	return bytes.buffer;
}

export async function LoadText(url: string): Promise<string> {
	return (await request(url)).text();
}

export async function LoadJson<T = unknown>(url: string): Promise<T> {
	const text = await LoadText(url);
	try {
		return JSON.parse(text);
	} catch (error) {
		throw new Error(`"${url}" is no valid JSON: ${error instanceof Error ? error.message : error}`, { cause: error });
	}
}
