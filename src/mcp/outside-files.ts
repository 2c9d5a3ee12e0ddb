import { files, paths } from "desktop-shell/page";
import { showConfirm } from "../ui/show-dialog.tsx";
import { getProjectFolder } from "./project.ts";

/** The user's answers, by folder. They hold as long as the window is open. */
const answers = new Map<string, Promise<boolean>>();

/**
 * To be called before an agent copies a file into the project, and so into its games. The user is asked once for each folder
 * outside the project, and the call fails if the answer is no. `model`: a file that was allowed and names this one. What lies below
 * its folder needs no question of its own.
 */
export async function requirePermission(path: string, model?: string): Promise<void> {
	const [project, file, allowed] = await Promise.all([
		files.realPath(getProjectFolder()),
		files.realPath(path),
		model === undefined ? null : files.realPath(model),
	]);
	if (paths.isInside(project, file) || (allowed && paths.isInside(paths.dirname(allowed), file))) {
		return;
	}
	const folder = paths.dirname(file);
	const answer =
		answers.get(folder) ??
		showConfirm(
			"Copy files into the project?",
			`The AI assistant asks to copy "${paths.basename(file)}" from "${folder}" into the project. Everyone who gets the project or its game gets it, too. Your answer holds for all files in this folder until you close the window.`,
			{ confirmText: "Allow", cancelText: "Don't allow", isUnexpected: true },
		);
	answers.set(folder, answer);
	if (!(await answer)) {
		throw new Error(
			`The user doesn't allow you to copy files from "${folder}" into the project. They can drop them into the assets browser themselves.`,
		);
	}
}
