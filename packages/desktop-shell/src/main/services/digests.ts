import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import type { HandlersOf } from "./handlers.ts";
import { requireRegularFile } from "./regular-file.ts";

export const digests: HandlersOf<"digests"> = {
	"digests.compute": (_, algorithm, input) => createHash(algorithm).update(input).digest("hex"),
	"digests.ofFile": async ({ window: { fileAccess } }, algorithm, path) => {
		await fileAccess.mayRead(path);
		const hash = createHash(algorithm);
		await pipeline(createReadStream(await requireRegularFile(path)), hash);
		return hash.digest("hex");
	},
};
