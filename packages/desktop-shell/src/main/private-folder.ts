import { lstatSync } from "node:fs";

/**
 * Whether a folder belongs to this user and nobody else can write to it. In the folders for temporary files, another account could have
 * created it.
 */
export function isPrivateFolder(folder: string): boolean {
	const status = lstatSync(folder);
	// Windows has a temporary folder for each account.
	return status.isDirectory() && (!process.getuid || (status.uid === process.getuid() && (status.mode & 0o022) === 0));
}
