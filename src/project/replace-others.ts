import { files, system } from "desktop-shell/page";
import { getDraftPath, takePlace } from "./drafts.ts";

/**
 * Writes a file whose present version is somebody else's work: that goes to the trash. The new one is whole before it takes the
 * place, for on a full disk there would otherwise be none.
 */
export async function replaceOthers(path: string, content: string | Uint8Array, reason = "another program has changed it"): Promise<void> {
	const draft = getDraftPath(path);
	await files.write(draft, content);
	try {
		await takePlace(draft, path, async () => {
			if (!system.trash([path])) {
				throw new Error(`${reason}, and that version can't be moved to the trash`);
			}
		});
	} catch (error) {
		await files.remove(draft).catch(() => {}); // it waits under another name
		throw error;
	}
}
