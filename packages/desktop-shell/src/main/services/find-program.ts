import { accessSync, constants, statSync } from "node:fs";
import { delimiter, isAbsolute, join } from "node:path";

/**
 * Where a program given by its bare name lies, as the system would find it. On Windows batch programs count too, before
 * scripts of the same name for other systems.
 */
export function findProgram(name: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
	const endings = process.platform === "win32" ? [...(env.PATHEXT ?? ".COM;.EXE;.BAT;.CMD").split(";"), ""] : [""];
	const searchPath = env.PATH ?? env.Path ?? "";
	const places = isAbsolute(name)
		? [name]
		: searchPath
				.split(delimiter)
				.filter(Boolean)
				.map((folder) => join(folder, name));
	return places
		.flatMap((place) => endings.map((ending) => place + ending))
		.find((file) => {
			try {
				accessSync(file, constants.X_OK);
				return statSync(file).isFile();
			} catch {
				return false;
			}
		});
}
