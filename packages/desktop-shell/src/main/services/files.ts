import { randomUUID } from "node:crypto";
import { constants, promises as fs, type Stats } from "node:fs";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import type { FileStat, LargeFile, SeenFile } from "../../messages.ts";
import { largeFile } from "../../urls.ts";
import { composePath, type FileAccess, isBelow, realPath, slashes } from "../file-access.ts";
import { toFileTag } from "../http/file-tag.ts";
import type { PageResource } from "../windows/page.ts";
import { findHidden } from "./find-hidden.ts";
import { flush } from "./flush.ts";
import { findByPattern } from "./glob.ts";
import type { HandlersOf } from "./handlers.ts";
import { listFolders } from "./list-folders.ts";
import { listTree, statAll } from "./list-tree.ts";
import { patiently } from "./patiently.ts";
import { takeQuickSteps } from "./quick-steps.ts";
import { correctEntries, type FolderEntry } from "./read-folder.ts";
import { noFile, readRegularFile, readRegularText, readSmallFileNow, requireRegularFile } from "./regular-file.ts";
import { copyContent, copyFile, writeFile } from "./write-file.ts";

/** Files up to this size are read synchronously. */
const smallFile = 256 * 1024;
const filesAtOnce = 16;

export const toStat = (stats: Stats): FileStat => ({
	isFolder: stats.isDirectory(),
	isFile: stats.isFile(),
	size: stats.size,
	modified: stats.mtimeMs,
	created: stats.birthtimeMs,
	isReadOnly: (stats.mode & 0o222) === 0,
});

async function readFile(fileAccess: FileAccess, path: string): Promise<Uint8Array | LargeFile> {
	await fileAccess.mayRead(path);
	return readRegularFile(path, largeFile);
}

type Content = Uint8Array | LargeFile | Error;

/** If the folder is known to be accessible, only files that are links have to be checked. */
async function readMany(fileAccess: FileAccess, paths: string[]): Promise<Content[]> {
	const { O_NOFOLLOW } = constants;
	const folders = [...new Set(paths.map((path) => dirname(path)))];
	const areOpen = await Promise.all(folders.map((folder) => fileAccess.isOpenFolder(folder).catch(() => false)));
	const open = new Set(O_NOFOLLOW ? folders.filter((_, index) => areOpen[index]) : []);
	const readNow = (path: string): Content | undefined => {
		try {
			return open.has(dirname(path)) ? readSmallFileNow(path, smallFile, O_NOFOLLOW) : undefined;
		} catch (error) {
			return (error as NodeJS.ErrnoException).code === "ELOOP" ? undefined : (error as Error);
		}
	};
	return takeQuickSteps(paths, filesAtOnce, readNow, (path): Promise<Content> => readFile(fileAccess, path).catch((error: Error) => error));
}

/** A virus scanner or a program that synchronizes folders may be reading in there: five seconds in all. */
const patience = { maxRetries: 14, retryDelay: 50 };

async function removeTree(fileAccess: FileAccess, path: string, root: string): Promise<void> {
	if (!path || !root || !isAbsolute(path) || !isAbsolute(root)) {
		throw new Error(`"${path}" is not removed: it needs an absolute path below a root.`);
	}
	// If the folder itself is a link, the link is removed, not its target.
	if (!isBelow(await realPath(root), join(await realPath(dirname(path)), basename(path)))) {
		throw new Error(`${path} was not removed: it is not inside ${root}.`);
	}
	await fs.rm(await fileAccess.resolveToChange(path), { recursive: true, force: true, ...patience });
}

/** Overwrites. Links are copied as links; devices, pipes and sockets are left out. */
async function copy(fileAccess: FileAccess, from: string, to: string): Promise<void> {
	if (!(await fs.stat(from)).isDirectory()) {
		await requireRegularFile(from);
	}
	await fileAccess.mayRead(from);
	await ((await fs.lstat(from)).isFile() ? copyFile(from, await fileAccess.resolveToWrite(to)) : copyTree(fileAccess, from, to));
}

/** File by file: `fs.cp` gives up on disks that know no rights of single files. What is read-only becomes writable, as on a DVD. */
async function copyTree(fileAccess: FileAccess, from: string, to: string, root = from): Promise<void> {
	// The target's folders and files may be links as well.
	const resolvedTarget = await fileAccess.resolveToWrite(to);
	const stats = await fs.lstat(from);
	if (stats.isDirectory()) {
		if (isBelow(await realPath(from), resolvedTarget)) {
			throw new Error(`${from} can't be copied into itself.`);
		}
		await fs.mkdir(to, { recursive: true });
		for (const name of await fs.readdir(from)) {
			await copyTree(fileAccess, join(from, name), join(to, name), root);
		}
	} else if (stats.isFile()) {
		await copyFile(from, to);
	} else if (stats.isSymbolicLink()) {
		const target = await fs.readlink(from);
		const path = resolve(dirname(from), target);
		await fs.rm(to, { force: true });
		// Links to files that are copied as well lead to the copies. From elsewhere, "../wood.png" would be another file, or none.
		await fs.symlink(path === root || isBelow(root, path) ? target : path, to);
	}
}

/** On systems that ignore upper and lower case, renaming "a" to "A" finds the entry itself in its way. */
async function isSameEntry(from: string, to: string): Promise<boolean> {
	const [moved, found] = await Promise.all([fs.lstat(from), fs.lstat(to)]);
	return from.toLowerCase() === to.toLowerCase() && moved.ino === found.ino && moved.dev === found.dev;
}

async function requireFree(from: string, to: string): Promise<void> {
	if ((await fs.lstat(to).catch(() => undefined)) && !(await isSameEntry(from, to))) {
		throw Object.assign(new Error(`${to} already exists; ${from} was not moved.`), { code: "EEXIST" });
	}
}

/** The folder only gets its name when it is complete. Otherwise, if the disk is full, an incomplete copy would block the next attempt. */
async function moveToOtherDisk(from: string, to: string): Promise<void> {
	const draft = join(dirname(to), `.${randomUUID()}.tmp`);
	try {
		await fs.cp(from, draft, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
		await requireFree(from, to);
		await patiently(() => fs.rename(draft, to));
	} catch (error) {
		await fs.rm(draft, { recursive: true, force: true });
		throw error;
	}
	await fs.rm(from, { recursive: true, ...patience });
}

async function move(from: string, to: string): Promise<void> {
	await requireFree(from, to);
	try {
		await patiently(() => fs.rename(from, to));
	} catch (error) {
		if ((error as NodeJS.ErrnoException).code !== "EXDEV") {
			throw error;
		}
		await moveToOtherDisk(from, to);
	}
}

/** What is gone can't be lost any more. */
async function isAsSeen(path: string, info: SeenFile["info"]): Promise<boolean> {
	const present = await fs.stat(path).catch(() => null);
	return !present || (present.size === info?.size && present.mtimeMs === info.modified);
}

class FileWriter implements PageResource {
	constructor(private readonly file: fs.FileHandle) {}

	async write(chunk: Uint8Array): Promise<void> {
		for (let offset = 0; offset < chunk.length; ) {
			offset += (await this.file.write(chunk, offset)).bytesWritten;
		}
	}

	end(): void {
		void this.close().catch(() => {});
	}

	close(): Promise<void> {
		return this.file.close();
	}
}

function writerOf(writer: FileWriter | undefined): FileWriter {
	if (!writer) {
		throw new Error("This file is not open for writing.");
	}
	return writer;
}

/** Links have been resolved. Fails at once if the path is a pipe or a device. */
async function openToWrite(path: string): Promise<fs.FileHandle> {
	const { O_WRONLY, O_CREAT, O_TRUNC, O_NONBLOCK = 0, O_NOFOLLOW = 0 } = constants;
	const file = await fs.open(path, O_WRONLY | O_CREAT | O_TRUNC | O_NONBLOCK | O_NOFOLLOW, 0o666);
	if (!(await file.stat()).isFile()) {
		await file.close();
		throw noFile(path);
	}
	return file;
}

export const files: HandlersOf<"files"> = {
	"files.read": ({ window: { fileAccess } }, path) => readFile(fileAccess, path),
	"files.readText": async ({ window: { fileAccess } }, path) => {
		await fileAccess.mayRead(path);
		return readRegularText(path);
	},
	"files.readMany": ({ window: { fileAccess } }, paths) => readMany(fileAccess, paths),
	"files.write": async ({ window: { fileAccess } }, path, content, mode, flush) =>
		writeFile(await fileAccess.resolveToWrite(path), content, mode, flush),
	"files.flush": async ({ window: { fileAccess } }, paths) => {
		await flush(await Promise.all(paths.map((path) => fileAccess.resolveToChange(path))));
	},
	"files.claim": async ({ window: { fileAccess } }, path, content) =>
		fs.writeFile(await fileAccess.resolveToWrite(path), content, { flag: "wx" }).then(
			() => true,
			(error: NodeJS.ErrnoException) => {
				if (error.code === "EEXIST") {
					return false;
				}
				throw error;
			},
		),
	"files.exists": async ({ window: { fileAccess } }, path) =>
		!fileAccess.isElsewhere(path) &&
		fs.access(path, constants.F_OK).then(
			() => true,
			() => false,
		),
	"files.stat": async ({ window: { fileAccess } }, path) => (fileAccess.isElsewhere(path) ? null : fs.stat(path).then(toStat, () => null)),
	"files.getTags": async ({ window: { fileAccess } }, paths) => {
		// names of files are never empty
		const stats = await statAll(paths.map((path) => (fileAccess.isElsewhere(path) ? "" : path)));
		return stats.map((file) => (file.isFile() ? toFileTag(file) : null));
	},
	"files.list": async ({ window: { fileAccess } }, folder, limit) => {
		await fileAccess.mayRead(folder);
		const entries = await correctEntries(folder, (await fs.readdir(folder, { withFileTypes: true })).slice(0, limit));
		const leadsToFolder = ({ name }: FolderEntry) =>
			fs.stat(join(folder, name)).then(
				(stats) => stats.isDirectory(),
				() => false,
			);
		const links = entries.filter((entry) => entry.isSymbolicLink());
		const answers = await Promise.all(links.map(leadsToFolder));
		const linkedFolders = new Set(links.filter((_, index) => answers[index]));
		return entries.map((entry) => `${entry.isDirectory() || linkedFolders.has(entry) ? "+" : "-"}${entry.name}`).join("/");
	},
	"files.listTree": async ({ window: { fileAccess } }, folder, linkedFolders, shallowExtensions) => {
		await fileAccess.mayRead(folder);
		return listTree(
			folder,
			linkedFolders.filter((name) => !fileAccess.leadsOut(join(folder, name))),
			shallowExtensions,
			// Also reports the link.
			(linkedFolder) => fileAccess.leadsOut(linkedFolder),
		);
	},
	"files.listFolders": async ({ window: { fileAccess } }, folder, excludedExtensions) => {
		await fileAccess.mayRead(folder);
		return listFolders(folder, excludedExtensions);
	},
	"files.findHidden": async ({ window: { fileAccess } }, folder, extensions) => {
		// Unless it leads out of the project.
		const isOpen = await fileAccess.mayRead(folder).then(
			() => true,
			() => false,
		);
		return isOpen ? findHidden(folder, extensions) : [];
	},
	"files.createFolder": async ({ window: { fileAccess } }, path) => {
		const resolvedPath = await fileAccess.resolveToWrite(path);
		fileAccess.requireProject(resolvedPath);
		await fs.mkdir(resolvedPath, { recursive: true }).catch((error) => {
			// When creating parents as well, Node reports a read-only disk as a missing folder.
			return error.code === "ENOENT" ? fs.mkdir(resolvedPath) : Promise.reject(error);
		});
	},
	"files.copy": ({ window: { fileAccess } }, from, to) => copy(fileAccess, from, to),
	"files.move": async ({ window: { fileAccess } }, from, to) =>
		move(await fileAccess.resolveToChange(from), await fileAccess.resolveToChange(to)),
	"files.rename": async ({ window: { fileAccess } }, from, to, seen) => {
		const [source, target] = [await fileAccess.resolveToChange(from), await fileAccess.resolveToChange(to)];
		return patiently(async () => {
			if (seen && !(await isAsSeen(seen.path === from ? source : target, seen.info))) {
				return false;
			}
			await fs.rename(source, target);
			return true;
		});
	},
	"files.link": async ({ window: { fileAccess } }, from, to) => {
		await fileAccess.mayRead(from);
		const path = await fileAccess.resolveToChange(to);
		await fs.link(from, path).catch(async () => copyContent(await requireRegularFile(from), path));
	},
	"files.remove": async ({ window: { fileAccess } }, path) => {
		const entry = await fileAccess.resolveToChange(path);
		await patiently(() => fs.unlink(entry));
	},
	"files.removeTree": ({ window: { fileAccess } }, path, root) => removeTree(fileAccess, path, root),
	"files.glob": (_, patterns, options) => findByPattern(patterns, options),
	"files.realPath": async (_, path) => slashes(composePath(await realPath(path))),
	"files.openWrite": async ({ page, window: { fileAccess } }, id, path) => {
		page.own(id, new FileWriter(await openToWrite(await fileAccess.resolveToWrite(path))));
	},
	"files.writeChunk": ({ page }, id, chunk) => writerOf(page.find(FileWriter, id)).write(chunk),
	"files.closeWrite": async ({ page }, id) => {
		const writer = writerOf(page.find(FileWriter, id));
		page.release(FileWriter, id);
		await writer.close();
	},
};
