import { readFileSync, realpathSync, statSync } from "node:fs";
import { dirname, isAbsolute, join } from "node:path";
import { exports as resolveExports } from "resolve.exports";

// Small synchronous reads: a search touches a dozen files, and blocks the page that asks.

interface Manifest {
	name: string;
	main?: string;
	exports?: unknown;
}

const extensions = ["", ".js", ".json", ".node", ".cjs"];

const statOf = (path: string) => statSync(path, { throwIfNoEntry: false });

const findFile = (path: string) => extensions.map((extension) => path + extension).find((file) => statOf(file)?.isFile());

/** Read afresh each time: a package may have been updated since. */
function readManifest(folder: string): Manifest | undefined {
	const file = join(folder, "package.json");
	// Reading a pipe would halt the whole application.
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
	// Throws for a path that the package does not offer; so does Node.
	const found = resolveExports(manifest, inside ? `./${inside}` : ".", { unsafe: true, conditions: ["node", "require", "default"] });
	return found?.map((target) => join(folder, target)).find((file) => statOf(file)?.isFile());
}

/** Where `require(request)` in the file or folder `from` leads; null when nowhere. */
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
	// One file, one instance: linked packages are known by where they really lie.
	return found ? realpathSync(found).replaceAll(process.platform === "win32" ? "\\" : "/", "/") : null;
}
