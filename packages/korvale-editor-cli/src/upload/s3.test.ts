/*
 * Uploads to a local HTTP server that plays the storage. It keeps the ACL header of the last PUT
 * and answers requests of other methods with 200 only if that was "public-read", otherwise with
 * 403. So the HEAD request without credentials that ends an upload sees what a player would see.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { readUploadOptions, uploadFiles } from "./s3.ts";

test("files that players can't open are told, and become public if the project says so", async () => {
	let acl: unknown;
	const server = createServer((request, response) => {
		if (request.method === "PUT") {
			acl = request.headers["x-amz-acl"];
		} else {
			response.statusCode = acl === "public-read" ? 200 : 403;
		}
		request.resume().on("end", () => response.end());
	});
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	onTestFinished(() => void server.close());
	const env = {
		SPACE_REGION: "region",
		SPACE_END_POINT: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
		SPACE_KEY: "key",
		SPACE_SECRET: "secret",
		SPACE_ROOT_KEY: "game",
	};
	const upload = async (values: Record<string, string>) => {
		const results: unknown[] = [];
		// Steps for single files have no `success`. What remains is true for the finished upload,
		// followed by false if the files turn out to be private.
		const onStepChanged = (_: string, { success }: { success?: boolean }) => void (success !== undefined && results.push(success));
		const files = { names: ["main.korvale"], read: async () => new Uint8Array(2) };
		await uploadFiles(files, { ...readUploadOptions(values), onStepChanged });
		return results;
	};
	expect(await upload(env)).toEqual([true, false]);
	expect(await upload({ ...env, SPACE_ACL: "public-read" })).toEqual([true]);
});
