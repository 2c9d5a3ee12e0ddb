import { close, closeSync, constants, promises as fs, fstat, fstatSync, open, openSync, read, readSync } from "node:fs";
import { promisify } from "node:util";

// Scenes have thousands of small files; Node's file handles would take three times as long for them.
const openFile = promisify(open);
const statFile = promisify(fstat);
const readInto = promisify(read);
const closeFile = promisify(close);

// A pipe would otherwise hold one of the few threads that read files until somebody writes to it, and all windows with it.
const flags = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

export const noFile = (path: string) => Object.assign(new Error(`${path} is not a regular file.`), { code: "EINVAL" });

/** For those who open a file by its name themselves: fails for pipes, devices and folders. */
export async function requireRegularFile(path: string): Promise<string> {
	if (!(await fs.stat(path)).isFile()) {
		throw noFile(path);
	}
	return path;
}

/** As many bytes as the file had when it was opened: some files of the system have no end. Above `limit` only their number. */
export async function readRegularFile(path: string, limit = Number.POSITIVE_INFINITY, linkFlag = 0): Promise<Buffer | { large: number }> {
	const file = await openFile(path, flags | linkFlag);
	try {
		const stats = await statFile(file);
		if (!stats.isFile()) {
			throw noFile(path);
		}
		if (stats.size > limit) {
			return { large: stats.size };
		}
		const bytes = Buffer.allocUnsafeSlow(stats.size);
		let length = 0;
		while (length < bytes.length) {
			const { bytesRead } = await readInto(file, bytes, length, bytes.length - length, length);
			if (bytesRead === 0) {
				break;
			}
			length += bytesRead;
		}
		return bytes.subarray(0, length);
	} finally {
		await closeFile(file);
	}
}

/** The same, while everybody waits. Nothing for a file above `limit`. */
export function readSmallFileNow(path: string, limit: number, linkFlag: number): Buffer | undefined {
	const file = openSync(path, flags | linkFlag);
	try {
		const stats = fstatSync(file);
		if (!stats.isFile()) {
			throw noFile(path);
		}
		if (stats.size > limit) {
			return undefined;
		}
		const bytes = Buffer.allocUnsafeSlow(stats.size);
		return bytes.subarray(0, readSync(file, bytes, 0, bytes.length, 0));
	} finally {
		closeSync(file);
	}
}

export async function readRegularText(path: string): Promise<string> {
	return ((await readRegularFile(path)) as Buffer).toString("utf8");
}
