import { createReadStream } from "node:fs";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { HandlersOf } from "./handlers.ts";
import { requireRegularFile } from "./regular-file.ts";

export const archives: HandlersOf<"archives"> = {
	/** `tar` refuses entries outside of the folder, and doesn't follow links that lead out of it. */
	"archives.extractTarGz": async ({ window: { fileAccess } }, archive, folder, strip) => {
		const cwd = await fileAccess.resolveToWrite(folder);
		const { extract, list } = await import("tar");
		const file = typeof archive === "string" ? await requireRegularFile(archive) : null;
		const open = () => (file ? createReadStream(file) : Readable.from([Buffer.from(archive)]));
		// Checked first: otherwise, a damaged archive would still be unpacked for a while after its error was reported.
		await pipeline(open(), list({ strict: true }));
		await pipeline(open(), extract({ cwd, strip, strict: true }));
	},
};
