/** Runs a scene in a worker of the page, where there is no document. */
export function runInWorker(): Promise<unknown> {
	const worker = new Worker(new URL("./sceneInWorker.page.ts", import.meta.url), { type: "module" });
	return new Promise((resolve, reject) => {
		worker.onmessage = ({ data }) => resolve(data);
		worker.onerror = (event) => reject(new Error(event.message));
	});
}
