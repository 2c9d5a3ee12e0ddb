import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** Holds the built "main" and "pages". */
export const buildFolder = dirname(dirname(fileURLToPath(import.meta.url))).replaceAll("\\", "/");

/** The application's own folder: the nearest one above the build that holds its package file. */
export const applicationFolder = findPackage(buildFolder);

function findPackage(folder: string): string {
	return existsSync(join(folder, "package.json")) || dirname(folder) === folder ? folder : findPackage(dirname(folder));
}
