import { files, paths } from "desktop-shell/page";
import { temporaryDirectoryName } from "../../tools/project.ts";
import { withProjectLock } from "../../tools/project-lock.ts";
import { readNote, removeNote, writeNote } from "../notes.ts";

const noteName = "installation";

/**
 * Runs a package manager, one at a time for each project. One that ends with its window, or with the application, leaves packages half
 * unpacked, and the next run takes them for complete. So the next one installs all of them anew. `run` answers with its exit code.
 */
export function installWhole(projectFolder: string, run: () => Promise<number>): Promise<number> {
	return withProjectLock(projectFolder, "installation", async () => {
		const packages = paths.join(projectFolder, "node_modules");
		const aside = paths.join(projectFolder, temporaryDirectoryName, "node_modules");
		const removeTree = (folder: string) => files.removeTree(folder, projectFolder);
		const wasCutOff = (await readNote(projectFolder, noteName)) !== null;
		if (wasCutOff && (await files.exists(packages))) {
			// Those of the first installation that was cut off are the most complete.
			await ((await files.exists(aside)) ? removeTree(packages) : files.move(packages, aside));
		}
		await writeNote(projectFolder, noteName, {});
		let code = -1;
		try {
			code = await run();
			return code;
		} finally {
			if (code !== 0 && (await files.exists(aside))) {
				// Without a network, for example. They may be enough to play.
				await removeTree(packages);
				await files.move(aside, packages);
			}
			if (code === 0 || !wasCutOff) {
				await removeTree(aside);
				await removeNote(projectFolder, noteName);
			}
		}
	});
}
