import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { parseEnv } from "node:util";

const mode = "development";

/** Later ones count more. */
const sources = [".env", ".env.local", `.env.${mode}`, `.env.${mode}.local`];

/** `$NAME`, `${NAME}` and `${NAME:-otherwise}`. After a backslash the sign stands for itself. */
const reference = /\\\$|\$(?:\{(\w+)(?::?-([^{}]*))?\}|([a-z_]\w*))/gi;

/** `import.meta.env`, as a game's own development server gives it: the other variables in those files are secrets. */
export function readGameEnvironment(projectFolder: string): Record<string, unknown> {
	const files = sources.map((name) => join(projectFolder, name)).filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
	const written: NodeJS.Dict<string> = Object.assign({}, ...files.map((path) => parseEnv(readFileSync(path, "utf8"))));
	const read = (name: string, readers: string[] = []): string => {
		// One that names itself would never end.
		const text = readers.includes(name) ? "" : (written[name] ?? "");
		const fill = (sign: string, inBraces?: string, otherwise = "", plain = "") =>
			sign === "\\$" ? "$" : read(inBraces ?? plain, [...readers, name]) || otherwise;
		return process.env[name] ?? text.replace(reference, fill);
	};
	const names = Object.keys({ ...written, ...process.env }).filter((name) => name.startsWith("VITE_"));
	return {
		...Object.fromEntries(names.map((name) => [name, read(name)])),
		BASE_URL: "/",
		MODE: mode,
		DEV: true,
		PROD: false,
		SSR: false,
	};
}
