import { files, paths } from "desktop-shell/page";

export async function findProjectFile(folder: string): Promise<string> {
	// The editor's own folder in the project has this extension for a name.
	const file = (await files.list(folder)).find(({ name, isFolder }) => !isFolder && name.endsWith(".kvleditor"));
	if (!file) {
		throw new Error(`${folder} holds no project.`);
	}
	return paths.join(folder, file.name);
}
