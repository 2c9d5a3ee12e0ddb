import { createReadStream } from "node:fs";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { HandlersOf } from "./handlers.ts";
import { requireRegularFile } from "./regular-file.ts";

export const archives: HandlersOf<"archives"> = {
	/** Entries that would leave the folder are refused by the library; links that lead out are not followed. */
	"archives.extractTarGz": async ({ window: { territory } }, archive, folder, strip) => {
		const cwd = await territory.placeToWrite(folder);
		const { extract } = await import("tar");
		const source =
			typeof archive === "string" ? createReadStream(await requireRegularFile(archive)) : Readable.from([Buffer.from(archive)]);
		await pipeline(source, extract({ cwd, strip, strict: true }));
	},
};
