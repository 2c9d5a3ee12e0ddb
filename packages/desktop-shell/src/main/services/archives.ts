import { createReadStream } from "node:fs";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { HandlersOf } from "./handlers.ts";
import { requireRegularFile } from "./regular-file.ts";

export const archives: HandlersOf<"archives"> = {
	/** Entries that would leave the folder are refused by `tar`; links that lead out are not followed. */
	"archives.extractTarGz": async ({ window: { fileAccess } }, archive, folder, strip) => {
		const cwd = await fileAccess.resolveToWrite(folder);
		const { extract, list } = await import("tar");
		const file = typeof archive === "string" ? await requireRegularFile(archive) : null;
		const open = () => (file ? createReadStream(file) : Readable.from([Buffer.from(archive)]));
		// Looked through first: a damaged one would go on writing files for a while after its error was told.
		await pipeline(open(), list({ strict: true }));
		await pipeline(open(), extract({ cwd, strip, strict: true }));
	},
};
