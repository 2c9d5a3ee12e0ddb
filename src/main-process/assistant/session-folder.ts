import { chmodSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";

const parentName = "korvale-editor-assistant";

/** The usual parent, unless another account made it or can write there: it could swap what the agent runs. */
function findParent(): string {
	const parent = join(tmpdir(), parentName);
	mkdirSync(parent, { recursive: true, mode: 0o700 });
	if (process.platform === "win32") {
		return parent;
	}
	const { uid, mode } = lstatSync(parent);
	const isOwn = lstatSync(parent).isDirectory() && uid === userInfo().uid;
	if (isOwn && (mode & 0o022) !== 0) {
		chmodSync(parent, 0o700);
	}
	return isOwn ? parent : mkdtempSync(join(tmpdir(), `${parentName}-`));
}

/** A folder that only this user can read. Its name tells which process made it. */
export function createSessionFolder(): string {
	return mkdtempSync(join(findParent(), `${process.pid}-`));
}

export function writePrivateFiles(folder: string, files: Record<string, unknown>): void {
	for (const [name, content] of Object.entries(files)) {
		writeFileSync(join(folder, name), `${JSON.stringify(content, null, "\t")}\n`, { mode: 0o600 });
	}
}

export const removeSessionFolder = (folder: string): void => rmSync(folder, { recursive: true, force: true });

export function isRunning(pid: number): boolean {
	try {
		process.kill(pid, 0);
		return true;
	} catch (error) {
		return (error as NodeJS.ErrnoException).code === "EPERM";
	}
}

/** What a killed application has left behind holds tokens that nobody listens for any more. */
export function sweepSessionFolders(): void {
	const parent = join(tmpdir(), parentName);
	try {
		for (const name of readdirSync(parent)) {
			const pid = Number.parseInt(name, 10);
			if (!(pid > 0 && isRunning(pid))) {
				removeSessionFolder(join(parent, name));
			}
		}
	} catch {
		// There is none, or it is somebody else's.
	}
}
