import { files, paths, watchers } from "desktop-shell/page";

export type GlobOptions = Parameters<typeof files.glob>[1];

/** Paths that match, with "/" separators. */
export async function normalizedGlob(pattern: string | string[], options?: GlobOptions): Promise<string[]> {
	const found = await files.glob(pattern, options);
	return found.map((path) => path.replaceAll("\\", "/"));
}

/** Tells of every change. The caller closes it. */
export function watchFile(absolutePath: string, onChange: () => void): { close(): void } {
	return watchers.watch(absolutePath, { events: ["change"] }, onChange);
}

/** The name itself, or with the first counter that is free: "Wood.png", "Wood 1.png", "Wood 2.png". */
export async function findAvailableFilename(absoluteFolder: string, name: string, extension: string): Promise<string> {
	let filename = `${name}${extension}`;
	for (let counter = 1; await files.exists(paths.join(absoluteFolder, filename)); counter++) {
		filename = `${name} ${counter}${extension}`;
	}
	return filename;
}
