/*
 * Plays the main process through fake sockets, to see what becomes of requests when a new
 * connection brings another session.
 */
import { afterAll, expect, test, vi } from "vitest";
import { bootstrapGlobal } from "../urls.ts";
import { encodeFrame } from "../wire.ts";

const sockets: FakeSocket[] = [];

class FakeSocket {
	onopen = () => {};
	onclose = () => {};
	onmessage = (_event: { data: unknown }) => {};
	readonly send = vi.fn();

	constructor() {
		sockets.push(this);
	}

	/** The main process knows this session. */
	greet(session: string): void {
		// The page takes a socket into use at its first message, read as session and received
		// count.
		this.onopen();
		this.onmessage({ data: `${session}/0` });
	}
}

afterAll(() => {
	vi.useRealTimers();
	vi.unstubAllGlobals();
});

test("when the main process has given a page up, only requests that were sent to it fail", async () => {
	vi.useFakeTimers();
	vi.stubGlobal(bootstrapGlobal, { id: 1, secret: "" });
	vi.stubGlobal("location", { host: "" });
	vi.stubGlobal("WebSocket", FakeSocket);
	// Loading the module connects at once, so the globals must be replaced before.
	const { request } = await import("./link.ts");
	sockets[0]!.greet("first");
	const sent = expect(request("files.exists", "/sent")).rejects.toThrow("interrupted");
	// Requests are sent in a microtask. Without this turn, "/sent" would still be queued and count
	// as unsent.
	await Promise.resolve();
	sockets[0]!.onclose();
	const unsent = request("files.exists", "/unsent");
	// Long enough for the pause of 200 ms before the next attempt to connect.
	await vi.advanceTimersByTimeAsync(1000);
	sockets[1]!.greet("second");
	await sent;
	expect(sockets[1]!.send).toHaveBeenLastCalledWith(encodeFrame([["request", 2, "files.exists", ["/unsent"]]]));
	sockets[1]!.onmessage({ data: encodeFrame([["reply", 2, true]]) });
	expect(await unsent).toBe(true);
});
