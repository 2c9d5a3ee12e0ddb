import { readFileSync, statSync } from "node:fs";
import { dirname, isAbsolute, join } from "node:path";
import { exports as resolveExports } from "resolve.exports";
import { followLinksNow, slashes } from "../file-access.ts";

// Uses synchronous calls: a search only reads a dozen small files, and the page is blocked meanwhile.

interface Manifest {
	name: string;
	main?: string;
	exports?: unknown;
}

const extensions = ["", ".js", ".json", ".node", ".cjs"];

const statOf = (path: string) => statSync(path, { throwIfNoEntry: false });

const findFile = (path: string) => extensions.map((extension) => path + extension).find((file) => statOf(file)?.isFile());

/** Not cached, because packages may be updated. */
function readManifest(folder: string): Manifest | undefined {
	const file = join(folder, "package.json");
	// Reading a pipe would block the whole application.
	if (!statOf(file)?.isFile()) {
		return undefined;
	}
	try {
		return JSON.parse(readFileSync(file, "utf8"));
	} catch {
		return undefined;
	}
}

function findFileOrFolder(path: string): string | undefined {
	const file = findFile(path);
	if (file || !statOf(path)?.isDirectory()) {
		return file;
	}
	const main = readManifest(path)?.main;
	return (main && (findFile(join(path, main)) ?? findFile(join(path, main, "index")))) || findFile(join(path, "index"));
}

function findInPackage(folder: string, inside: string): string | undefined {
	const manifest = readManifest(folder);
	if (!manifest?.exports) {
		return findFileOrFolder(inside ? join(folder, inside) : folder);
	}
	// Throws for a path that the package doesn't export, as Node does.
	const found = resolveExports(manifest, inside ? `./${inside}` : ".", { unsafe: true, conditions: ["node", "require", "default"] });
	return found?.map((target) => join(folder, target)).find((file) => statOf(file)?.isFile());
}

/** The file that `require(request)` loads in the file or folder `from`; null when there is none. */
export function resolveModule(request: string, from: string): string | null {
	const start = statOf(from)?.isDirectory() ? from : dirname(from);
	let found: string | undefined;
	if (isAbsolute(request) || /^\.\.?(\/|$)/.test(request)) {
		found = findFileOrFolder(isAbsolute(request) ? request : join(start, request));
	} else {
		const [, name = "", inside = ""] = /^((?:@[^/]+\/)?[^/]+)\/?(.*)$/.exec(request) ?? [];
		for (let folder = start; !found && name; folder = dirname(folder)) {
			const path = join(folder, "node_modules", name);
			if (statOf(path)?.isDirectory()) {
				found = findInPackage(path, inside);
			}
			if (dirname(folder) === folder) {
				break;
			}
		}
	}
	// Links are resolved, so that a linked package is only loaded once.
	return found ? slashes(followLinksNow(found)) : null;
}
