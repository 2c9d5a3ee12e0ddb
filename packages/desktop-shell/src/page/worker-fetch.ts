/** `fetch` in the page delivers an answer in thousands of small steps, each of which waits while the page is busy. */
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

/** The parts of an answer that the page reads. */
export type Answer = Pick<Response, "ok" | "status" | "arrayBuffer">;

/** `fetch` in a worker, for long answers that arrive while the page is busy. */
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
		// The plain buffer: creating a `Response` here would copy it twice.
		arrayBuffer: async () => content,
	};
}
