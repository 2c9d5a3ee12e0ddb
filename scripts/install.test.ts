import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { EventEmitter } from "node:events";
import { accessSync, existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import packageFile from "../package.json";
// @ts-expect-error: scripts have no types
import { isApplicationBuilt } from "./build.mjs";
import {
	allowTerminalHelper,
	arePackagesInstalled,
	describeMissing,
	installTestPrograms,
	isVersionInRange,
	mayCompileNow,
	noteMissingTerminals,
	prepareInstallation,
	// @ts-expect-error: scripts have no types
} from "./install.mjs";

vi.mock("node:child_process", async (getOriginal) => {
	const original = await getOriginal<typeof import("node:child_process")>();
	return { ...original, spawn: vi.fn(original.spawn), spawnSync: vi.fn(original.spawnSync) };
});

vi.mock(import("node:fs"), async (getOriginal) => {
	const original = await getOriginal();
	return { ...original, accessSync: vi.fn(original.accessSync) };
});

test.each([
	["18.19.1", false],
	["20.12.0", false],
	["20.18.3", false],
	["20.19.0", true],
	["21.7.3", false],
	["22.11.0", false],
	["22.12.0", true],
	["24.0.1", true],
])("Node.js %s can install the packages: %s", (version, isEnough) => {
	expect(isVersionInRange(version, packageFile.engines.node)).toBe(isEnough);
});

test("on macOS, the program that starts terminals may run", () => {
	const folder = mkdtempSync(join(tmpdir(), "node-pty-"));
	const helper = join(folder, `prebuilds/darwin-${process.arch}/spawn-helper`);
	vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
	onTestFinished(() => {
		vi.restoreAllMocks();
		rmSync(folder, { recursive: true });
	});
	allowTerminalHelper(folder);
	mkdirSync(dirname(helper), { recursive: true });
	writeFileSync(helper, "");
	allowTerminalHelper(folder);
	expect(statSync(helper).mode & 0o777).toBe(0o755);
});

test("terminals that didn't compile are tried again with another compiler, and not before", () => {
	const folder = mkdtempSync(join(tmpdir(), "compilers-"));
	onTestFinished(() => {
		vi.unstubAllEnvs();
		rmSync(folder, { recursive: true });
	});
	vi.stubEnv("PATH", folder);
	const note = join(folder, "note");
	const [compiler, newCompiler] = ["g++", "g++-14"].map((name) => join(folder, name)) as [string, string];
	writeFileSync(compiler, "", { mode: 0o755 });
	expect(mayCompileNow(note)).toBe(false);
	noteMissingTerminals(note);
	expect(mayCompileNow(note)).toBe(false);
	renameSync(compiler, newCompiler);
	symlinkSync(newCompiler, compiler);
	expect(mayCompileNow(note)).toBe(true);
});

/** A folder with these packages, and npm's lists of them. */
function makePackages(...names: string[]) {
	const folder = mkdtempSync(join(tmpdir(), "packages-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	for (const name of ["", ...names]) {
		mkdirSync(join(folder, "node_modules", name), { recursive: true });
	}
	const write = (file: string, versions: Record<string, string>) => {
		const packages = Object.fromEntries(Object.entries(versions).map(([name, version]) => [`node_modules/${name}`, { version }]));
		writeFileSync(join(folder, file), JSON.stringify({ packages }));
	};
	return { folder, write };
}

test("after an older Node.js, the part of the bundler is installed that npm has left out", () => {
	const { folder, write } = makePackages();
	const versions = { react: "19.1.0" };
	write("package-lock.json", versions);
	write("node_modules/.package-lock.json", versions);
	expect(arePackagesInstalled(folder)).toBe(false);
	write("node_modules/.package-lock.json", { ...versions, "@rolldown/binding-linux-x64-gnu": "1.0.0" });
	expect(arePackagesInstalled(folder)).toBe(true);
});

test("after an installation that was cut off, everything is installed anew; after an update, what it had begun to replace", () => {
	const { folder, write } = makePackages("react", "three");
	write("package-lock.json", { react: "19.1.0", three: "0.187.0" });
	expect(prepareInstallation(folder)).toEqual(["ci"]);
	write("node_modules/.package-lock.json", { react: "19.0.0", three: "0.187.0" });
	const isThere = () => ["react", "three"].map((name) => existsSync(join(folder, "node_modules", name)));
	expect(prepareInstallation(folder)[0]).toBe("install");
	expect(isThere()).toEqual([true, true]);
	prepareInstallation(folder);
	expect(isThere()).toEqual([false, true]);
});

test("a system without apt-get hears what is missing, and no command", () => {
	vi.stubEnv("PATH", "");
	onTestFinished(() => void vi.unstubAllEnvs());
	expect(describeMissing(["chromium", "zenity"])).toBe("Missing on this machine: chromium, zenity.");
});

test("the command that installs what is missing has Ubuntu's name of the browser", () => {
	onTestFinished(() => {
		vi.mocked(accessSync).mockReset();
		vi.mocked(spawnSync).mockReset();
	});
	vi.mocked(accessSync).mockImplementation(() => {}); // apt-get is there
	vi.mocked(spawnSync).mockImplementation((_program, args) => ({ status: args?.includes("chromium") ? 100 : 0 }) as never);
	expect(describeMissing(["chromium", "zenity"])).toMatch(/apt-get install -y chromium-browser zenity$/);
});

test("a copy that only an administrator can change starts as it was built", () => {
	const folder = mkdtempSync(join(tmpdir(), "common-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const log = vi.spyOn(console, "log").mockImplementation(() => {});
	onTestFinished(() => log.mockRestore());
	for (const part of ["main", "mcp", "assistant", "pages", "korvale-packages", "templates"]) {
		writeFileSync(join(folder, `${part}.digest`), "before it was copied");
	}
	expect(isApplicationBuilt(folder)).toBe(false);
	vi.mocked(accessSync).mockImplementation(() => {
		throw new Error("EACCES");
	});
	expect(isApplicationBuilt(folder)).toBe(true);
	rmSync(join(folder, "pages.digest"));
	expect(isApplicationBuilt(folder)).toBe(false);
});

test.runIf(process.platform === "linux")("a program that this Linux doesn't have keeps no other from being installed", async () => {
	vi.spyOn(process, "getuid").mockReturnValue(0);
	vi.spyOn(console, "log").mockImplementation(() => {});
	onTestFinished(() => void vi.restoreAllMocks());
	vi.mocked(accessSync).mockImplementation((path) => {
		if (!String(path).endsWith("/apt-get")) {
			throw new Error("ENOENT");
		}
	});
	vi.mocked(spawnSync).mockImplementation((_program, args) => ({ status: args?.includes("dbus-daemon") ? 100 : 0 }) as never);
	vi.mocked(spawn).mockImplementation(() => {
		const child = new EventEmitter();
		setImmediate(() => child.emit("exit", 0));
		return child as ChildProcess;
	});
	await installTestPrograms();
	const installed = vi.mocked(spawn).mock.lastCall?.[1];
	expect(installed).toContain("xvfb");
	expect(installed).not.toContain("dbus-daemon");
});
