/*
 * Carries out one conversion for each thread: a single message starts it, and it ends with either
 * `isWritten` or `refusal`, since whatever throws on the way becomes a refusal. The model and the
 * answer are both held whole in memory. Progress replies go out while the model is sent, and the
 * target is written only after the answer has passed `isGlb`, so a failed request leaves an older
 * file there untouched.
 */
import { request as requestPlainly } from "node:http";
import { request as requestSecurely } from "node:https";
import { basename } from "node:path";
import { parentPort } from "node:worker_threads";
import { readBytes, writeBytes } from "desktop-shell/worker";
import { reasonOf } from "../../tools/reason.ts";
import type { RemoteConversionReply, RemoteConversionRequest } from "./remote.ts";

// Sends one model to the configured converter service, and writes the returned .glb file beside it.

const partSize = 256 * 1024;
const maxAnswerSize = 1024 ** 3;
/** Milliseconds without a byte in either direction. The service takes its time for large models. */
const silenceTimeout = 300_000;

function readServiceUrl(): URL {
	const address = process.env.EDITOR_TOOLS_URL;
	if (!address) {
		throw new Error("EDITOR_TOOLS_URL names no service.");
	}
	// Slashes at the end are dropped, so a base path of "/tools//" leads to
	// "/tools/api/converter".
	const url = new URL(`${address.replace(/\/+$/, "")}/api/converter`);
	const isLocal = ["localhost", "127.0.0.1", "[::1]"].includes(url.hostname);
	if (url.protocol !== "https:" && !(url.protocol === "http:" && isLocal)) {
		throw new Error("Models go to services over https only.");
	}
	return url;
}

function send(url: URL, fileName: string, content: Uint8Array, tellProgress: (percentage: number) => void): Promise<Buffer> {
	const boundary = `korvale-${crypto.randomUUID()}`;
	// A quote or line break would end the name or its header early: `a"b.fbx` is sent as
	// `a%22b.fbx`.
	const name = fileName.replace(/["\r\n]/g, (character) => encodeURIComponent(character));
	const head = Buffer.from(
		`--${boundary}\r\nContent-Disposition: form-data; name="file"; filename="${name}"\r\nContent-Type: application/octet-stream\r\n\r\n`,
	);
	const tail = Buffer.from(`\r\n--${boundary}--\r\n`);
	return new Promise((resolve, reject) => {
		const request = (url.protocol === "https:" ? requestSecurely : requestPlainly)(url, {
			method: "POST",
			timeout: silenceTimeout,
			headers: {
				"content-type": `multipart/form-data; boundary=${boundary}`,
				"content-length": head.length + content.length + tail.length,
			},
		});
		// Node only reports the silence and keeps the request open, so it has to be destroyed
		// here.
		request.on("timeout", () => request.destroy(new Error("The service doesn't answer.")));
		request.on("error", reject);
		request.on("response", (response) => {
			const parts: Buffer[] = [];
			let size = 0;
			response.on("error", reject);
			response.on("data", (part: Buffer) => {
				parts.push(part);
				size += part.length;
				if (size > maxAnswerSize) {
					response.destroy(new Error("The answer is too large."));
				}
			});
			response.on("end", () => {
				const isSuccess = response.statusCode !== undefined && response.statusCode >= 200 && response.statusCode < 300;
				if (isSuccess && response.complete) {
					resolve(Buffer.concat(parts));
				} else {
					reject(new Error(`The service answered with status ${response.statusCode}.`));
				}
			});
			// Also follows a normal end, but by then the promise is settled and this does nothing.
			response.on("close", () => reject(new Error("The answer broke off.")));
		});
		request.write(head);
		let sent = 0;
		// Each part waits for the callback of the one before, so progress doesn't run ahead of the
		// writing. A file of 600 KiB goes out as 256, 256 and 88 KiB, and tells about 43, 85 and
		// 100. An empty one goes straight to the tail, without a division by zero.
		const sendNext = () => {
			if (sent >= content.length) {
				request.end(tail);
				return;
			}
			const part = content.subarray(sent, sent + partSize);
			request.write(part, (error) => {
				if (!error) {
					sent += part.length;
					tellProgress((sent / content.length) * 100);
					sendNext();
				}
			});
		};
		sendNext();
	});
}

/** A web page or an error message must not be saved as a model. */
function isGlb(bytes: Buffer): boolean {
	// The header's third number is the length of the whole file, so a shortened file fails, too.
	// The size is tested first because reading past the end throws.
	return bytes.length >= 12 && bytes.toString("latin1", 0, 4) === "glTF" && bytes.readUInt32LE(8) === bytes.length;
}

const reply = (message: RemoteConversionReply) => parentPort!.postMessage(message);

parentPort!.once("message", async ({ path, targetPath }: RemoteConversionRequest) => {
	try {
		const url = readServiceUrl();
		// Only the file's name is sent, not its folders.
		const answer = await send(url, basename(path), await readBytes(path), (progress) => reply({ progress }));
		if (!isGlb(answer)) {
			throw new Error("The service's answer is not a model.");
		}
		await writeBytes(targetPath, answer);
		reply({ isWritten: true });
	} catch (error) {
		reply({ refusal: reasonOf(error) });
	}
});
