import { execFileSync } from "node:child_process";

/** Answers what git prints. Throws when it fails, as merges do that end in conflicts. */
export function gitIn(cwd: string, ...args: string[]): string {
	const identity = ["-c", "user.name=Test", "-c", "user.email=test@localhost", "-c", "gc.auto=0"];
	return execFileSync("git", [...identity, ...args], { cwd, encoding: "utf8", stdio: ["ignore", "pipe", "pipe"] }).trim();
}

/** False when it fails, as merges do that end in conflicts. */
export function tryGitIn(folder: string, ...args: string[]): boolean {
	try {
		gitIn(folder, ...args);
		return true;
	} catch {
		return false;
	}
}
