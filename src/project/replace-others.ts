import { files, paths, system } from "desktop-shell/page";

/**
 * Writes a file whose present version is somebody else's work: that goes to the trash. The new one is whole before it takes the
 * place, for on a full disk there would otherwise be none.
 */
export async function replaceOthers(path: string, content: string | Uint8Array, reason = "another program has changed it"): Promise<void> {
	const copy = paths.join(paths.dirname(path), `.${crypto.randomUUID()}`);
	await files.write(copy, content);
	try {
		if (!system.trash([path])) {
			throw new Error(`${reason}, and that version can't be moved to the trash`);
		}
		await files.rename(copy, path);
	} catch (error) {
		await files.remove(copy).catch(() => {});
		throw error;
	}
}
