import { files, paths } from "desktop-shell/page";

interface Wanted {
	path: string;
	resolve(content: ArrayBuffer): void;
	reject(error: Error): void;
}

/**
 * Reads files for a game that loads. An exported scene has thousands, which players get from their servers one by one; here all
 * that are asked for at the same moment come in one message.
 */
export function createFileReader(): (url: string) => Promise<ArrayBuffer> {
	let wanted: Wanted[] = [];
	const read = async () => {
		const batch = wanted;
		wanted = [];
		try {
			const contents = await files.readMany(batch.map(({ path }) => path));
			for (const [index, { resolve, reject }] of batch.entries()) {
				const content = contents[index]!;
				content instanceof Error ? reject(content) : resolve(new Uint8Array(content).buffer);
			}
		} catch (error) {
			for (const { reject } of batch) {
				reject(error as Error);
			}
		}
	};
	return (url) => {
		if (!paths.isAbsolute(url)) {
			return download(url);
		}
		return new Promise((resolve, reject) => {
			if (wanted.length === 0) {
				queueMicrotask(() => queueMicrotask(read));
			}
			wanted.push({ path: url, resolve, reject });
		});
	};
}

async function download(url: string): Promise<ArrayBuffer> {
	const response = await fetch(url);
	if (!response.ok) {
		throw new Error(`the server answered ${response.status} ${response.statusText}`.trimEnd());
	}
	return response.arrayBuffer();
}
