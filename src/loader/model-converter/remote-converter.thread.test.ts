/*
 * Runs the real converter thread against a small local HTTP server and checks its replies and the
 * file it leaves. The thread is bundled once into a temporary folder, where the model and the
 * result also lie. Each case starts a new worker, sends it one request and collects replies until
 * one isn't progress. All cases share the target path, so those that expect no file have to run
 * before the one that writes it.
 */
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { build } from "esbuild";
import { beforeAll, expect, test } from "vitest";
import type { RemoteConversionReply } from "./remote.ts";

const folder = mkdtempSync(join(tmpdir(), "remote-"));
const path = join(folder, 'my "robot".fbx');
const targetPath = join(folder, "robot.glb");
const script = join(folder, "remote-converter.mjs");
/**
 * The smallest answer that starts like a binary glTF file: the magic word, version 2 and the total
 * length, 4 + 8 = 12 bytes.
 */
const model = Buffer.concat([Buffer.from("glTF"), Buffer.from(Uint32Array.of(2, 12).buffer)]);

beforeAll(async () => {
	// Worker is given a plain JavaScript file, so the TypeScript and its imports are bundled into
	// one.
	const entry = fileURLToPath(new URL("remote-converter.thread.ts", import.meta.url));
	await build({ entryPoints: [entry], outfile: script, bundle: true, platform: "node", format: "esm", logLevel: "error" });
	// Large enough for the upload to report progress more than once, which the last test expects.
	writeFileSync(path, Buffer.alloc(600_000, "x"));
});

/** All that the thread says until its last word. */
async function convert(address: string): Promise<RemoteConversionReply[]> {
	const fileAccess = { project: folder, isTrusted: true, chosen: [] };
	const worker = new Worker(script, { env: { EDITOR_TOOLS_URL: address }, workerData: { fileAccess } });
	const replies: RemoteConversionReply[] = [];
	try {
		await new Promise<void>((resolve, reject) => {
			worker.on("error", reject);
			worker.on("message", (reply: RemoteConversionReply) => {
				replies.push(reply);
				if (!("progress" in reply)) {
					resolve();
				}
			});
			worker.postMessage({ path, targetPath });
		});
	} finally {
		// Also runs after an error, so that no thread outlives its test.
		await worker.terminate();
	}
	return replies;
}

async function withService<T>(answer: RequestListener, run: (address: string) => Promise<T>): Promise<T> {
	const server = createServer(answer);
	// Port 0 lets the system choose a free one, which is read from the server afterwards.
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	try {
		return await run(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
	} finally {
		// Connections that are kept alive would otherwise hold the server open after close.
		server.closeAllConnections();
		server.close();
	}
}

test.each<[string, RequestListener | string, string]>([
	["no service", "", "EDITOR_TOOLS_URL names no service."],
	["a service without encryption", "http://tools.example", "Models go to services over https only."],
	["a web page", (request, response) => request.resume().on("end", () => response.end("<html>")), "not a model"],
	["an error", (request, response) => request.resume().on("end", () => response.writeHead(500).end(model)), "status 500"],
	[
		"half an answer",
		(request, response) =>
			request.resume().on("end", () => {
				// Promises 100 bytes, but the connection is cut once the 12 of the model are
				// written.
				response.writeHead(200, { "content-length": 100 });
				response.write(model, () => response.destroy());
			}),
		"",
	],
])("%s leaves no file", async (_name, service, reason) => {
	const replies = await (typeof service === "string" ? convert(service) : withService(service, convert));
	expect(replies.at(-1)).toEqual({ refusal: expect.stringContaining(reason) });
	expect(existsSync(targetPath)).toBe(false);
});

test("the service gets the model in a form, and its answer lies beside it", async () => {
	let form = "";
	const replies = await withService(
		async (request, response) => {
			for await (const part of request) {
				form += part;
			}
			// A wrong method or path gets an empty answer, so the checks below fail.
			response.end(request.method === "POST" && request.url === "/api/converter" ? model : "");
		},
		(address) => convert(address),
	);
	// Quotes in a file name are escaped as %22, since a bare one would end the name early.
	expect(form).toContain('name="file"; filename="my %22robot%22.fbx"\r\nContent-Type: application/octet-stream\r\n\r\nxxx');
	// Two pieces mean that the content occurs once and in one run.
	expect(form.split("x".repeat(600_000))).toHaveLength(2);
	const progress = replies.flatMap((reply) => ("progress" in reply ? reply.progress : []));
	expect([progress.length > 1, progress.at(-1), replies.at(-1)]).toEqual([true, 100, { isWritten: true }]);
	expect(readFileSync(targetPath)).toEqual(model);
});
