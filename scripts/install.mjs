// Installs what a new machine lacks: npm packages, the system's browser and a dialog program.
import { spawn, spawnSync } from "node:child_process";
import { accessSync, chmodSync, constants, existsSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from "node:fs";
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

/** An administrator can install one copy for all. */
export function canWrite(path) {
	try {
		accessSync(path, constants.W_OK);
		return true;
	} catch {
		return false;
	}
}

const readJson = (file, folder = top) => JSON.parse(readFileSync(join(folder, file), "utf8"));

/** Understands ranges such as "^20.19.0 || >=22.12.0": npm's package for them may not be installed yet. */
export function isVersionInRange(version, range) {
	const [major, minor] = version.split(".").map(Number);
	return range.split(" || ").some((part) => {
		const [, sign, leastMajor, leastMinor] = /^(\^|>=)(\d+)\.(\d+)/.exec(part);
		return major === Number(leastMajor) ? minor >= Number(leastMinor) : sign === ">=" && major > Number(leastMajor);
	});
}

/** With other versions, npm leaves out parts of the packages, and the build fails. */
function checkNodeVersion() {
	const { node } = readJson("package.json").engines;
	if (!isVersionInRange(process.versions.node, node)) {
		console.error(
			`This is Node.js ${process.versions.node}. Korvale Editor needs ${node}: get it from https://nodejs.org, and start again.`,
		);
		process.exit(1);
	}
}

/** Lists what an update replaces, until it is complete. */
const unfinished = "node_modules/.unfinished";

/**
 * Returns npm's command. It takes half-unpacked packages for complete. So everything is installed anew if its own list is missing, which
 * it writes last; and what an update was replacing when it was cut off is removed before the next one. All others stay, because another
 * instance of the application may be using them.
 */
export function prepareInstallation(folder = top) {
	if (!existsSync(join(folder, "node_modules/.package-lock.json"))) {
		return ["ci"];
	}
	const note = join(folder, unfinished);
	const begun = existsSync(note) ? readFileSync(note, "utf8").split("\n").filter(Boolean) : [];
	for (const path of begun) {
		rmSync(join(folder, path), { recursive: true, force: true });
	}
	const installed = readJson("node_modules/.package-lock.json", folder).packages;
	const outdated = Object.entries(readJson("package-lock.json", folder).packages)
		.filter(([path, { version, link }]) => path.startsWith("node_modules/") && !link && installed[path]?.version !== version)
		.map(([path]) => path);
	writeFileSync(note, [...new Set([...begun, ...outdated])].join("\n"));
	return ["install", "--no-save"];
}

/** Whether npm's list of installed packages contains everything in the lock file, except for optional packages. */
export function arePackagesInstalled(folder = top) {
	if (!existsSync(join(folder, "node_modules/.package-lock.json")) || existsSync(join(folder, unfinished))) {
		return false;
	}
	const installed = readJson("node_modules/.package-lock.json", folder).packages;
	// Optional for npm, which leaves it out if it was run by an older Node.js.
	if (!Object.keys(installed).some((path) => path.startsWith("node_modules/@rolldown/binding-"))) {
		return false;
	}
	return Object.entries(readJson("package-lock.json", folder).packages).every(
		([path, { version, link, optional }]) => !path.startsWith("node_modules/") || link || optional || installed[path]?.version === version,
	);
}

/** Node's headers, if they were installed with it. Otherwise, node-gyp would download them. */
function findNodeHeaders() {
	const nodedir = join(dirname(realpathSync(process.execPath)), "..");
	return existsSync(join(nodedir, "include/node/node.h")) ? { npm_config_nodedir: nodedir } : {};
}

/** Resolves with the exit code. The program ends with this process. */
function run(program, args, options = {}) {
	return new Promise((resolve) => {
		const child = spawn(program, args, { cwd: top, stdio: "inherit", shell: process.platform === "win32", ...options });
		const signals = ["SIGINT", "SIGTERM", "SIGHUP"];
		const end = (signal) => {
			child.once("exit", () => process.exit(1));
			child.kill(signal);
			// npm would wait for input.
			setTimeout(() => child.kill("SIGKILL"), 2000);
		};
		const done = (status) => {
			for (const signal of signals) {
				process.off(signal, end);
			}
			resolve(status ?? 1);
		};
		for (const signal of signals) {
			process.on(signal, end);
		}
		child.once("error", () => done(127));
		child.once("exit", done);
		// The location of a failed request in npm's own code is of no use to the user.
		child.stderr?.setEncoding("utf8").on("data", (text) => process.stderr.write(text.replace(/^npm error {5,}at .*\n/gm, "")));
	});
}

const patience = 10_000;

/** npm prints nothing for minutes when its registry doesn't respond. */
async function tellIfRegistryIsSilent() {
	const registry = process.env.npm_config_registry || "https://registry.npmjs.org/";
	try {
		await (await fetch(registry, { signal: AbortSignal.timeout(patience) })).body?.cancel();
	} catch (error) {
		const reason =
			error.name === "TimeoutError"
				? `no answer within ${patience / 1000} seconds`
				: (error.cause?.code ?? error.cause?.message ?? error.message);
		console.log(`Waiting for the package registry ${registry} (${reason}). Is this machine connected to the network?`);
	}
}

/** The compiler for the native module for terminals. Everything else works without it. */
const compilers = ["python3", "make", "g++"];
const terminalPart = join(top, "node_modules/node-pty");
/** Left by an installation in which it wasn't compiled: with what that was tried. */
const withoutTerminals = join(top, "node_modules/.without-terminals");

const describeCompilers = () =>
	[process.version, ...compilers.map((name) => onPath([name])).map((path) => path && realpathSync(path))].join("\n");

export const noteMissingTerminals = (note = withoutTerminals) => writeFileSync(note, describeCompilers());

/** It is worth another try with other compilers, or another Node.js. */
export const mayCompileNow = (note = withoutTerminals) =>
	existsSync(note) && canWrite(note) && readFileSync(note, "utf8") !== describeCompilers();

async function installPackages() {
	if (arePackagesInstalled() && !mayCompileNow()) {
		return;
	}
	await installSystemPrograms(compilers.filter((name) => !onPath([name])));
	console.log("Installing packages…");
	void tellIfRegistryIsSilent();
	const npm = process.platform === "win32" ? "npm.cmd" : "npm";
	const status = await run(npm, [...prepareInstallation(), "--no-audit", "--no-fund", "--loglevel=error"], {
		stdio: ["inherit", "inherit", "pipe"],
		env: { ...process.env, ...findNodeHeaders() },
	});
	if (status !== 0) {
		console.error("The packages could not be installed. The lines above say why.");
		process.exit(1);
	}
	rmSync(join(top, unfinished), { force: true });
	if (existsSync(terminalPart)) {
		rmSync(withoutTerminals, { force: true });
	} else {
		noteMissingTerminals();
	}
}

/** npm unpacks it without the right to run, and then no terminal starts on macOS. */
export function allowTerminalHelper(folder = terminalPart) {
	const helper = join(folder, `prebuilds/darwin-${process.arch}/spawn-helper`);
	if (process.platform === "darwin" && existsSync(helper) && !(statSync(helper).mode & 0o100)) {
		chmodSync(helper, 0o755);
	}
}

const isKnownToApt = (name) => spawnSync("apt-cache", ["show", name]).status === 0;
/** Ubuntu has the browser under another name. */
const getAptName = (name) => (name === "chromium" && !isKnownToApt(name) && isKnownToApt("chromium-browser") ? "chromium-browser" : name);

async function installSystemPrograms(wanted) {
	if (process.platform !== "linux" || wanted.length === 0 || process.getuid?.() !== 0 || !onPath(["apt-get"])) {
		return;
	}
	console.log(`Installing ${wanted.join(", ")}…`);
	const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
	await run("apt-get", ["update", "-qq"], { env });
	// If there were one that this Linux doesn't have, none of the others would be installed.
	const known = wanted.map(getAptName).filter(isKnownToApt);
	await run("apt-get", ["install", "-y", "-qq", ...known], { stdio: ["ignore", "ignore", "inherit"], env });
}

/** Debian's packages, each with the programs of which one is enough. */
const userPrograms = { chromium: browsers, zenity: ["zenity", "kdialog"], ffmpeg: ["ffmpeg"] };
/** Only tests use these. */
const testPrograms = {
	xvfb: ["Xvfb"],
	openbox: ["openbox"],
	xdotool: ["xdotool"],
	mutter: ["mutter"],
	"dbus-daemon": ["dbus-run-session"],
	wine: ["wine"],
	"firefox-esr": ["firefox-esr"],
};

/** Other systems have other commands, and other names for some programs. */
export function describeMissing(names) {
	const command = onPath(["apt-get"]) ? ` Install with: sudo apt-get install -y ${names.map(getAptName).join(" ")}` : "";
	return `Missing on this machine: ${names.join(", ")}.${command}`;
}

async function installPrograms(programs) {
	const listMissing = () => Object.keys(programs).filter((name) => !onPath(programs[name]));
	await installSystemPrograms(listMissing());
	const missing = listMissing();
	if (process.platform === "linux" && missing.length > 0) {
		console.log(describeMissing(missing));
	}
}

export async function installMissing() {
	checkNodeVersion();
	await installPackages();
	allowTerminalHelper();
	const { chromium, ...others } = userPrograms;
	await installPrograms(process.env.KORVALE_CHROMIUM ? others : userPrograms);
}

export const installTestPrograms = () => installPrograms(testPrograms);
