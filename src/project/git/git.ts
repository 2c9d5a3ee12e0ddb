import { application, files, paths, processes } from "desktop-shell/page";
import { temporaryDirectoryName } from "../../tools/project.ts";
import { isProjectTrusted } from "../../tools/project-trust.ts";
import { ifMissing } from "../../tools/reason.ts";
import { splitArrayIntoChunks } from "../../tools/tools.ts";

const isInGit = async (folder: string): Promise<boolean> =>
	(await files.exists(paths.join(folder, ".git"))) || (paths.dirname(folder) !== folder && isInGit(paths.dirname(folder)));

/** So that names of files are printed as they are: without colours, which users may have chosen, and not as escaped ASCII. */
const plainOutput = ["color.ui", "color.diff", "color.grep", "core.quotePath"].flatMap((setting) => ["-c", `${setting}=false`]);

/**
 * Gives nothing outside git, on computers without it, and in projects that the user doesn't trust: git can run programs that their
 * settings name.
 */
export async function runGit(projectFolder: string, args: string[], input = "", variables?: Record<string, string>): Promise<string> {
	if (!(await isInGit(projectFolder)) || !(await isProjectTrusted(projectFolder))) {
		return "";
	}
	const env = variables && { ...(application.env as Record<string, string>), ...variables }; // undefined values don't reach this page
	const run = processes.run("git", [...plainOutput, ...args], { cwd: projectFolder, input, timeout: 10_000, env });
	const result = await run.result.catch(ifMissing(null));
	if (result && result.code !== 0) {
		throw new Error(result.stderr.trim() || `git ended with status ${result.code}`);
	}
	return result?.stdout ?? "";
}

/** What `parse` makes of the texts of files in git's object database, by their ids. */
export async function readObjects<T>(projectFolder: string, ids: Iterable<string>, parse: (text: string) => T): Promise<Map<string, T>> {
	const objects = new Map<string, T>();
	// The answer for all files could exceed the maximum length of a string.
	for (const wanted of splitArrayIntoChunks([...new Set(ids)], 200)) {
		// Git prints sizes in bytes, which don't help to split a string. So it begins each file with this mark.
		const start = crypto.randomUUID();
		const output = await runGit(projectFolder, ["cat-file", `--batch=${start} %(objectname)`], wanted.join("\n"));
		for (const part of output.split(`${start} `).slice(1)) {
			// Git adds a line break after each object.
			objects.set(part.slice(0, part.indexOf("\n")), parse(part.slice(part.indexOf("\n") + 1, -1)));
		}
	}
	return objects;
}

/** Lines by which `git update-index` puts versions of files into the index. */
export async function toIndexEntries(projectFolder: string, versions: Iterable<[name: string, id: string]>, stage = 0): Promise<string> {
	const prefix = (await runGit(projectFolder, ["rev-parse", "--show-prefix"])).trimEnd();
	return [...versions].map(([name, id]) => `100644 ${id} ${stage}\t${prefix}${name}\0`).join("");
}

/**
 * Puts versions of files, by their ids, into the project's folder. Git does that, since Git LFS and the like store files in another form.
 * It gets a temporary index for it, so that its own stays as it is.
 */
export async function writeObjects(projectFolder: string, versions: ReadonlyMap<string, string>): Promise<void> {
	if (versions.size === 0) {
		return;
	}
	const folder = paths.join(projectFolder, temporaryDirectoryName);
	await files.createFolder(folder);
	const variables = { GIT_INDEX_FILE: paths.join(folder, `index-${crypto.randomUUID()}`) };
	try {
		await runGit(projectFolder, ["update-index", "-z", "--index-info"], await toIndexEntries(projectFolder, versions), variables);
		await runGit(projectFolder, ["checkout-index", "--force", "-z", "--stdin"], [...versions.keys(), ""].join("\0"), variables);
	} finally {
		await files.remove(variables.GIT_INDEX_FILE).catch(() => {}); // git could not write it
	}
}

/** Empty outside git. */
export const findGitFolder = async (projectFolder: string): Promise<string> =>
	(await runGit(projectFolder, ["rev-parse", "--absolute-git-dir"])).trim();

/** Waits until no other git program is at work here: it may be about to write the files in question. Most are done in a moment. */
export async function waitForGit(projectFolder: string): Promise<void> {
	const folder = await findGitFolder(projectFolder);
	for (const end = Date.now() + 3000; folder && (await files.exists(paths.join(folder, "index.lock"))); ) {
		if (Date.now() > end) {
			throw new Error("another git program is at work in this project");
		}
		await new Promise((resolve) => setTimeout(resolve, 50));
	}
}

/** Changes git's index. Other programs may hold it for a moment, such as those that show what was changed. */
export async function updateIndex(projectFolder: string, options: string[], input: string, attempts = 5): Promise<void> {
	await waitForGit(projectFolder);
	const run = runGit(projectFolder, ["update-index", "-z", ...options], input);
	await (attempts > 1 ? run.catch(() => updateIndex(projectFolder, options, input, attempts - 1)) : run);
}
