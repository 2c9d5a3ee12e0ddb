/*
 * Checks how replies find their requests, with a fake worker in place of a real one. `reply` calls
 * the `onmessage` that `executeSimpleWorker` sets on the worker, so a request has to come before
 * the first reply.
 */
import { workers } from "desktop-shell/page";
import { expect, test, vi } from "vitest";
import { type BackgroundWorker, executeSimpleWorker } from "./worker.ts";

vi.mock("desktop-shell/page", () => ({ workers: { start: vi.fn() } }));

function createWorker() {
	const worker: BackgroundWorker = { postMessage: vi.fn(), terminate: vi.fn(), onmessage: null, onerror: null };
	return { worker, reply: (data: unknown) => worker.onmessage!({ data }) };
}

test("requests with ids share a worker and take only their own replies", async () => {
	const { worker, reply } = createWorker();
	const first = executeSimpleWorker(worker, { id: 1 });
	const second = executeSimpleWorker(worker, { id: 2 });
	// Nobody waits for 3, so this reply is dropped and the other two requests go on waiting.
	reply({ id: 3 });
	reply({ id: 2, text: "second" });
	reply({ id: 1, text: "first" });
	expect(await Promise.all([first, second])).toEqual([
		{ id: 1, text: "first" },
		{ id: 2, text: "second" },
	]);
	expect(worker.terminate).not.toHaveBeenCalled();
});

test("a request without id starts a worker, takes the first reply and ends it", async () => {
	const { worker, reply } = createWorker();
	vi.mocked(workers.start).mockReturnValue(worker);
	const result = executeSimpleWorker("workers/md5", { path: "/a" });
	// The prefix "workers/" is cut off before the start.
	expect(workers.start).toHaveBeenCalledWith("md5");
	// Even null counts, since a request without an id takes whatever comes first.
	reply(null);
	expect(await result).toBeNull();
	expect(worker.terminate).toHaveBeenCalledTimes(1);
});

test("a worker that dies fails its requests", async () => {
	const { worker } = createWorker();
	const result = executeSimpleWorker(worker, { id: 1 });
	worker.onerror!(new Error("ended with code 1"));
	await expect(result).rejects.toThrow("ended with code 1");
});
