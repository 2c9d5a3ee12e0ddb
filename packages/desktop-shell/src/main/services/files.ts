import { randomUUID } from "node:crypto";
import { constants, type Dirent, promises as fs, type Stats } from "node:fs";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { largeFile } from "../../addresses.ts";
import type { FileStat, LargeFile } from "../../messages.ts";
import { isBelow, realPath, slashes, type Territory } from "../territory.ts";
import type { PageResource } from "../windows/page.ts";
import { flush } from "./flush.ts";
import { findByPattern } from "./glob.ts";
import type { HandlersOf } from "./handlers.ts";
import { listFolders } from "./list-folders.ts";
import { listTree } from "./list-tree.ts";
import { takeQuickSteps } from "./quick-steps.ts";
import { noFile, readRegularFile, readRegularText, readSmallFileNow, requireRegularFile } from "./regular-file.ts";
import { copyFile, writeFile } from "./write-file.ts";

/** Is read while the others wait. */
const smallFile = 256 * 1024;
const filesAtOnce = 16;

export const toStat = (stats: Stats): FileStat => ({
	isFolder: stats.isDirectory(),
	isFile: stats.isFile(),
	size: stats.size,
	modified: stats.mtimeMs,
	isReadOnly: (stats.mode & 0o222) === 0,
});

async function readFile(territory: Territory, path: string): Promise<Uint8Array | LargeFile> {
	await territory.mayRead(path);
	return readRegularFile(path, largeFile);
}

type Content = Uint8Array | LargeFile | Error;

/** Where a folder is known to be open, only a file that is a link needs another look. */
async function readMany(territory: Territory, paths: string[]): Promise<Content[]> {
	const { O_NOFOLLOW } = constants;
	const folders = [...new Set(paths.map((path) => dirname(path)))];
	const areOpen = await Promise.all(folders.map((folder) => territory.isOpenFolder(folder).catch(() => false)));
	const open = new Set(O_NOFOLLOW ? folders.filter((_, index) => areOpen[index]) : []);
	const readNow = (path: string): Content | undefined => {
		try {
			return open.has(dirname(path)) ? readSmallFileNow(path, smallFile, O_NOFOLLOW) : undefined;
		} catch (error) {
			return (error as NodeJS.ErrnoException).code === "ELOOP" ? undefined : (error as Error);
		}
	};
	return takeQuickSteps(paths, filesAtOnce, readNow, (path): Promise<Content> => readFile(territory, path).catch((error: Error) => error));
}

async function removeTree(territory: Territory, path: string, root: string): Promise<void> {
	if (!path || !root || !isAbsolute(path) || !isAbsolute(root)) {
		throw new Error(`"${path}" is not removed: it needs an absolute path below a root.`);
	}
	// The folder itself may be a link; then the link goes, not what it leads to.
	if (!isBelow(await realPath(root), join(await realPath(dirname(path)), basename(path)))) {
		throw new Error(`${path} is not removed: it does not lie inside ${root}.`);
	}
	await fs.rm(await territory.placeToChange(path), { recursive: true, force: true });
}

/** Overwrites. A link is copied as a link; what is no file has nothing to copy. */
async function copy(territory: Territory, from: string, to: string): Promise<void> {
	if (!(await fs.stat(from)).isDirectory()) {
		await requireRegularFile(from);
	}
	await territory.mayRead(from);
	await ((await fs.lstat(from)).isFile() ? copyFile(from, await territory.placeToWrite(to)) : copyTree(territory, from, to));
}

async function copyTree(territory: Territory, from: string, to: string): Promise<void> {
	const closed = new Map<string, number>();
	const leadingOut = new Map<string, string>();
	await fs.cp(from, to, {
		recursive: true,
		force: true,
		// Those that lead to neighbours lead to their copies then.
		verbatimSymlinks: true,
		filter: async (source, target) => {
			// The target's folders and files may be links as well.
			await territory.placeToWrite(target);
			const stats = await fs.lstat(source);
			if (stats.isDirectory() && !(stats.mode & constants.S_IWUSR)) {
				closed.set(target, stats.mode | constants.S_IWUSR);
			}
			if (stats.isSymbolicLink()) {
				const place = resolve(dirname(source), await fs.readlink(source));
				if (place !== from && !isBelow(from, place)) {
					leadingOut.set(target, place);
				}
			}
			return stats.isFile() || stats.isDirectory() || stats.isSymbolicLink();
		},
	});
	// Those of a read-only disk, for one: in the copy the user can rename and remove what they hold.
	await Promise.all([...closed].map(([folder, mode]) => fs.chmod(folder, mode)));
	// "../wood.png" would be another file there, or none.
	for (const [link, place] of leadingOut) {
		await fs.unlink(link);
		await fs.symlink(place, link);
	}
}

/** Where small letters and capitals count as the same, an entry that gets others is in its own way. */
async function isSameEntry(from: string, to: string): Promise<boolean> {
	const [moved, found] = await Promise.all([fs.lstat(from), fs.lstat(to)]);
	return from.toLowerCase() === to.toLowerCase() && moved.ino === found.ino && moved.dev === found.dev;
}

async function requireFree(from: string, to: string): Promise<void> {
	if ((await fs.lstat(to).catch(() => undefined)) && !(await isSameEntry(from, to))) {
		throw Object.assign(new Error(`${to} exists already; ${from} was not moved.`), { code: "EEXIST" });
	}
}

/** The folder has its name only when all of it is there: a full disk would leave half a copy in the way of the next try. */
async function moveToOtherDisk(from: string, to: string): Promise<void> {
	const draft = join(dirname(to), `.${randomUUID()}.tmp`);
	try {
		await fs.cp(from, draft, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
		await requireFree(from, to);
		await fs.rename(draft, to);
	} catch (error) {
		await fs.rm(draft, { recursive: true, force: true });
		throw error;
	}
	await fs.rm(from, { recursive: true });
}

async function move(from: string, to: string): Promise<void> {
	await requireFree(from, to);
	try {
		await fs.rename(from, to);
	} catch (error) {
		if ((error as NodeJS.ErrnoException).code !== "EXDEV") {
			throw error;
		}
		await moveToOtherDisk(from, to);
	}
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

/** Links have been followed; a pipe or device in the file's place is refused at once. */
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
	"files.read": ({ window: { territory } }, path) => readFile(territory, path),
	"files.readText": async ({ window: { territory } }, path) => {
		await territory.mayRead(path);
		return readRegularText(path);
	},
	"files.readMany": ({ window: { territory } }, paths) => readMany(territory, paths),
	"files.write": async ({ window: { territory } }, path, content, mode, flush) =>
		writeFile(await territory.placeToWrite(path), content, mode, flush),
	"files.flush": async ({ window: { territory } }, paths) => {
		await flush(await Promise.all(paths.map((path) => territory.placeToChange(path))));
	},
	"files.claim": async ({ window: { territory } }, path, content) =>
		fs.writeFile(await territory.placeToWrite(path), content, { flag: "wx" }).then(
			() => true,
			(error: NodeJS.ErrnoException) => {
				if (error.code === "EEXIST") {
					return false;
				}
				throw error;
			},
		),
	"files.exists": async ({ window: { territory } }, path) =>
		!territory.isElsewhere(path) &&
		fs.access(path, constants.F_OK).then(
			() => true,
			() => false,
		),
	"files.stat": async ({ window: { territory } }, path) => (territory.isElsewhere(path) ? null : fs.stat(path).then(toStat, () => null)),
	"files.list": async ({ window: { territory } }, folder, most) => {
		await territory.mayRead(folder);
		const entries = (await fs.readdir(folder, { withFileTypes: true })).slice(0, most);
		const leadsToFolder = ({ name }: Dirent) =>
			fs.stat(join(folder, name)).then(
				(stats) => stats.isDirectory(),
				() => false,
			);
		const links = entries.filter((entry) => entry.isSymbolicLink());
		const answers = await Promise.all(links.map(leadsToFolder));
		const linkedFolders = new Set(links.filter((_, index) => answers[index]));
		return entries.map((entry) => `${entry.isDirectory() || linkedFolders.has(entry) ? "+" : "-"}${entry.name}`).join("/");
	},
	"files.listTree": async ({ window: { territory } }, folder, linkedFolders) => {
		await territory.mayRead(folder);
		return listTree(
			folder,
			linkedFolders.filter((name) => !territory.isWayOut(join(folder, name))),
			// Names the link.
			(linkedFolder) => territory.isWayOut(linkedFolder),
		);
	},
	"files.listFolders": async ({ window: { territory } }, folder, closedEndings) => {
		await territory.mayRead(folder);
		return listFolders(folder, closedEndings);
	},
	"files.createFolder": async ({ window: { territory } }, path) => {
		const place = await territory.placeToWrite(path);
		await fs.mkdir(place, { recursive: true }).catch((error) => {
			// With parents, a disk that can only be read is reported as a missing folder.
			return error.code === "ENOENT" ? fs.mkdir(place) : Promise.reject(error);
		});
	},
	"files.copy": ({ window: { territory } }, from, to) => copy(territory, from, to),
	"files.move": async ({ window: { territory } }, from, to) => move(await territory.placeToChange(from), await territory.placeToChange(to)),
	"files.rename": async ({ window: { territory } }, from, to) =>
		fs.rename(await territory.placeToChange(from), await territory.placeToChange(to)),
	"files.link": async ({ window: { territory } }, from, to) => {
		await territory.mayRead(from);
		const place = await territory.placeToChange(to);
		await fs.link(from, place).catch(async () => fs.copyFile(await requireRegularFile(from), place, constants.COPYFILE_EXCL));
	},
	"files.remove": async ({ window: { territory } }, path) => fs.unlink(await territory.placeToChange(path)),
	"files.removeTree": ({ window: { territory } }, path, root) => removeTree(territory, path, root),
	"files.glob": (_, patterns, options) => findByPattern(patterns, options),
	"files.realPath": async (_, path) => slashes(await realPath(path)),
	"files.openWrite": async ({ page, window: { territory } }, id, path) => {
		page.own(id, new FileWriter(await openToWrite(await territory.placeToWrite(path))));
	},
	"files.writeChunk": ({ page }, id, chunk) => writerOf(page.find(FileWriter, id)).write(chunk),
	"files.closeWrite": async ({ page }, id) => {
		const writer = writerOf(page.find(FileWriter, id));
		page.release(FileWriter, id);
		await writer.close();
	},
};
