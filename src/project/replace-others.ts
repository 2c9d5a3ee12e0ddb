import { chooseFirstVersion } from "desktop-shell/json";
import { files, system } from "desktop-shell/page";
import { ifMissing } from "../tools/reason.ts";
import { getDraftPath, takePlace } from "./drafts.ts";

/**
 * Replaces a file by another program, which is moved to the trash. The new file is written completely before that, so that a full
 * disk can't leave the user without any version.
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

/** Whether git has left two versions in a file. Windows only know the first, so a save moves such a file to the trash. */
export async function holdsTwoVersions(path: string): Promise<boolean> {
	const text = await files.readText(path).catch(ifMissing(""));
	return chooseFirstVersion(text) !== text;
}

export const replaceFile = async (path: string, content: string): Promise<void> =>
	(await holdsTwoVersions(path)) ? replaceOthers(path, content) : files.write(path, content);
