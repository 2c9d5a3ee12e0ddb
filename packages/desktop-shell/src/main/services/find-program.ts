import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, readdirSync, statSync } from "node:fs";
import { delimiter, isAbsolute, join } from "node:path";

/** Git programs with windows install git, too, but not where the system looks for programs. */
export function findGit(env: NodeJS.ProcessEnv = process.env, platform = process.platform): string | undefined {
	if (platform === "darwin") {
		return ["/Applications/GitHub Desktop.app/Contents/Resources/app/git/bin/git"].find((path) => existsSync(path));
	}
	const { ProgramFiles = "", LOCALAPPDATA = "" } = env;
	const desktop = join(LOCALAPPDATA, "GitHubDesktop");
	const versions = LOCALAPPDATA && existsSync(desktop) ? readdirSync(desktop).filter((name) => name.startsWith("app-")) : [];
	const newest = versions.sort((a, b) => b.localeCompare(a, "en", { numeric: true }));
	const folders = [
		ProgramFiles && join(ProgramFiles, "Git"),
		LOCALAPPDATA && join(LOCALAPPDATA, "Programs/Git"),
		...newest.map((name) => join(desktop, name, "resources/app/git")),
	];
	return folders
		.filter(Boolean)
		.map((folder) => join(folder, "cmd/git.exe"))
		.find((path) => existsSync(path));
}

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

let hasAppleTools: boolean | undefined;

/** Without Apple's developer tools, macOS has a program in place of git that asks to install them, each time. */
const isStandIn = (git: string): boolean =>
	process.platform === "darwin" && git === "/usr/bin/git" && !(hasAppleTools ??= spawnSync("/usr/bin/xcode-select", ["-p"]).status === 0);

/** With what it needs in its environment. */
export function findCommand(name: string, env: NodeJS.ProcessEnv): { path: string | undefined; env: NodeJS.ProcessEnv } {
	const found = findProgram(name, env);
	if (name !== "git" || (found && !isStandIn(found))) {
		return { path: found, env };
	}
	const path = findGit(env);
	// That of another application doesn't find its own parts.
	const parts = path?.replace(/(\.app\/.*)\/bin\/git$/, "$1/libexec/git-core");
	return { path, env: parts === path ? env : { ...env, GIT_EXEC_PATH: parts } };
}
