import { accessSync, constants, statSync } from "node:fs";
import { delimiter, isAbsolute, join } from "node:path";

/**
 * The path of a program, found by its name as the system would do it. On Windows this includes batch files, which take precedence
 * over scripts of the same name for other systems.
 */
export function findProgram(name: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
	const extensions = process.platform === "win32" ? [...(env.PATHEXT ?? ".COM;.EXE;.BAT;.CMD").split(";"), ""] : [""];
	const searchPath = env.PATH ?? env.Path ?? "";
	const candidates = isAbsolute(name)
		? [name]
		: searchPath
				.split(delimiter)
				.filter(Boolean)
				.map((folder) => join(folder, name));
	return candidates
		.flatMap((path) => extensions.map((extension) => path + extension))
		.find((file) => {
			try {
				accessSync(file, constants.X_OK);
				return statSync(file).isFile();
			} catch {
				return false;
			}
		});
}
