import { close, constants, promises as fs, fstat, open, readFile as readOpenFile, type Stats } from "node:fs";
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import { promisify } from "node:util";
import { largeFile } from "../../addresses.ts";
import type { FileStat, LargeFile } from "../../messages.ts";
import type { PageResource } from "../windows/page.ts";
import { findByPattern } from "./glob.ts";
import type { HandlersOf } from "./handlers.ts";
import { listTree } from "./list-tree.ts";
import { writeFile } from "./write-file.ts";

export const toStat = (stats: Stats): FileStat => ({
	isFolder: stats.isDirectory(),
	isFile: stats.isFile(),
	size: stats.size,
	modified: stats.mtimeMs,
	isReadOnly: (stats.mode & 0o222) === 0,
});

// Scenes have thousands of small files; Node's file handles would take three times as long for them.
const openFile = promisify(open);
const statFile = promisify(fstat);
const readWhole = promisify(readOpenFile);
const closeFile = promisify(close);

/** Opening a pipe would wait for whoever writes into it. */
const withoutWaiting = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** Devices and pipes may have no end, and would hold up everybody else's files. */
async function readRegularFile<T>(path: string, read: (file: number, size: number) => Promise<T>): Promise<T> {
	const file = await openFile(path, withoutWaiting);
	try {
		const stats = await statFile(file);
		if (!stats.isFile() && !stats.isDirectory()) {
			throw Object.assign(new Error(`${path} is no ordinary file.`), { code: "EINVAL" });
		}
		return await read(file, stats.size);
	} finally {
		await closeFile(file);
	}
}

const readFile = (path: string): Promise<Uint8Array | LargeFile> =>
	readRegularFile(path, async (file, size) => (size > largeFile ? { large: size } : readWhole(file)));

/** Few at once: more would only wait in the queue of the file system's threads, with their files open. */
async function readMany(paths: string[]): Promise<(Uint8Array | LargeFile | Error)[]> {
	const results: (Uint8Array | LargeFile | Error)[] = new Array(paths.length);
	let next = 0;
	const worker = async () => {
		while (next < paths.length) {
			const index = next++;
			results[index] = await readFile(paths[index]!).catch((error: Error) => error);
		}
	};
	await Promise.all(Array.from({ length: 16 }, worker));
	return results;
}

/** The links of the nearest parent that exists are followed; what does not exist yet is appended. */
export async function realPath(path: string): Promise<string> {
	try {
		return await fs.realpath(path);
	} catch (error) {
		const parent = dirname(path);
		if ((error as NodeJS.ErrnoException).code !== "ENOENT" || parent === path) {
			throw error;
		}
		return join(await realPath(parent), basename(path));
	}
}

async function removeTree(path: string, root: string): Promise<void> {
	if (!path || !root || !isAbsolute(path) || !isAbsolute(root)) {
		throw new Error(`"${path}" is not removed: it needs an absolute path below a root.`);
	}
	// The folder itself may be a link; then the link goes, not what it leads to.
	const inside = relative(await realPath(root), join(await realPath(dirname(path)), basename(path)));
	if (inside === "" || inside === ".." || inside.startsWith(`..${sep}`) || isAbsolute(inside)) {
		throw new Error(`${path} is not removed: it does not lie inside ${root}.`);
	}
	await fs.rm(path, { recursive: true, force: true });
}

async function move(from: string, to: string): Promise<void> {
	if (await fs.lstat(to).catch(() => undefined)) {
		throw Object.assign(new Error(`${to} exists already; ${from} was not moved.`), { code: "EEXIST" });
	}
	try {
		await fs.rename(from, to);
	} catch (error) {
		if ((error as NodeJS.ErrnoException).code !== "EXDEV") {
			throw error;
		}
		await fs.cp(from, to, { recursive: true, errorOnExist: true, force: false, preserveTimestamps: true, verbatimSymlinks: true });
		await fs.rm(from, { recursive: true });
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

export const files: HandlersOf<"files"> = {
	"files.read": (_, path) => readFile(path),
	"files.readText": (_, path) => readRegularFile(path, async (file) => (await readWhole(file)).toString("utf8")),
	"files.readMany": (_, paths) => readMany(paths),
	"files.write": (_, path, content, mode) => writeFile(path, content, mode),
	"files.exists": (_, path) =>
		fs.access(path, constants.F_OK).then(
			() => true,
			() => false,
		),
	"files.stat": (_, path) => fs.stat(path).then(toStat, () => null),
	"files.list": async (_, folder) => {
		const entries = await fs.readdir(folder, { withFileTypes: true });
		return Promise.all(
			entries.map(async (entry) => ({
				name: entry.name,
				isFolder: entry.isSymbolicLink()
					? await fs.stat(join(folder, entry.name)).then(
							(stats) => stats.isDirectory(),
							() => false,
						)
					: entry.isDirectory(),
			})),
		);
	},
	"files.listTree": (_, folder, linkedFolders) => listTree(folder, linkedFolders),
	"files.createFolder": async (_, path) => {
		await fs.mkdir(path, { recursive: true });
	},
	"files.copy": (_, from, to) => fs.cp(from, to, { recursive: true, force: true }),
	"files.move": (_, from, to) => move(from, to),
	"files.rename": (_, from, to) => fs.rename(from, to),
	"files.link": (_, from, to) => fs.link(from, to).catch(() => fs.copyFile(from, to, constants.COPYFILE_EXCL)),
	"files.remove": (_, path) => fs.unlink(path),
	"files.removeTree": (_, path, root) => removeTree(path, root),
	"files.glob": (_, patterns, options) => findByPattern(patterns, options),
	"files.realPath": (_, path) => realPath(path),
	"files.openWrite": async ({ page }, id, path) => {
		page.own(id, new FileWriter(await fs.open(path, "w")));
	},
	"files.writeChunk": ({ page }, id, chunk) => writerOf(page.find(FileWriter, id)).write(chunk),
	"files.closeWrite": async ({ page }, id) => {
		const writer = writerOf(page.find(FileWriter, id));
		page.release(FileWriter, id);
		await writer.close();
	},
};
