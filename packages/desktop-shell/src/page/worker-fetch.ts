/** What a page does anyway must not wait for it: there, an answer comes in as thousands of small steps between all others. */
const code = `onmessage = async ({ data: [id, url, init] }) => {
	try {
		const response = await fetch(url, init);
		const content = await response.arrayBuffer();
		postMessage([id, response.status, content], [content]);
	} catch (error) {
		postMessage([id, 0, error.message]);
	}
}`;

const waiting = new Map<number, (outcome: [status: number, content: ArrayBuffer | string]) => void>();
let lastId = 0;
let worker: Worker | undefined;

function startWorker(): Worker {
	const url = URL.createObjectURL(new Blob([code], { type: "text/javascript" }));
	const worker = new Worker(url);
	worker.onmessage = ({ data: [id, ...outcome] }) => {
		waiting.get(id)?.(outcome);
		waiting.delete(id);
	};
	return worker;
}

/** What the page reads of an answer. */
export type Answer = Pick<Response, "ok" | "status" | "text" | "arrayBuffer">;

/** `fetch` in a worker, for long answers that come while the page is at work. */
export async function fetchInWorker(path: string, init: RequestInit): Promise<Answer> {
	worker ??= startWorker();
	const id = ++lastId;
	worker.postMessage([id, new URL(path, location.href).href, init]);
	const [status, content] = await new Promise<[number, ArrayBuffer | string]>((resolve) => waiting.set(id, resolve));
	if (typeof content === "string") {
		throw new TypeError(content);
	}
	return {
		ok: status >= 200 && status < 300,
		status,
		// As it came: a `Response` would copy it twice, here.
		arrayBuffer: async () => content,
		text: async () => new TextDecoder().decode(content),
	};
}
