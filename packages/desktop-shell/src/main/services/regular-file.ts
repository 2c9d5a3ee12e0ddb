import { close, closeSync, constants, promises as fs, fstat, fstatSync, open, openSync, read, readSync } from "node:fs";
import { promisify } from "node:util";

// Scenes have thousands of small files, for which Node's file handles would take three times as long.
const openFile = promisify(open);
const statFile = promisify(fstat);
const readInto = promisify(read);
const closeFile = promisify(close);

// Opening a pipe would otherwise block one of the few threads that read files until another program writes to it, and so all
// windows.
const flags = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

export const noFile = (path: string) => Object.assign(new Error(`${path} is not a regular file.`), { code: "EINVAL" });

/** For callers that open a file by its path themselves. Fails for pipes, devices and folders. */
export async function requireRegularFile(path: string): Promise<string> {
	if (!(await fs.stat(path)).isFile()) {
		throw noFile(path);
	}
	return path;
}

/**
 * Reads as many bytes as the file had when it was opened, because some system files never end. For a file above `limit`, only
 * returns its size.
 */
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

/** The same, synchronously. Undefined for a file above `limit`. */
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
