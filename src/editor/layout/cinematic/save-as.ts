import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { toTextAsRead } from "../../../kinds/files/unread-values.ts";
import { saveSingleFileDialog } from "../../../tools/dialog.ts";
import { toast } from "../../../ui/toaster.tsx";
import type { AssetFile } from "../../asset-file/asset-file.ts";
import { tellFailure } from "../../tell-failure.ts";
import type { CinematicSession } from "./session.ts";

/** Writes a copy, while the tab stays with its own file. If the user chooses that file, this is a normal save. */
export async function saveCinematicAs(session: CinematicSession, file: AssetFile<PlainRecord>): Promise<void> {
	const path = saveSingleFileDialog({ title: "Save Cinematic File", filters: [{ name: "Cinematic Files", extensions: ["cinematic"] }] });
	if (!path) {
		return;
	}
	if (paths.normalize(path) === paths.normalize(file.path)) {
		await file.save();
		return;
	}
	try {
		await files.write(path, toTextAsRead(session.collect(), "\t"));
		// Otherwise the next save writes what was meant for the copy over the original.
		const name = paths.basename(file.path, ".cinematic");
		toast.success("Cinematic file saved.", {
			description: `This tab still edits "${name}". To go on with the copy, close this tab without saving, and open the copy.`,
			duration: Number.POSITIVE_INFINITY,
			closeButton: true,
		});
	} catch (error) {
		tellFailure(session.editor, error, "The cinematic was not saved: ");
	}
}
