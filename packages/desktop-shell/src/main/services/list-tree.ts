import { promises as fs, stat } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { FileTree } from "../../messages.ts";

const statFile = promisify(stat);

type Found = [name: string, size: number, modified: number];

/** Every ordinary file below a folder. What a page compares with it may have changed a moment ago: nothing is remembered. */
export async function listTree(root: string, linkedFolders: readonly string[]): Promise<FileTree> {
	const listFolder = async (folder: string): Promise<Found[]> => {
		const entries = await fs.readdir(join(root, folder), { withFileTypes: true });
		const found = await Promise.all(
			entries.map(async (entry): Promise<Found[]> => {
				const name = folder + entry.name;
				if (entry.name.startsWith(".")) {
					return [];
				}
				if (entry.isDirectory()) {
					return listFolder(`${name}/`);
				}
				// Gone since the folder was read, or a link to nothing.
				const stats = await statFile(join(root, name)).catch(() => undefined);
				if (stats?.isDirectory() && linkedFolders.includes(name)) {
					return listFolder(`${name}/`);
				}
				return stats?.isFile() ? [[name, stats.size, stats.mtimeMs]] : [];
			}),
		);
		return found.flat();
	};
	// In the order of the folders, which is the same each time.
	const found = await listFolder("");
	return { names: found.map(([name]) => `${name}\0`).join(""), facts: Float64Array.from(found.flatMap(([, ...facts]) => facts)) };
}
