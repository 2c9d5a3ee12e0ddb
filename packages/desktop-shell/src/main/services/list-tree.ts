import { promises as fs, stat } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { FileTree } from "../../messages.ts";

const statFile = promisify(stat);

/** Every ordinary file below a folder. What a page compares with it may have changed a moment ago: nothing is remembered. */
export async function listTree(root: string, linkedFolders: readonly string[]): Promise<FileTree> {
	const names: string[] = [];
	const facts: number[] = [];
	const listFolder = async (folder: string): Promise<void> => {
		const entries = await fs.readdir(join(root, folder), { withFileTypes: true });
		const visible = entries.filter(({ name }) => !name.startsWith("."));
		await Promise.all(
			visible.map(async (entry) => {
				const name = folder + entry.name;
				if (entry.isDirectory()) {
					return listFolder(`${name}/`);
				}
				// Gone since the folder was read, or a link to nothing.
				const stats = await statFile(join(root, name)).catch(() => undefined);
				if (stats?.isFile()) {
					names.push(name);
					facts.push(stats.size, stats.mtimeMs);
				} else if (stats?.isDirectory() && linkedFolders.includes(name)) {
					return listFolder(`${name}/`);
				}
			}),
		);
	};
	await listFolder("");
	return { names: names.map((name) => `${name}\0`).join(""), facts: Float64Array.from(facts) };
}
