import { AwsClient } from "aws4fetch";
import type { CancellationToken } from "../cancellation.ts";

// Uploads an exported game to S3-compatible storage. Credentials are only kept in memory.

export interface UploadOptions {
	region?: string | undefined;
	/** Either including the bucket, as in "https://bucket.region.example.com", or the root key begins with the bucket. */
	endpoint?: string | undefined;
	accessKeyId?: string | undefined;
	secretAccessKey?: string | undefined;
	/** Prefix for the names of all files. */
	rootKey?: string | undefined;
	/** Who may read the files, such as "public-read". Without it the storage decides. */
	acl?: string | undefined;
	cancellationToken?: CancellationToken;
	/** Percent. */
	onProgress?(progress: number): void;
	onStepChanged?(step: "upload", details: { message: string; success?: boolean }): void;
}

/** The exported files, by their paths below "public/scene". */
export interface UploadedFiles {
	names: readonly string[];
	read(name: string): Promise<Uint8Array>;
}

const contentTypes: Record<string, string> = {
	json: "application/json",
	korvale: "application/json",
	material: "application/json",
	gui: "application/json",
	cinematic: "application/json",
	npss: "application/json",
	ragdoll: "application/json",
	png: "image/png",
	jpg: "image/jpeg",
	jpeg: "image/jpeg",
	webp: "image/webp",
	bmp: "image/bmp",
	ktx: "image/ktx",
	ktx2: "image/ktx2",
	mp3: "audio/mpeg",
	ogg: "audio/ogg",
	wav: "audio/wav",
	wave: "audio/wav",
};

const getContentType = (name: string): string =>
	contentTypes[name.slice(name.lastIndexOf(".") + 1).toLowerCase()] ?? "application/octet-stream";

const uploadsAtOnce = 6;

const keys = {
	region: "SPACE_REGION",
	endpoint: "SPACE_END_POINT",
	accessKeyId: "SPACE_KEY",
	secretAccessKey: "SPACE_SECRET",
	rootKey: "SPACE_ROOT_KEY",
} as const;

const aclKey = "SPACE_ACL";

/** The options from a project's .env file. */
export const readUploadOptions = (values: Record<string, string | undefined>): UploadOptions =>
	Object.fromEntries(Object.entries({ ...keys, acl: aclKey }).map(([option, key]) => [option, values[key]]));

/** Rejects with a message that contains no credentials. */
export async function uploadFiles({ names, read }: UploadedFiles, options: UploadOptions): Promise<void> {
	const missing = Object.entries(keys).filter(([option]) => !options[option as keyof typeof keys]);
	if (missing.length > 0) {
		throw new Error(`The project's .env file has no ${missing.map(([, key]) => key).join(", ")}.`);
	}
	const { region, endpoint, accessKeyId, secretAccessKey, rootKey, acl, cancellationToken, onProgress, onStepChanged } = options;
	const client = new AwsClient({
		accessKeyId: accessKeyId!,
		secretAccessKey: secretAccessKey!,
		region: region!,
		service: "s3",
		retries: 2,
	});
	// Endpoints are often given without "https://".
	const url = /^https?:\/\//i.test(endpoint!) ? endpoint! : `https://${endpoint}`;
	if (!URL.canParse(url)) {
		throw new Error(`The ${keys.endpoint} in the project's .env file is not a valid URL.`);
	}
	const base = `${url.replace(/\/+$/, "")}/${toPath(rootKey!.replace(/^\/+|\/+$/g, ""))}`;
	let done = 0;
	const next = names.values();
	const work = async () => {
		for (const name of next) {
			cancellationToken?.check();
			onStepChanged?.("upload", { message: name });
			await put(client, `${base}/${toPath(name)}`, name, await read(name), acl);
			onProgress?.((++done / names.length) * 100);
		}
	};
	await Promise.all(Array.from({ length: uploadsAtOnce }, work));
	onStepChanged?.("upload", { message: `${names.length} files uploaded`, success: true });
	if (names[0] !== undefined && (await isPrivate(`${base}/${toPath(names[0])}`))) {
		const message = `The storage shows the uploaded files to nobody without credentials, so players may not be able to open the game. Make them public there, or write ${aclKey}=public-read into the project's .env file and upload again.`;
		onStepChanged?.("upload", { message, success: false });
	}
}

/** Asks as players do, without credentials. */
const isPrivate = (url: string): Promise<boolean> =>
	fetch(url, { method: "HEAD" }).then(
		({ status }) => status === 401 || status === 403,
		() => false,
	);

const toPath = (name: string) => name.split("/").map(encodeURIComponent).join("/");

async function put(client: AwsClient, url: string, name: string, body: Uint8Array, acl?: string): Promise<void> {
	// Files keep their names when they change, so browsers have to ask. Only those of geometry get other URLs then.
	const cacheControl = !name.endsWith(".korvalebinarymeshdata") && { "cache-control": "no-cache" };
	const headers = { "content-type": getContentType(name), ...cacheControl, ...(acl && { "x-amz-acl": acl }) };
	const send = () => client.fetch(url, { method: "PUT", body: body as BodyInit, headers });
	// One dropped connection must not end an upload of a thousand files.
	const response = await send()
		.catch(send)
		.catch(send)
		.catch(() => {
			throw new Error(`"${name}" was not uploaded: ${new URL(url).host} can't be reached.`);
		});
	if (!response.ok) {
		const reason = /<Code>(\w+)<\/Code>/.exec(await response.text())?.[1];
		throw new Error(`"${name}" was not uploaded: the storage answered ${response.status}${reason ? ` (${reason})` : ""}.`);
	}
}
