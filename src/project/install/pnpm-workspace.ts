import { files, paths } from "desktop-shell/page";

const fileName = "pnpm-workspace.yaml";

/**
 * Where pnpm reads its version overrides; it ignores those of the manifest by now. A project within a larger workspace gets no
 * file of its own, which would take it out of that workspace.
 */
export async function pointPnpmWorkspace(projectFolder: string, overrides: Record<string, string>): Promise<void> {
	const path = paths.join(projectFolder, fileName);
	const isThere = await files.exists(path);
	if (!isThere && (await isInWorkspace(projectFolder))) {
		return;
	}
	// Older versions refuse a workspace that names no packages.
	const text = isThere ? await files.readText(path) : 'packages:\n  - "."\n';
	const changed = setOverrides(text, overrides);
	if (changed === undefined) {
		throw new Error(`The "overrides" in ${path} can't be read. Write each of them on a line of its own.`);
	}
	if (!isThere || changed !== text) {
		await files.write(path, changed);
	}
}

async function isInWorkspace(projectFolder: string): Promise<boolean> {
	const folder = paths.dirname(projectFolder);
	return folder !== projectFolder && ((await files.exists(paths.join(folder, fileName))) || isInWorkspace(folder));
}

/** Changes only these entries, since the file is the user's. Undefined when it is formatted in a way that can't be edited safely. */
function setOverrides(text: string, overrides: Record<string, string>): string | undefined {
	const lines = text.trimEnd().split(/\r?\n/);
	let start = lines.findIndex((line) => /^["']?overrides["']?\s*:/.test(line));
	if (start < 0) {
		start = lines.push("overrides:") - 1;
	} else if (!/:\s*(#.*)?$/.test(lines[start]!)) {
		return undefined;
	}
	const next = lines.findIndex((line, index) => index > start && /^[^\s#]/.test(line));
	const end = next < 0 ? lines.length : next;
	const entries = lines.slice(start + 1, end);
	const indent = entries.map((line) => /^(\s+)[^\s#]/.exec(line)?.[1]).find(Boolean) ?? "  ";
	const others = entries.filter((line) => !Object.hasOwn(overrides, /^\s+(["']?)([^"']+?)\1\s*:/.exec(line)?.[2] ?? ""));
	const own = Object.entries(overrides).map(([name, specifier]) => `${indent}${JSON.stringify(name)}: ${JSON.stringify(specifier)}`);
	const changed = [...lines.slice(0, start + 1), ...own, ...others, ...lines.slice(end)].join(text.includes("\r\n") ? "\r\n" : "\n");
	return changed + /\s*$/.exec(text)![0];
}
