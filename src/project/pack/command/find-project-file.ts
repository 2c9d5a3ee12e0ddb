import { readdir } from "node:fs/promises";

export async function findProjectFile(folder: string): Promise<string> {
	// The editor's own folder in the project has this ending for a name.
	const file = (await readdir(folder, { withFileTypes: true })).find((entry) => entry.isFile() && entry.name.endsWith(".kvleditor"));
	if (!file) {
		throw new Error(`${folder} holds no project.`);
	}
	return `${folder}/${file.name}`;
}
