import { createHash, createHmac } from "node:crypto";
import type { IncomingMessage } from "node:http";
import S3rver from "s3rver";
import { onTestFinished } from "vitest";

/** The one account of the storage. */
export const account = { region: "us-east-1", key: "S3RVER", secret: "S3RVER" };

/**
 * An S3-compatible storage with the bucket "games" on a loopback port, until the test ends. Answers its URL. `isPrivate`: only the account
 * may read.
 */
export async function startStorage(directory: string, { isPrivate = false } = {}): Promise<string> {
	const options = { port: 0, address: "127.0.0.1", silent: true, directory, configureBuckets: [{ name: "games", configs: [] }] };
	const storage = new S3rver(options);
	// The server itself knows keys, but takes any signature.
	storage.middleware.unshift(async (context, next) => {
		const { authorization = "" } = context.req.headers;
		const isWrong = authorization.includes(`Credential=${account.key}/`) && !authorization.endsWith(`Signature=${sign(context.req)}`);
		const isReading = ["GET", "HEAD"].includes(context.req.method!); // servers always know it
		if (isWrong || (!authorization && (isPrivate || !isReading))) {
			context.status = 403;
			context.body = `<Error><Code>${isWrong ? "SignatureDoesNotMatch" : "AccessDenied"}</Code></Error>`;
			return;
		}
		await next();
	});
	const { port } = await storage.run();
	onTestFinished(() => storage.close());
	return `http://127.0.0.1:${port}`;
}

/** What a request must be signed with, version 4. */
function sign({ method, url, headers }: IncomingMessage): string {
	const signed = /SignedHeaders=([^,]+)/.exec(headers.authorization!)?.[1] ?? "";
	const [path = "", query = ""] = url!.split("?");
	const time = String(headers["x-amz-date"]);
	const scope = [time.slice(0, 8), account.region, "s3", "aws4_request"];
	const values = signed.split(";").map((name) => `${name}:${headers[name]}`);
	const request = [method, path.split("/").map(encode).join("/"), query, ...values, "", signed, headers["x-amz-content-sha256"]];
	const digest = createHash("sha256").update(request.join("\n")).digest("hex");
	const key = scope.reduce<string | Buffer>((before, part) => createHmac("sha256", before).update(part).digest(), `AWS4${account.secret}`);
	return createHmac("sha256", key)
		.update(["AWS4-HMAC-SHA256", time, scope.join("/"), digest].join("\n"))
		.digest("hex");
}

/** All but letters, digits, "-", ".", "_" and "~", however the URL was written. */
const encode = (part: string) =>
	encodeURIComponent(decodeURIComponent(part)).replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`);
