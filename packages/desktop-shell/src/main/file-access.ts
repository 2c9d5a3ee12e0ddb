// What a window may change on the disk, and what it may read through links. A project can come from a stranger, and every
// folder along a path, like the file itself, may be a link that he prepared.
import { existsSync, promises as fs, lstatSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";

/** As pages write paths, on every system. */
export const slashes = (path: string) => (process.platform === "win32" ? path.replaceAll("\\", "/") : path);

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

/** Where a write to `path` would end: all links are followed, also those to what does not exist yet. */
export async function realPath(path: string, links = 0): Promise<string> {
	try {
		return await fs.realpath(path);
	} catch (error) {
		const parent = dirname(path);
		if (codeOf(error) !== "ENOENT" || parent === path) {
			throw error;
		}
		const target = await fs.readlink(path).catch(() => undefined);
		const folder = await realPath(parent, links);
		if (target === undefined) {
			return join(folder, basename(path));
		}
		if (links > 40) {
			throw Object.assign(new Error(`${path} is a circular link.`), { code: "ELOOP" });
		}
		// Not normalized: "link/.." leads to the parent of what the link names.
		return realPath(isAbsolute(target) ? target : `${folder}${sep}${target}`, links + 1);
	}
}

/** The entry itself: links along its path are followed, not the one that it may be. */
const realEntry = async (path: string) => join(await realPath(dirname(path)), basename(path));

export function isBelow(folder: string, path: string): boolean {
	const inside = relative(folder, path);
	return inside !== "" && inside !== ".." && !inside.startsWith(`..${sep}`) && !isAbsolute(inside);
}

/** Where a write would end, and what allows it: the path lies in the project, or the user has chosen it. Null: nothing. */
export interface ResolvedPath {
	path: string;
	right: "project" | "choice" | null;
}

/** Hidden beside a file, with its name and a dot in front, lies what is still in the making. Until then the file stays whole. */
const isInTheMaking = (path: string, resolvedPath: string) => resolvedPath.startsWith(join(dirname(path), `.${basename(path)}.`));

/** What threads of the main process need to keep to the same borders. */
export interface FileAccessState {
	project: string;
	isTrusted: boolean;
	chosen: string[];
}

export class FileAccess {
	/** As it was named. Links along its path are the user's own. */
	project = "";
	private realProject = "";
	/** The user lets the project run programs. */
	isTrusted = false;
	private readonly followers = new Set<() => Promise<void>>();
	/** Real paths of what the user picked in a dialog. */
	private readonly chosen = new Set<string>();
	private readonly namedLinks = new Set<string>();

	/** `onLink` hears once of each link that leads out of the project. */
	constructor(private readonly onLink: (path: string, target: string, isRead: boolean) => void = () => {}) {}

	/** Another project is not trusted yet. Resolves when all windows that work on it keep to that. */
	async setProject(folder: string): Promise<void> {
		this.project = folder;
		try {
			this.realProject = realpathSync(folder);
		} catch {
			// It is gone; whoever reads it says so.
			this.realProject = folder;
		}
		await this.changeTrust(false);
	}

	trust(): Promise<void> {
		return this.changeTrust(true);
	}

	private async changeTrust(isTrusted: boolean): Promise<void> {
		this.isTrusted = isTrusted;
		this.namedLinks.clear();
		await Promise.all([...this.followers].map((follower) => follower()));
	}

	/** Hears of a change of project or trust. Returns a function to stop. */
	follow(follower: () => Promise<void>): () => void {
		this.followers.add(follower);
		return () => this.followers.delete(follower);
	}

	async choose(paths: string[]): Promise<void> {
		for (const path of paths) {
			this.chosen.add(await realPath(path));
		}
	}

	state(): FileAccessState {
		return { project: this.project, isTrusted: this.isTrusted, chosen: [...this.chosen] };
	}

	static from({ project, isTrusted, chosen }: FileAccessState): FileAccess {
		const fileAccess = new FileAccess();
		void fileAccess.setProject(project);
		fileAccess.isTrusted = isTrusted;
		for (const path of chosen) {
			fileAccess.chosen.add(path);
		}
		return fileAccess;
	}

	/** The real path of what a write to `path` changes. Fails when that is none of this window's business. */
	async resolveToWrite(path: string): Promise<string> {
		const { path: resolvedPath, right } = await this.resolvePath(path);
		if (right) {
			return resolvedPath;
		}
		throw refusal(path, resolvedPath);
	}

	/** The same, with what allows to write there. */
	async resolvePath(path: string): Promise<ResolvedPath> {
		const resolvedPath = await realPath(path);
		const isOwn = this.realProject !== "" && this.isOfProject(resolvedPath);
		return { path: resolvedPath, right: isOwn ? "project" : this.isChosen(resolvedPath) ? "choice" : null };
	}

	/** The real path of an entry that is to be removed, renamed or replaced; where it is a link, the link itself. */
	async resolveToChange(path: string): Promise<string> {
		const resolvedPath = await realEntry(path);
		if (this.holds(resolvedPath)) {
			return resolvedPath;
		}
		throw refusal(path, resolvedPath);
	}

	private holds(path: string): boolean {
		return (this.realProject !== "" && isBelow(this.realProject, path)) || this.isChosen(path);
	}

	private isChosen(resolvedPath: string): boolean {
		return [...this.chosen].some((path) => path === resolvedPath || isBelow(path, resolvedPath) || isInTheMaking(path, resolvedPath));
	}

	/** On Windows a path can name another machine, which then learns who asks. */
	isElsewhere(path: string): boolean {
		const isOwn = isBelow(this.project, path) || isBelow(this.realProject, path);
		return process.platform === "win32" && /^[\\/]{2}/.test(path) && this.project !== "" && !this.isTrusted && !isOwn;
	}

	/**
	 * Where a program may start. Many heed what lies in their folder, so none of them starts in a project that isn't trusted;
	 * whoever names no folder gets another one then.
	 */
	resolveToRun(folder: string | undefined): string {
		const path = folder ?? process.cwd();
		// Whoever starts the program tells when there is no such folder.
		const isOpen = this.project === "" || this.isTrusted || !existsSync(path) || !this.isOfProject(realpathSync(path));
		if (isOpen) {
			return path;
		}
		if (folder === undefined) {
			return homedir();
		}
		throw Object.assign(new Error(`No program starts in ${folder} until you trust the project.`), { code: "EACCES" });
	}

	private isOfProject(path: string): boolean {
		return path === this.realProject || isBelow(this.realProject, path);
	}

	/** Whoever looks through whole folders must not come into others by a link. */
	leadsOut(path: string): boolean {
		if (this.isTrusted || this.realProject === "") {
			return false;
		}
		try {
			if (!lstatSync(path).isSymbolicLink()) {
				return false;
			}
			const resolvedPath = realpathSync(path);
			const isOutside = !isBelow(this.realProject, resolvedPath);
			if (isOutside) {
				this.name(path, resolvedPath);
			}
			return isOutside;
		} catch {
			return false;
		}
	}

	private name(path: string, resolvedPath: string): void {
		if (!this.namedLinks.has(path)) {
			this.namedLinks.add(path);
			this.onLink(path, resolvedPath, this.isTrusted);
		}
	}

	/**
	 * Fails for a link of the project that leads out of it, until the user trusts the project. Paths that a project names
	 * outright are no links.
	 */
	async mayRead(path: string): Promise<void> {
		if (this.isElsewhere(path)) {
			throw Object.assign(new Error(`${path} is on another machine. It will only be read once you trust the project.`), { code: "EACCES" });
		}
		const { project, realProject } = this;
		if (project === "" || !(isBelow(project, path) || isBelow(realProject, path))) {
			return;
		}
		const resolvedPath = await fs.realpath(path);
		if (isBelow(realProject, resolvedPath)) {
			return;
		}
		this.name(path, resolvedPath);
		if (!this.isTrusted) {
			const message = `${path} is a link that leads out of the project, to ${resolvedPath}. It will only be read once you trust the project.`;
			throw Object.assign(new Error(message), { code: "EACCES" });
		}
	}

	/** Whether the files of a folder may be read, as long as they are no links themselves. */
	async isOpenFolder(folder: string): Promise<boolean> {
		return this.isOfProject(await fs.realpath(folder));
	}
}

function refusal(path: string, resolvedPath: string): Error {
	const relativePath = resolvedPath === path ? "It" : `It leads to ${resolvedPath}, which`;
	return Object.assign(new Error(`${path} is not changed. ${relativePath} lies outside the project.`), { code: "EACCES" });
}
