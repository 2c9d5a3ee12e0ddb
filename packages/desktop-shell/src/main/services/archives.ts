import { createReadStream } from "node:fs";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { HandlersOf } from "./handlers.ts";

export const archives: HandlersOf<"archives"> = {
	/** Entries that would leave the folder are refused by the library; links that lead out are not followed. */
	"archives.extractTarGz": async (_, archive, folder, strip) => {
		const { extract } = await import("tar");
		const source = typeof archive === "string" ? createReadStream(archive) : Readable.from([Buffer.from(archive)]);
		await pipeline(source, extract({ cwd: folder, strip, strict: true }));
	},
};
