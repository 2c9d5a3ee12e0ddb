/*
 * Collects the files below a project's public/scene folder and hands their names, with a way to
 * read them, to the uploader of the editor package. The storage settings come from the project's
 * .env file, which is read first, so a project without one fails before its folder is listed. File
 * contents aren't loaded here: the uploader gets a callback that reads one name at a time.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { parseEnv } from "node:util";
import { readUploadOptions, type UploadOptions, uploadFiles } from "korvale-editor-cli/upload";

export interface UploadRequest {
	projectFolder: string;
}

export type UploadNews = { progress: number } | { message: string; success?: boolean } | { end: true; error?: string };

type ReadFile = (path: string) => Promise<Uint8Array>;

/** Uploads what was generated for a project's game, with the credentials of its .env file. */
export async function uploadProject(
	{ projectFolder }: UploadRequest,
	read: ReadFile,
	options: Pick<UploadOptions, "onProgress" | "onStepChanged">,
): Promise<void> {
	const text = await read(join(projectFolder, ".env")).catch(() => {
		throw new Error("The project has no .env file with the credentials of the storage.");
	});
	const values = parseEnv(new TextDecoder().decode(text)) as Record<string, string>;
	const folder = join(projectFolder, "public/scene");
	const entries = await readdir(folder, { recursive: true, withFileTypes: true });
	// Names are relative to the folder and use forward slashes: "maps\a.png" on Windows becomes
	// "maps/a.png". The extra 1 in the slice drops the separator after the folder.
	const names = entries
		.filter((entry) => entry.isFile() && !entry.name.startsWith("."))
		.map((entry) =>
			join(entry.parentPath, entry.name)
				.slice(folder.length + 1)
				.replaceAll("\\", "/"),
		);
	await uploadFiles({ names, read: (name) => read(join(folder, name)) }, { ...readUploadOptions(values), ...options });
}
