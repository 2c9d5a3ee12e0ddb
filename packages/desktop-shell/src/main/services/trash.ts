import { promises as fs } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join, relative, resolve } from "node:path";
import type { ProcessReaper } from "../process-reaper.ts";
import { Child } from "./child.ts";
import { isRestricted, powerShellCommand } from "./dialog-programs.ts";

const userId = () => process.getuid?.() ?? 0;

const deviceOf = async (path: string) => (await fs.lstat(path)).dev;

/** The highest folder on the same disk. */
async function findMountPoint(path: string): Promise<string> {
	const device = await deviceOf(path);
	let folder = path;
	while (dirname(folder) !== folder && (await deviceOf(dirname(folder))) === device) {
		folder = dirname(folder);
	}
	return folder;
}

/** The trash folder of a disk: the shared one, if an administrator has created it, else the user's own. */
async function prepareTrashOfDisk(top: string): Promise<string> {
	const shared = await fs.lstat(join(top, ".Trash")).catch(() => undefined);
	const isSafe = shared?.isDirectory() && (shared.mode & 0o1000) !== 0;
	const folder = isSafe ? join(top, ".Trash", String(userId())) : join(top, `.Trash-${userId()}`);
	for (const path of foldersOf(folder)) {
		await fs.mkdir(path, { recursive: true, mode: 0o700 });
		// The disk may belong to a stranger: if the trash were a link, files would be moved to any folder of the user.
		if (!(await fs.lstat(path)).isDirectory()) {
			throw new Error(`${path} is a link.`);
		}
	}
	return folder;
}

const foldersOf = (trash: string) => [trash, join(trash, "files"), join(trash, "info")];

async function moveAcrossDisks(from: string, to: string): Promise<void> {
	try {
		await fs.rename(from, to);
	} catch (error) {
		if ((error as NodeJS.ErrnoException).code !== "EXDEV") {
			throw error;
		}
		await fs.cp(from, to, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
		await fs.rm(from, { recursive: true });
	}
}

const twoDigits = (value: number) => String(value).padStart(2, "0");

function localTime(date: Date): string {
	const day = [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join("-");
	return `${day}T${[date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(":")}`;
}

const encodePath = (path: string) => path.split("/").map(encodeURIComponent).join("/");

/** Reserves a free name by writing its info file first, as the freedesktop.org specification requires. */
async function claimName(trash: string, name: string, originalPath: string): Promise<string> {
	const record = `[Trash Info]\nPath=${encodePath(originalPath)}\nDeletionDate=${localTime(new Date())}\n`;
	for (let number = 1; ; number++) {
		const candidate = number === 1 ? name : `${name}.${number}`;
		try {
			await fs.writeFile(join(trash, "info", `${candidate}.trashinfo`), record, { flag: "wx", mode: 0o600 });
			return candidate;
		} catch (error) {
			if ((error as NodeJS.ErrnoException).code !== "EEXIST") {
				throw error;
			}
		}
	}
}

/** The trash for an item, and the folder to which the path in its info file is relative. */
async function chooseTrash(item: string): Promise<{ trash: string; top: string }> {
	const home = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "Trash");
	for (const path of foldersOf(home)) {
		await fs.mkdir(path, { recursive: true, mode: 0o700 });
	}
	if ((await deviceOf(item)) !== (await deviceOf(home))) {
		const top = await findMountPoint(dirname(item));
		// If the user can't write to the top folder of a disk, the item is copied to the trash in the home folder.
		const trash = await prepareTrashOfDisk(top).catch(() => undefined);
		if (trash) {
			return { trash, top };
		}
	}
	return { trash: home, top: "" };
}

async function trashOnLinux(path: string): Promise<void> {
	const item = resolve(path);
	const { trash, top } = await chooseTrash(item);
	const name = await claimName(trash, basename(item), top ? relative(top, item) : item);
	try {
		await moveAcrossDisks(item, join(trash, "files", name));
	} catch (error) {
		await fs.rm(join(trash, "info", `${name}.trashinfo`), { force: true });
		throw error;
	}
}

/** Offers "Put Back". But it follows links, and deletes at once on disks without a trash. */
const finderScript = 'on run argv\ntell application "Finder" to delete (POSIX file (item 1 of argv) as alias)\nend run';

const trashScript = `function run([path]) {
	ObjC.import("Foundation");
	const error = $();
	const url = $.NSURL.fileURLWithPathIsDirectory(path, false);
	if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(url, null, error)) {
		throw new Error(error.localizedDescription.js);
	}
}`;

async function trashOnMac(path: string, reaper: ProcessReaper): Promise<void> {
	const run = (...args: string[]) => trashWith(new Child(reaper, "/usr/bin/osascript", args), path);
	const status = await fs.lstat(path);
	const isAtHome = status.dev === (await deviceOf(homedir()));
	if (isAtHome && !status.isSymbolicLink()) {
		return run("-e", finderScript, path);
	}
	try {
		await run("-l", "JavaScript", "-e", trashScript, path);
	} catch (error) {
		if (isAtHome) {
			throw error;
		}
		const folder = await fs.mkdtemp(join(homedir(), ".trashed-"));
		try {
			const copy = join(folder, basename(path));
			await fs.cp(path, copy, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
			await trashOnMac(copy, reaper);
			await fs.rm(path, { recursive: true });
		} finally {
			await fs.rm(folder, { recursive: true, force: true });
		}
	}
}

const powerShellScript = `
Add-Type -AssemblyName Microsoft.VisualBasic
$code = 0
foreach ($path in $env:SHELL_TRASH_PATHS.Split('|')) {
	if (Test-Path -LiteralPath $path -PathType Container) { $kind = 'DeleteDirectory' } else { $kind = 'DeleteFile' }
	try {
		[Microsoft.VisualBasic.FileIO.FileSystem]::$kind($path, 'OnlyErrorDialogs', 'SendToRecycleBin')
	} catch {
		[Console]::Error.WriteLine($_.Exception.Message)
		$code = 1
	}
}
exit $code`;

/** A variable of the environment may have 32,767 characters, and a path usually 260. */
const trashedAtOnce = 100;

async function trashWith(child: Child, path: string): Promise<void> {
	const { code, stderr } = await child.result;
	if (isRestricted(code)) {
		throw new Error(`${path} could not be moved to the trash: the administrator of this computer restricts PowerShell.`);
	}
	if (code !== 0) {
		throw new Error(`${path} could not be moved to the trash: ${stderr.trim()}`);
	}
}

function trashOnWindows(paths: string[], reaper: ProcessReaper): Promise<void> {
	const env = { ...process.env, SHELL_TRASH_PATHS: paths.join("|").replaceAll("/", "\\") };
	const { program, args } = powerShellCommand(powerShellScript);
	return trashWith(new Child(reaper, program, args, { env }), paths.join(", "));
}

/** Moves files and folders to the system's trash. If one is refused, the others still go. Backslashes are only separators on Windows. */
export function trashItems(paths: string[], reaper: ProcessReaper): Promise<void>[] {
	if (process.platform === "win32") {
		// Each start of PowerShell takes a second.
		const groups = Array.from({ length: Math.ceil(paths.length / trashedAtOnce) }, (_, index) =>
			paths.slice(index * trashedAtOnce, (index + 1) * trashedAtOnce),
		);
		return groups.map((group) => trashOnWindows(group, reaper));
	}
	return paths.map((path) => (process.platform === "darwin" ? trashOnMac(path, reaper) : trashOnLinux(path)));
}
