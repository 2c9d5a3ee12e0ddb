import { chmodSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isPrivateFolder } from "desktop-shell/main";

/** In the system's temporary folder, where other accounts can write, too. They could replace what the agent runs. */
const parentName = "korvale-editor-assistant";

/** The beginning of a new folder's path. */
function getPrefix(): string {
	const parent = join(tmpdir(), parentName);
	try {
		mkdirSync(parent, { recursive: true, mode: 0o700 });
		if (isPrivateFolder(parent)) {
			chmodSync(parent, 0o700);
			return `${parent}/`;
		}
	} catch {
		// Another account has created something else there.
	}
	return `${parent}-`;
}

/** A folder that only this user can read. Its name contains the id of this process. */
export const createSessionFolder = (): string => mkdtempSync(`${getPrefix()}${process.pid}-`);

export function writePrivateFiles(folder: string, files: Record<string, unknown>): void {
	for (const [name, content] of Object.entries(files)) {
		writeFileSync(join(folder, name), `${JSON.stringify(content, null, "\t")}\n`, { mode: 0o600 });
	}
}

export const removeSessionFolder = (folder: string): void => rmSync(folder, { recursive: true, force: true });

/** A process of another user can't be ours: its id has been reused. */
export function isRunning(pid: number): boolean {
	try {
		return process.kill(pid, 0);
	} catch {
		return false;
	}
}

/** At the start, removes the folders of applications that were killed. They contain tokens that are no longer valid. */
export function sweepSessionFolders(): void {
	const parent = join(tmpdir(), parentName);
	const sweep = (folder: string, prefix: string) => {
		for (const name of readdirSync(folder)) {
			const owner = name.startsWith(prefix) ? Number.parseInt(name.slice(prefix.length), 10) : 0;
			if (owner > 0 && (owner === process.pid || !isRunning(owner)) && isPrivateFolder(join(folder, name))) {
				removeSessionFolder(join(folder, name));
			}
		}
	};
	for (const [folder, prefix] of [
		[parent, ""],
		[tmpdir(), `${parentName}-`],
	] as const) {
		try {
			sweep(folder, prefix);
		} catch {
			// The folder doesn't exist, or belongs to another user.
		}
	}
}
