import { application, files, paths, processes } from "desktop-shell/page";
import type { ExternalToast } from "sonner";
import { consolePanel } from "../../tools/console-lines.ts";
import { temporaryDirectoryName } from "../../tools/project.ts";
import { isProjectTrusted } from "../../tools/project-trust.ts";
import { ifMissing, reasonOf } from "../../tools/reason.ts";
import { splitArrayIntoChunks } from "../../tools/tools.ts";

/** Git's own folder, found without running git. Empty outside git. */
export async function findGitFolder(folder: string): Promise<string> {
	const path = paths.join(folder, ".git");
	const status = await files.stat(path);
	if (!status) {
		return paths.dirname(folder) === folder ? "" : findGitFolder(paths.dirname(folder));
	}
	// In further working trees and in submodules, a file tells where it is.
	const target = status.isFolder ? path : (await files.readText(path)).replace("gitdir:", "").trim();
	return paths.isAbsolute(target) ? target : paths.join(folder, target);
}

/** So that names of files are printed as they are: without colours, which users may have chosen, and not as escaped ASCII. */
const plainOutput = ["color.ui", "color.diff", "color.grep", "core.quotePath"].flatMap((setting) => ["-c", `${setting}=false`]);

/** Milliseconds. */
const patience = 10_000;

/** How a program ends that was stopped. */
const stopped = [137, 143];

/** Projects whose user has heard that git doesn't help there. */
const told = new Set<string>();

/** What git can't do for a single file is the business of who has asked. But it may refuse the whole folder, as that of another user. */
async function tellRefusal(projectFolder: string, status: number): Promise<void> {
	if (told.has(projectFolder)) {
		return;
	}
	const ask = () => processes.run("git", ["rev-parse", "--absolute-git-dir"], { cwd: projectFolder, timeout: patience }).result;
	const { code, stderr } = stopped.includes(status)
		? { code: status, stderr: `It needs more than ${patience / 1000} seconds.` }
		: await ask();
	if (code !== 0) {
		told.add(projectFolder);
		consolePanel.warn(
			`Git doesn't help in this project: what others rename, or change at the same time, isn't brought together. ${stderr.trim()}`,
		);
	}
}

/**
 * Gives nothing outside git, on computers without it, and in projects that the user doesn't trust: git can run programs that their
 * settings name.
 */
export async function runGit(projectFolder: string, args: string[], input = "", variables?: Record<string, string>): Promise<string> {
	if (!(await findGitFolder(projectFolder)) || !(await isProjectTrusted(projectFolder))) {
		return "";
	}
	const env = variables && { ...(application.env as Record<string, string>), ...variables }; // undefined values don't reach this page
	const run = processes.run("git", [...plainOutput, ...args], { cwd: projectFolder, input, timeout: patience, env });
	const result = await run.result.catch(ifMissing(null));
	if (result && result.code !== 0) {
		await tellRefusal(projectFolder, result.code);
		throw new Error(result.stderr.trim() || `git ended with status ${result.code}`);
	}
	return result?.stdout ?? "";
}

/** How the user can make git answer in a project that uses it. Null if it does. */
export async function findObstacle(projectFolder: string): Promise<string | null> {
	if (!(await findGitFolder(projectFolder))) {
		return null;
	}
	if (!(await isProjectTrusted(projectFolder))) {
		return 'To keep both, trust this project, for which "Play" asks, and save again.';
	}
	const answer = await runGit(projectFolder, ["rev-parse", "--git-dir"]).catch(reasonOf);
	if (!answer) {
		return "To keep both, install git, and save again.";
	}
	return answer.startsWith("fatal:") ? `To keep both, let git work here, and save again. It says: ${answer}` : null;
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

/** Gives git a temporary index, so that its own stays as it is, and isn't locked. */
async function withOwnIndex<T>(projectFolder: string, work: (variables: { GIT_INDEX_FILE: string }) => Promise<T>): Promise<T> {
	const folder = paths.join(projectFolder, temporaryDirectoryName);
	const path = paths.join(folder, `index-${crypto.randomUUID()}`);
	try {
		await files.createFolder(folder);
		return await work({ GIT_INDEX_FILE: path });
	} finally {
		await files.remove(path).catch(() => {}); // git could not write it
	}
}

/**
 * What differs in the working tree. `git diff` also refreshes the index, which it locks for that: a merge that begins in this moment would
 * fail halfway.
 */
export async function diffFiles(projectFolder: string, args: string[]): Promise<string> {
	const index = paths.join(await findGitFolder(projectFolder), "index");
	if (!(await isProjectTrusted(projectFolder)) || !(await files.exists(index))) {
		return "";
	}
	return withOwnIndex(projectFolder, async (variables) => {
		await files.copy(index, variables.GIT_INDEX_FILE);
		return runGit(projectFolder, ["diff", ...args], "", variables);
	});
}

/** Puts versions of files, by their ids, into the project's folder. Git does that, since Git LFS and the like store files in another form. */
export async function writeObjects(projectFolder: string, versions: ReadonlyMap<string, string>): Promise<void> {
	if (versions.size === 0) {
		return;
	}
	await withOwnIndex(projectFolder, async (variables) => {
		await runGit(projectFolder, ["update-index", "-z", "--index-info"], await toIndexEntries(projectFolder, versions), variables);
		await runGit(projectFolder, ["checkout-index", "--force", "-z", "--stdin"], [...versions.keys(), ""].join("\0"), variables);
	});
}

/** Locks that a killed git has left behind, as the user says, and when they were made. */
const leftLocks = new Map<string, number>();

class GitAtWorkError extends Error {
	constructor(
		readonly lock: string,
		readonly modified: number,
	) {
		super("another git program is at work in this project");
	}
}

/** What the notice of a failed save offers if git was the reason: a killed git leaves its lock behind. */
export const offerSaveAnyway = (error: unknown, save: () => unknown): ExternalToast =>
	error instanceof GitAtWorkError
		? {
				description: "Git is at work in this project. Save again when it is done, or save anyway if no git is running any more.",
				action: {
					label: "Save Anyway",
					onClick() {
						leftLocks.set(error.lock, error.modified);
						save();
					},
				},
				duration: Number.POSITIVE_INFINITY,
				closeButton: true,
			}
		: {};

/** Milliseconds that a save waits for git. */
export const savePatience = 10_000;

/** Waits until no other git program is at work here: it may be about to write the files in question. Most are done in a moment. */
export async function waitForGit(projectFolder: string, patience = 3000): Promise<void> {
	const folder = await findGitFolder(projectFolder);
	const path = paths.join(folder, "index.lock");
	for (const end = Date.now() + patience; folder; ) {
		const lock = await files.stat(path);
		if (!lock || leftLocks.get(path) === lock.modified) {
			return;
		}
		if (Date.now() > end) {
			throw new GitAtWorkError(path, lock.modified);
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
