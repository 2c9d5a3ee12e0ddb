import { files, paths, processes } from "desktop-shell/page";
import { isProjectTrusted } from "../../tools/project-trust.ts";

const isInGit = async (folder: string): Promise<boolean> =>
	(await files.exists(paths.join(folder, ".git"))) || (paths.dirname(folder) !== folder && isInGit(paths.dirname(folder)));

/** What the user's settings may have in colour, which would stand in the names of files. */
const withoutColors = ["ui", "diff", "grep"].flatMap((part) => ["-c", `color.${part}=false`]);

/** A pattern for the objects of a scene, whose name may hold characters that have a meaning in patterns. */
export const toObjectFiles = (scene: string): string => `${scene.replace(/[[*?\\]/g, "\\$&")}/*.json`;

/** Gives nothing outside git, and in projects that the user doesn't trust: git can run programs that their settings name. */
export async function runGit(projectFolder: string, args: string[], input = ""): Promise<string> {
	if (!(await isInGit(projectFolder)) || !(await isProjectTrusted(projectFolder))) {
		return "";
	}
	const { code, stdout, stderr } = await processes.run("git", [...withoutColors, ...args], { cwd: projectFolder, input, timeout: 10_000 })
		.result;
	if (code !== 0) {
		throw new Error(stderr.trim() || `git ended with status ${code}`);
	}
	return stdout;
}

/** The texts of files in git's object database, by their ids. */
export async function readObjects(projectFolder: string, ids: string[]): Promise<Map<string, string>> {
	// Git prints sizes in bytes, which don't help to split a string. So it begins each file with this mark.
	const start = crypto.randomUUID();
	const output = ids.length > 0 ? await runGit(projectFolder, ["cat-file", `--batch=${start} %(objectname)`], ids.join("\n")) : "";
	const parts = output.split(`${start} `).slice(1);
	// Git adds a line break after each object.
	return new Map(parts.map((part) => [part.slice(0, part.indexOf("\n")), part.slice(part.indexOf("\n") + 1, -1)]));
}
