/*
 * Downloads from a small server on this computer, so that a test can decide what the answer looks
 * like and whether it ends. The limits are lower than the usual ones, which keeps the cases small
 * and quick.
 */
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { downloadFile } from "./download-file.ts";

const limits = { longestWait: 20_000, largestFile: 1024 * 1024 };

async function serve(answer: (response: ServerResponse) => void): Promise<string> {
	// Port 0 lets the system choose a free one, which is known once the server listens.
	const server = createServer((_, response) => answer(response)).listen(0, "127.0.0.1");
	await new Promise((resolve) => server.once("listening", resolve));
	onTestFinished(() => {
		// The answer that never ends would hold its connection open, and `close` alone doesn't cut
		// it off.
		server.closeAllConnections();
		server.close();
	});
	return `http://127.0.0.1:${(server.address() as AddressInfo).port}/wood.png`;
}

test("a file comes whole", async () => {
	const url = await serve((response) => response.end("wood"));
	expect(new TextDecoder().decode(await downloadFile(url, limits))).toBe("wood");
});

test.each<[string, (response: ServerResponse) => void, RegExp]>([
	["an error page", (response) => response.writeHead(404).end("<h1>Nothing here</h1>"), /answered 404/],
	["an answer without measure", (response) => response.end(new Uint8Array(limits.largestFile + 1)), /more than 1 MB/],
])("%s is refused", async (_, answer, reason) => {
	await expect(downloadFile(await serve(answer), limits)).rejects.toThrow(reason);
});

test("an answer that never ends is refused", async () => {
	// One byte arrives but no end, so the time runs out while the body is being read.
	const url = await serve((response) => response.write("w"));
	await expect(downloadFile(url, { ...limits, longestWait: 300 })).rejects.toThrow(/timeout/);
});

test("only web addresses are asked", async () => {
	await expect(downloadFile("file:///etc/passwd", limits)).rejects.toThrow("Only http and https");
});
