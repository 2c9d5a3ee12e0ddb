import { chooseFirstVersion } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import type { ReadFile } from "../../kinds/files/scene-file-kind.ts";
import { isRecord } from "../../kinds/files/unread-values.ts";

/** About how many bytes one message carries: a single large one, or very many small ones, would block the main thread. */
const bytesAtOnce = 512 * 1024;
const filesAtOnce = 400;

/** Files of one folder are mostly alike. */
const usualSizes = new Map<string, number>();
const firstSize = bytesAtOnce / 32;

const decoder = new TextDecoder();

/** Reads many files of a folder in few messages, in the order given. While the caller works on some, the next are being read. */
export async function* readFiles(folder: string, names: readonly string[]): AsyncGenerator<ReadFile> {
	let next = 0;
	const request = () => {
		const usualSize = usualSizes.get(paths.join(folder, paths.dirname(names[next] ?? ""))) ?? firstSize;
		const count = Math.floor(bytesAtOnce / Math.max(usualSize, 1));
		const batch = names.slice(next, next + Math.max(1, Math.min(filesAtOnce, count)));
		next += batch.length;
		return batch.length > 0
			? files.readMany(batch.map((name) => paths.join(folder, name))).then((contents) => ({ batch, contents }))
			: undefined;
	};

	let coming = request();
	while (coming) {
		const { batch, contents } = await coming;
		const size = contents.reduce((sum, content) => sum + (content instanceof Error ? 0 : content.length), 0);
		usualSizes.set(paths.join(folder, paths.dirname(batch[0]!)), size / batch.length);
		coming = request();
		// Without a handler, a failure that arrives while the caller is busy would count as unhandled. The next await throws it.
		coming?.catch(() => {});
		for (const [index, name] of batch.entries()) {
			yield { name, content: contents[index]! };
		}
	}
}

export function decodeText(content: Uint8Array | Error): string {
	if (content instanceof Error) {
		throw content;
	}
	return decoder.decode(content);
}

/** Of two versions that git could not merge, the first one. Null for a file that can't be read, or holds no record. */
export function parseRecord(content: string | Uint8Array | Error): PlainRecord | null {
	try {
		const record: unknown = JSON.parse(chooseFirstVersion(typeof content === "string" ? content : decodeText(content)));
		return isRecord(record) ? record : null;
	} catch {
		return null;
	}
}
