import { files, paths } from "desktop-shell/page";
import { consolePanel } from "../../tools/console-lines.ts";
import { execNodePty, type NodePtyInstance } from "../../tools/node-pty.ts";
import { isPackageManagerAvailable, ProgramFailure } from "../../tools/process.ts";
import { ServerOutput } from "../../tools/server-output.ts";
import { readProjectFile } from "../read-project-file.ts";
import { installWhole } from "./whole-installation.ts";

/** How a package manager is called. Names and paths are arguments of their own: no shell reads them. */
interface PackageManager {
	program: string;
	install: string[];
	/** Starts the project's development server. */
	serve: string[];
	add(specifier: string, isDevelopment: boolean): string[];
	/** Brings one package to the newest version that the manifest allows. */
	update: string;
	/** Where the manifest overrides the versions of packages for all that depend on them. */
	overridesKey: "overrides" | "resolutions";
}

const packageManagers: Record<string, PackageManager> = {
	npm: {
		program: "npm",
		install: ["i"],
		serve: ["run", "dev"],
		add: (specifier, isDevelopment) => ["install", isDevelopment ? "--save-dev" : "--save", specifier],
		update: "update",
		overridesKey: "overrides",
	},
	pnpm: {
		program: "pnpm",
		// Else it asks before it replaces packages that another version of it has installed.
		install: ["i", "--config.confirmModulesPurge=false"],
		serve: ["dev"],
		add: (specifier, isDevelopment) => ["add", ...(isDevelopment ? ["-D"] : []), specifier],
		update: "up",
		// For versions before 10.5. Later ones read pnpm-workspace.yaml.
		overridesKey: "resolutions",
	},
	bun: {
		program: "bun",
		install: ["i"],
		serve: ["run", "dev"],
		add: (specifier, isDevelopment) => ["add", ...(isDevelopment ? ["--dev"] : []), specifier],
		update: "update",
		overridesKey: "overrides",
	},
	yarn: {
		program: "yarn",
		install: [],
		serve: ["dev"],
		add: (specifier, isDevelopment) => ["add", ...(isDevelopment ? ["-D"] : []), specifier],
		update: "upgrade",
		overridesKey: "resolutions",
	},
};

/** A name that nobody knows means yarn. */
export const getPackageManager = (name: string): PackageManager =>
	Object.hasOwn(packageManagers, name) ? packageManagers[name]! : packageManagers.yarn!;

const lockFiles = new Map([
	["package-lock.json", "npm"],
	["pnpm-lock.yaml", "pnpm"],
	["bun.lock", "bun"],
	["bun.lockb", "bun"],
	["yarn.lock", "yarn"],
]);

/**
 * The one that the project file names, unless the only lock file is another one's: then the user has moved the project to that, and the
 * former one would fail on its packages.
 */
export async function choosePackageManager(folder: string, named: unknown): Promise<string> {
	const known = typeof named === "string" ? named : "yarn";
	const [found = known, ...others] = new Set((await files.list(folder)).flatMap(({ name }) => lockFiles.get(name) ?? []));
	return others.length === 0 && found !== known && (await isPackageManagerAvailable(found)) ? found : known;
}

export const readPackageManager = async (projectFile: string): Promise<string> =>
	choosePackageManager(paths.dirname(projectFile), (await readProjectFile(projectFile)).packageManager);

/** For callers that show what it prints. Rejects when the program can't be started. */
export function startPackageManager(name: string, work: "install" | "serve", cwd: string, flags: string[] = []): Promise<NodePtyInstance> {
	const { program, [work]: args } = getPackageManager(name);
	return start(program, [...args, ...flags], cwd);
}

/** Nobody sees a question there: Corepack asks before it fetches the version that a project wants. */
const start = (file: string, args: string[], cwd: string) =>
	execNodePty("", { file, args, cwd, variables: { COREPACK_ENABLE_DOWNLOAD_PROMPT: "0" } });

/** The flag with which an installation that has failed will succeed, if there is one. */
async function findRemedy({ failedOperation, hasConflict }: ServerOutput, folder: string): Promise<string | null> {
	if (hasConflict) {
		// The user has installed them with one of these. The first would remove packages that only others ask for.
		const lock = await files.readText(paths.join(folder, "package-lock.json")).catch(() => "");
		return lock.includes('"peer": true') ? "--force" : "--legacy-peer-deps";
	}
	// USB sticks have no links. npm makes some to programs, which the editor doesn't need.
	return failedOperation === "symlink" ? "--no-bin-links" : null;
}

/** Runs an installation to its end, and once more if a flag helps. */
export async function install(
	folder: string,
	begin: (flags: string[]) => Promise<NodePtyInstance>,
): Promise<{ code: number; output: ServerOutput }> {
	let output = new ServerOutput();
	const attempt = async (flags: string[]) => {
		output = new ServerOutput();
		const terminal = await begin(flags);
		terminal.onGetDataObservable.add((text) => output.read(text));
		return terminal.wait();
	};
	const code = await installWhole(folder, async () => {
		const code = await attempt([]);
		const remedy = code === 0 ? null : await findRemedy(output, folder);
		if (!remedy) {
			return code;
		}
		consolePanel.warn(`npm can't install the packages as they are, so it does with ${remedy}:\n${output.lastLines}`);
		return attempt([remedy]);
	});
	return { code, output };
}

/** npm doesn't say that it is the disk. */
export function describeFailure({ failedOperation = "", lastLines }: ServerOutput): string {
	const isDisk = ["chmod", "symlink"].includes(failedOperation);
	return isDisk ? `${lastLines}\nThe project's disk knows no links or rights of files. Move the project to another one.` : lastLines;
}

/** In a terminal, as package managers expect it. Rejects with what it printed last when it fails. */
async function run(name: string, args: string[], workingFolder: string): Promise<void> {
	const { program } = getPackageManager(name);
	const { code, output } = await install(workingFolder, (flags) => start(program, [...args, ...flags], workingFolder));
	if (code !== 0) {
		throw new ProgramFailure(program, code, describeFailure(output));
	}
}

export const installDependencies = (packageManager: string, workingFolder: string): Promise<void> =>
	run(packageManager, getPackageManager(packageManager).install, workingFolder);

const add =
	(isForDevelopment: boolean) =>
	(packageManager: string, workingFolder: string, specifier: string): Promise<void> =>
		run(packageManager, getPackageManager(packageManager).add(specifier, isForDevelopment), workingFolder);

/** The specifiers of both name archives of the application, never versions on a registry. */
export const installKorvaleEditorTools = add(false);
export const installKorvaleEditorCLI = add(true);

/** Installs a package for the development of the project, from the registry. */
export const addPackage = add(true);

export async function updatePackage(packageManager: string, workingFolder: string, name: string): Promise<void> {
	const manager = getPackageManager(packageManager);
	// From its second version on, Yarn has no "upgrade".
	const isNewYarn =
		manager === packageManagers.yarn &&
		(await files.readText(paths.join(workingFolder, "yarn.lock")).catch(() => "")).includes("__metadata:");
	await run(packageManager, [...(isNewYarn ? ["up", "-R"] : [manager.update]), name], workingFolder);
}
