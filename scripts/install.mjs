// What a fresh machine lacks: the npm packages, and the system's browser and dialog program.
import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, readFileSync, realpathSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const top = join(dirname(fileURLToPath(import.meta.url)), "..");
export const browsers = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];

export function onPath(names) {
	return names
		.flatMap((name) => (process.env.PATH ?? "").split(delimiter).map((folder) => join(folder, name)))
		.find((file) => {
			try {
				accessSync(file, constants.X_OK);
				return true;
			} catch {
				return false;
			}
		});
}

const readJson = (file) => JSON.parse(readFileSync(join(top, file), "utf8"));

/** Whether npm's own list of what it installed holds all that the lock file names for every machine. */
function arePackagesInstalled() {
	if (!existsSync(join(top, "node_modules/.package-lock.json"))) {
		return false;
	}
	const installed = readJson("node_modules/.package-lock.json").packages;
	return Object.entries(readJson("package-lock.json").packages).every(
		([path, { version, link, optional }]) => !path.startsWith("node_modules/") || link || optional || installed[path]?.version === version,
	);
}

/** Node's headers, where they came with it: the compiler's helper would download them otherwise. */
function findNodeHeaders() {
	const nodedir = join(dirname(realpathSync(process.execPath)), "..");
	return existsSync(join(nodedir, "include/node/node.h")) ? { npm_config_nodedir: nodedir } : {};
}

function installPackages() {
	if (arePackagesInstalled()) {
		return;
	}
	// The terminal's native part is compiled here.
	installSystemPrograms(["python3", "make", "g++"].filter((name) => !onPath([name])));
	console.log("Installing packages…");
	const npm = process.platform === "win32" ? "npm.cmd" : "npm";
	// Packages that are there already stay: another copy of the application may be running on them.
	const command = existsSync(join(top, "node_modules")) ? ["install", "--no-save"] : ["ci"];
	const { status } = spawnSync(npm, [...command, "--no-audit", "--no-fund"], {
		cwd: top,
		stdio: "inherit",
		shell: process.platform === "win32",
		env: { ...process.env, ...findNodeHeaders() },
	});
	if (status !== 0) {
		throw new Error("The packages could not be installed. The lines above say why.");
	}
}

function installSystemPrograms(wanted) {
	if (process.platform !== "linux" || wanted.length === 0) {
		return;
	}
	const command = `apt-get install -y ${wanted.join(" ")}`;
	if (process.getuid?.() !== 0 || !onPath(["apt-get"])) {
		console.log(`Missing on this machine: ${wanted.join(", ")}. Install with: sudo ${command}`);
		return;
	}
	console.log(`Installing ${wanted.join(", ")}…`);
	const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
	spawnSync("apt-get", ["update", "-qq"], { stdio: "inherit", env });
	spawnSync("apt-get", ["install", "-y", "-qq", ...wanted], { stdio: ["ignore", "ignore", "inherit"], env });
}

export async function installMissing({ browser = true } = {}) {
	installPackages();
	const wanted = [];
	if (browser && !process.env.KORVALE_CHROMIUM && !onPath(browsers)) {
		wanted.push("chromium");
	}
	if (!onPath(["zenity", "kdialog"])) {
		wanted.push("zenity");
	}
	installSystemPrograms(wanted);
}
