/*
 * Serves package metadata and archives over HTTP for whatever is in node_modules, in the form that
 * package managers expect. A request for a name gets a manifest with the one installed version,
 * whose tarball address leads back to this server. Each request is recorded before it is answered,
 * also those that end in 404.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { create } from "tar";

export interface Registry {
	address: string;
	/** What package managers asked for. */
	requests: string[];
	close(): void;
}

/** An empty package of the version that is installed here. */
async function pack(name: string, version: string): Promise<Buffer> {
	const folder = mkdtempSync(join(tmpdir(), "registry-"));
	try {
		writeFileSync(join(folder, "package.json"), JSON.stringify({ name, version }));
		const file = join(folder, "package.tgz");
		// The fixed time and `portable` keep the bytes the same from call to call. The manifest
		// and the download each pack anew, and the hash in the first must fit the second.
		await create({ cwd: folder, file, gzip: true, prefix: "package", portable: true, mtime: new Date(0) }, ["package.json"]);
		return readFileSync(file);
	} finally {
		rmSync(folder, { recursive: true, force: true });
	}
}

/** Stands in for the public registry: has the packages of this repository's node_modules, without their content. */
export async function startRegistry(): Promise<Registry> {
	const requests: string[] = [];
	const server = createServer(async (request, response) => {
		const path = decodeURIComponent(request.url ?? "").slice(1);
		requests.push(path);
		// Cuts a download path down to the package: `a/-/package-1.0.0.tgz` becomes `a`. A path
		// that this leaves unchanged asks for the manifest.
		const name = path.replace(/\/-\/.*$/, "");
		const manifest = join("node_modules", name, "package.json");
		if (!existsSync(manifest)) {
			response.writeHead(404).end("{}");
			return;
		}
		const { version } = JSON.parse(readFileSync(manifest, "utf8"));
		const archive = await pack(name, version);
		if (path !== name) {
			response.end(archive);
			return;
		}
		const tarball = `http://${request.headers.host}/${name}/-/package-${version}.tgz`;
		const integrity = `sha512-${createHash("sha512").update(archive).digest("base64")}`;
		const versions = { [version]: { name, version, dist: { tarball, integrity } } };
		response.setHeader("content-type", "application/json");
		response.end(JSON.stringify({ name, "dist-tags": { latest: version }, versions }));
	});
	// Port 0 lets the system choose a free one, which is known only once the server listens.
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	const { port } = server.address() as AddressInfo; // listens on a port
	return { address: `http://127.0.0.1:${port}`, requests, close: () => server.close() };
}
