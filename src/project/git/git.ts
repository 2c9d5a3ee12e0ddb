import { files, paths, processes } from "desktop-shell/page";
import { isProjectTrusted } from "../../tools/project-trust.ts";

const isInGit = async (folder: string): Promise<boolean> =>
	(await files.exists(paths.join(folder, ".git"))) || (paths.dirname(folder) !== folder && isInGit(paths.dirname(folder)));

/** Only in trusted projects, because git can run programs that a project's settings name. */
export const mayAskGit = async (projectFolder: string): Promise<boolean> =>
	(await isInGit(projectFolder)) && isProjectTrusted(projectFolder);

export async function runGit(cwd: string, args: string[], input = ""): Promise<string> {
	const { code, stdout, stderr } = await processes.run("git", args, { cwd, input, timeout: 10_000 }).result;
	if (code !== 0) {
		throw new Error(stderr.trim() || `git ended with status ${code}`);
	}
	return stdout;
}
