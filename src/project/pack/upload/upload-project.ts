/*
 * Gathers the storage options and the file names of a game and passes both to the uploader. Values
 * in the request win over those from the .env file. Success and failure both arrive through `tell`
 * as a last update with `end`, so a caller learns of a failed upload from `error` and not from a
 * rejected promise.
 */
import { basename, join } from "node:path";
import { parseEnv } from "node:util";
import { listFiles } from "desktop-shell/read-folder";
import type { CancellationToken } from "korvale-editor-cli";
import { readUploadOptions, type UploadOptions, uploadFiles } from "korvale-editor-cli/upload";
import { reasonOf } from "../../../tools/reason.ts";

export interface UploadRequest {
	projectFolder: string;
	/** Region, URL and credentials of the storage. Missing values are read from the project's .env file. */
	storage?: UploadOptions;
}

export type UploadProgress = { progress: number } | { message: string; success?: boolean } | { end: true; error?: string };

type ReadFile = (path: string) => Promise<Uint8Array>;

/** Uploads the generated files of a project's game. `tell` is called with the progress and the result. */
export async function uploadProject(
	{ projectFolder, storage }: UploadRequest,
	read: ReadFile,
	tell: (progress: UploadProgress) => void,
	cancellationToken?: CancellationToken,
): Promise<void> {
	try {
		// Undefined values are dropped, since spreading them would overwrite what .env says: `{
		// region: undefined }` must leave the region of the file in place.
		const known = Object.entries(storage ?? {}).filter(([, value]) => value !== undefined);
		// A single given value is enough to make the .env file optional.
		const options = { ...(await readStorage(projectFolder, read, known.length > 0)), ...Object.fromEntries(known) };
		const folder = join(projectFolder, "public/scene");
		// Only the last part of a name is tested for the leading dot.
		const names = (await listFiles(folder)).filter((name) => !basename(name).startsWith("."));
		await uploadFiles(
			{ names, read: (name) => read(join(folder, name)) },
			{
				...options,
				...(cancellationToken && { cancellationToken }),
				onProgress: (progress) => tell({ progress }),
				onStepChanged: (_, details) => tell(details),
			},
		);
		tell({ end: true });
	} catch (error) {
		tell({ end: true, error: reasonOf(error) });
	}
}

async function readStorage(projectFolder: string, read: ReadFile, isOptional: boolean): Promise<UploadOptions> {
	// Whatever makes the reading fail counts as a missing file.
	const text = await read(join(projectFolder, ".env")).catch(() => {
		if (isOptional) {
			return new Uint8Array();
		}
		throw new Error("The project has no .env file with the credentials of the storage.");
	});
	return readUploadOptions(parseEnv(new TextDecoder().decode(text)) as Record<string, string>);
}
