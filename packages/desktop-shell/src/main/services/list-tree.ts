import { type Stats, stat, statSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { FileTree } from "../../messages.ts";
import { takeQuickSteps } from "./quick-steps.ts";
import { readFolder } from "./read-folder.ts";

const statFile = promisify(stat);
const filesAtOnce = 64;

/** For a file that was removed after its folder was read, and for a broken link. */
const nothing = { isFile: () => false, isDirectory: () => false, size: 0, mtimeMs: 0 };
type FileStats = Pick<Stats, keyof typeof nothing>;

function statNow(path: string): FileStats {
	try {
		return statSync(path, { throwIfNoEntry: false }) ?? nothing;
	} catch {
		return nothing;
	}
}

/** The state of thousands of files at once; undefined for missing ones. */
export const statAll = (paths: string[]) =>
	takeQuickSteps(paths, filesAtOnce, statNow, (path): Promise<FileStats> => statFile(path).catch(() => nothing));

/** Every regular file below a folder. Nothing is cached, because pages use this to find files that have just changed. */
export async function listTree(
	root: string,
	linkedFolders: readonly string[],
	shallowExtensions: readonly string[] = [],
	onLeftOut: (linkedFolder: string) => void = () => {},
): Promise<FileTree> {
	const names: string[] = [];
	const values: number[] = [];
	const unreadable: string[] = [];
	// In the order of the folders, which is always the same.
	const listFolder = async (folder: string): Promise<void> => {
		const found = await readFolder(join(root, folder)).catch((error) => {
			if (folder === "") {
				throw error;
			}
			unreadable.push(folder.slice(0, -1));
			return [];
		});
		const isShallow = shallowExtensions.some((extension) => folder.toLowerCase().endsWith(`${extension}/`));
		const entries = found.filter((entry) => !entry.name.startsWith(".") && !(isShallow && entry.isDirectory()));
		const others = entries.filter((entry) => !entry.isDirectory());
		const answers = await statAll(others.map(({ name }) => join(root, folder, name)));
		const stats = new Map(others.map((entry, index) => [entry, answers[index]]));
		for (const entry of entries) {
			const name = folder + entry.name;
			const found = stats.get(entry);
			if (entry.isDirectory() || (found?.isDirectory() && linkedFolders.includes(name))) {
				await listFolder(`${name}/`);
			} else if (found?.isFile()) {
				names.push(name);
				values.push(found.size, found.mtimeMs);
			} else if (found?.isDirectory()) {
				onLeftOut(join(root, name));
			}
		}
	};
	await listFolder("");
	return { names: names.join("//"), values: Float64Array.from(values), unreadable };
}
