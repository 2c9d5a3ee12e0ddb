/*
 * Serves one folder over HTTP on a loopback port until the running test ends, below the path that
 * the caller chooses.
 */
import { existsSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { lookup } from "mrmime";
import { onTestFinished } from "vitest";

/** As any web server does that knows nothing but files. Answers the URL of the folder's page. */
export async function serveFiles(folder: string, place: string): Promise<string> {
	const server = createServer((request, response) => {
		const { pathname } = new URL(request.url!, "http://localhost");
		// With the place "/game/", "/game/a%20b.png" reads "a b.png" and "/game/" reads
		// "index.html".
		const path = join(folder, decodeURIComponent(pathname.slice(place.length)), pathname.endsWith("/") ? "index.html" : "");
		if (!pathname.startsWith(place) || !existsSync(path)) {
			response.writeHead(404).end();
			return;
		}
		response.writeHead(200, { "content-type": lookup(path) ?? "application/octet-stream" }).end(readFileSync(path));
	});
	// Port 0 takes any free port, which address() knows only once the server listens.
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	onTestFinished(() => void server.close());
	return `http://127.0.0.1:${(server.address() as AddressInfo).port}${place}`;
}
