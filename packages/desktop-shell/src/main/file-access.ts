// Which files a window may change, which links it may follow to read, and which scripts it may run. A project may come from a
// stranger, who can have replaced any folder of a path, or the file itself, by a link.
import { existsSync, promises as fs, lstatSync, realpath, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import { promisify } from "node:util";

/** Pages use "/" as separator on every system. */
export const slashes = (path: string) => (process.platform === "win32" ? path.replaceAll("\\", "/") : path);

/**
 * The Finder writes "ü" as two characters. Git, and with it all other systems, have one: what a scene names by two is missing there.
 * Pages get all paths as those have them, unless the disk only knows the other.
 */
export function composePath(path: string): string {
	const composed = process.platform === "darwin" ? path.normalize("NFC") : path;
	return composed === path || existsSync(composed) || !existsSync(path) ? composed : path;
}

/**
 * Node.js has two kinds of real path, which differ where a folder has two names. Whoever compares paths needs one kind: on Windows, the
 * one that keeps mapped drives and short names such as "JOHNSM~1"; elsewhere the system's own, which knows upper and lower case.
 */
export const followLinks = (path: string): Promise<string> =>
	process.platform === "win32" ? promisify(realpath)(path) : fs.realpath(path);
export const followLinksNow = (path: string): string => (process.platform === "win32" ? realpathSync : realpathSync.native)(path);

/** In a page's URL, "//server/share" would be another host. */
export function requireDriveLetter(path: string): void {
	if (process.platform === "win32" && /^[\\/]{2}/.test(path)) {
		throw new Error(
			`"${path}" is on another computer. Give that folder a drive letter in the Explorer ("Map network drive"), and choose it there.`,
		);
	}
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

/** The path that a write to `path` would really change: follows all links, even those whose target doesn't exist yet. */
export async function realPath(path: string, links = 0): Promise<string> {
	try {
		return await followLinks(path);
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
		// Not normalized: "link/.." is the parent of the link's target.
		return realPath(isAbsolute(target) ? target : `${folder}${sep}${target}`, links + 1);
	}
}

/** Follows the links along the path, but not the entry itself if it is a link. */
const realEntry = async (path: string) => join(await realPath(dirname(path)), basename(path));

export function isBelow(folder: string, path: string): boolean {
	const inside = relative(folder, path);
	return inside !== "" && inside !== ".." && !inside.startsWith(`..${sep}`) && !isAbsolute(inside);
}

/**
 * The real path of a write, and why it is allowed: it is in the project, or the user has selected it in a dialog. Null: it isn't
 * allowed.
 */
export interface ResolvedPath {
	path: string;
	right: "project" | "choice" | null;
}

/** A file is first written beside its target, under a hidden name that begins with the target's own. Those files are allowed, too. */
const isInTheMaking = (path: string, resolvedPath: string) => resolvedPath.startsWith(join(dirname(path), `.${basename(path)}.`));

/** What threads of the main process need to apply the same rules. */
export interface FileAccessState {
	project: string;
	isTrusted: boolean;
	chosen: string[];
}

export class FileAccess {
	/** As given. Links along this path were made by the user. */
	project = "";
	private realProject = "";
	/** The user has allowed the project to run programs. */
	isTrusted = false;
	private readonly followers = new Set<() => Promise<void>>();
	/** Real paths that the user has selected in dialogs. */
	private readonly chosen = new Set<string>();
	private readonly namedLinks = new Set<string>();
	/** Real paths of plug-ins. */
	private readonly plugins = new Set<string>();

	/** `onLink` is called once for each link that leads out of the project. */
	constructor(private readonly onLink: (path: string, target: string, isRead: boolean) => void = () => {}) {}

	/** A new project is not trusted at first. Resolves when all windows that use it apply this. */
	async setProject(folder: string): Promise<void> {
		this.project = folder;
		try {
			this.realProject = followLinksNow(folder);
		} catch {
			// The folder is gone; reading it will fail with an error.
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

	/** Called when the project or its trust changes. Returns a function that removes the follower. */
	follow(follower: () => Promise<void>): () => void {
		this.followers.add(follower);
		return () => this.followers.delete(follower);
	}

	async choose(paths: string[]): Promise<void> {
		for (const path of paths) {
			requireDriveLetter(path);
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

	/** The real path that a write to `path` changes. Fails when this window may not write there. */
	async resolveToWrite(path: string): Promise<string> {
		const { path: resolvedPath, right } = await this.resolvePath(path);
		if (right) {
			return resolvedPath;
		}
		throw refusal(path, resolvedPath);
	}

	/** Whoever renames the project's folder while it is open must not get a second one with its old name. */
	requireProject(resolvedPath: string): void {
		if (this.realProject !== "" && isBelow(this.realProject, resolvedPath) && !existsSync(this.realProject)) {
			throw Object.assign(new Error(`The project's folder ${this.project} is gone.`), { code: "ENOENT" });
		}
	}

	/** The same without failing: `right` tells why the write is allowed, or null. */
	async resolvePath(path: string): Promise<ResolvedPath> {
		const resolvedPath = await realPath(path);
		const isOwn = this.realProject !== "" && this.isOfProject(resolvedPath);
		return { path: resolvedPath, right: isOwn ? "project" : this.isChosen(resolvedPath) ? "choice" : null };
	}

	/** The real path of an entry that is to be removed, renamed or replaced. If it is a link, this is the link itself. */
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

	/** On Windows, a path can refer to another machine. Reading it would tell that machine who the user is. */
	isElsewhere(path: string): boolean {
		return process.platform === "win32" && /^[\\/]{2}/.test(path) && this.project !== "" && !this.isTrusted && !this.isNamedInProject(path);
	}

	/**
	 * The folder in which a program may start. Many programs read configuration from their working folder, so none starts in an
	 * untrusted project, nor in the folder where the application was started, which may be a stranger's.
	 */
	resolveToRun(folder: string | undefined): string {
		if (folder === undefined) {
			return homedir();
		}
		// If the folder doesn't exist, starting the program will fail with an error.
		if (this.project === "" || this.isTrusted || !existsSync(folder) || !this.isOfProject(followLinksNow(folder))) {
			return folder;
		}
		throw Object.assign(new Error(`No program starts in ${folder} until you trust the project.`), { code: "EACCES" });
	}

	/** Going by the path alone: the file itself may be a link. */
	private isNamedInProject(path: string): boolean {
		return this.project !== "" && (isBelow(this.project, path) || isBelow(this.realProject, path));
	}

	private isOfProject(path: string): boolean {
		return path === this.realProject || isBelow(this.realProject, path);
	}

	/** Whether a path is a link that leads out of the project, so that searches through folders don't follow it. */
	leadsOut(path: string): boolean {
		if (this.isTrusted || this.realProject === "") {
			return false;
		}
		try {
			if (!lstatSync(path).isSymbolicLink()) {
				return false;
			}
			const resolvedPath = followLinksNow(path);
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
	 * Fails for a link of the project that leads out of it, until the user trusts the project. Absolute paths to files outside
	 * are allowed, because they aren't links.
	 */
	async mayRead(path: string): Promise<void> {
		if (this.isElsewhere(path)) {
			throw Object.assign(new Error(`${path} is on another machine. It will only be read once you trust the project.`), { code: "EACCES" });
		}
		if (!this.isNamedInProject(path)) {
			return;
		}
		const resolvedPath = await followLinks(path);
		if (isBelow(this.realProject, resolvedPath)) {
			return;
		}
		this.name(path, resolvedPath);
		if (!this.isTrusted) {
			const message = `${path} is a link that leads out of the project, to ${resolvedPath}. It will only be read once you trust the project.`;
			throw Object.assign(new Error(message), { code: "EACCES" });
		}
	}

	/** From now on, scripts in the folder of a plug-in may run. A plug-in can also be a single file, with others beside it. */
	async allowPlugin(path: string): Promise<void> {
		const resolvedPath = await realPath(path);
		this.plugins.add(lstatSync(resolvedPath, { throwIfNoEntry: false })?.isFile() ? dirname(resolvedPath) : resolvedPath);
	}

	/** Whether pages may load this file as a script. */
	mayRun(path: string): boolean {
		return this.isTrusted && (this.isNamedInProject(path) || [...this.plugins].some((folder) => isBelow(folder, path)));
	}

	/** Whether files of this folder may be read without checking each of them, as long as they aren't links. */
	async isOpenFolder(folder: string): Promise<boolean> {
		return this.isOfProject(await followLinks(folder));
	}
}

function refusal(path: string, resolvedPath: string): Error {
	const relativePath = resolvedPath === path ? "It" : `It leads to ${resolvedPath}, which`;
	return Object.assign(new Error(`${path} is not changed. ${relativePath} lies outside the project.`), { code: "EACCES" });
}
