import { execFileSync } from "node:child_process";
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const top = join(fileURLToPath(import.meta.url), "../..");

/** All that writes files of projects or is installed into them. */
export const projectSources = [
	"packages",
	"scripts/pack-korvale-packages.mjs",
	"src/assets/index.ts",
	"src/kinds",
	"src/project",
	"src/tools",
];

const git = (...args) => execFileSync("git", args, { cwd: top, encoding: "utf8", stdio: ["ignore", "pipe", "ignore"], maxBuffer: 2 ** 26 });

const getTime = (path) => Math.floor((statSync(join(top, path), { throwIfNoEntry: false })?.mtimeMs ?? 0) / 1000);

function listFiles(path) {
	return statSync(join(top, path)).isDirectory()
		? readdirSync(join(top, path))
				.filter((name) => name !== "node_modules")
				.flatMap((name) => listFiles(`${path}/${name}`))
		: [path];
}

/** Tells which of two builds is newer: the time of the sources' last commit, or of the newest change since, in seconds. */
export function getBuildNumber() {
	try {
		const committed = Number(git("log", "-1", "--format=%ct", "--", ...projectSources));
		const status = git("status", "--porcelain", "-z", "--no-renames", "--untracked-files=all", "--", ...projectSources);
		const changed = status.split("\0").flatMap((line) => line.slice(3) || []);
		return Math.max(committed, ...changed.map(getTime));
	} catch {
		// The sources came as an archive, whose files have the time of their commit.
		return Math.max(...projectSources.flatMap(listFiles).map(getTime));
	}
}
