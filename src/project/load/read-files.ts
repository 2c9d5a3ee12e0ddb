import { files } from "desktop-shell/page";

/** One message carries about this much, so that neither its size nor the number of messages holds the page up. */
const bytesAtOnce = 4 * 1024 * 1024;
const filesAtOnce = 400;

const decoder = new TextDecoder();

export interface ReadFile {
	path: string;
	content: Uint8Array | Error;
}

/** Reads many files in few messages, in the order given. While the caller works on some, the next are on their way. */
export async function* readFiles(paths: readonly string[]): AsyncGenerator<ReadFile> {
	let next = 0;
	let count = 32;
	const request = () => {
		const batch = paths.slice(next, next + count);
		next += batch.length;
		return batch.length > 0 ? files.readMany(batch).then((contents) => ({ batch, contents })) : undefined;
	};

	let coming = request();
	while (coming) {
		const { batch, contents } = await coming;
		const size = contents.reduce((sum, content) => sum + (content instanceof Error ? 0 : content.length), 0);
		count = Math.max(1, Math.min(filesAtOnce, Math.floor((bytesAtOnce * batch.length) / Math.max(size, 1))));
		coming = request();
		// A failure while the caller is busy must not count as unhandled; it arrives with the next await.
		coming?.catch(() => {});
		for (const [index, path] of batch.entries()) {
			yield { path, content: contents[index]! };
		}
	}
}

export function decodeText(content: Uint8Array | Error): string {
	if (content instanceof Error) {
		throw content;
	}
	return decoder.decode(content);
}
