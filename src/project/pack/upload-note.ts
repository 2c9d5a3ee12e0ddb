import { files } from "desktop-shell/page";
import { readNote, writeNote } from "../notes.ts";

// A project that is copied takes along its ".env", which says where its game goes: players of the first one would get the copy's.

const name = "uploaded-from";

export const noteUpload = async (projectFolder: string): Promise<void> =>
	writeNote(projectFolder, name, await files.realPath(projectFolder));

/** Where the game was last uploaded from, if that is another project, which still exists. */
export async function findUploadedOriginal(projectFolder: string): Promise<string | null> {
	const former = await readNote(projectFolder, name);
	const isOther = typeof former === "string" && former !== (await files.realPath(projectFolder));
	return isOther && (await files.exists(former)) ? former : null;
}
