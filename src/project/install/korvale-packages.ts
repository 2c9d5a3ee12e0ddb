import { parseJsonFile } from "desktop-shell/json";
import { digests, files, paths } from "desktop-shell/page";
import { getApplicationFolder } from "../../tools/application-folder.ts";
import { withLineEndsOf } from "../../tools/line-ends.ts";
import { getPackageManager } from "./package-managers.ts";
import { pointPnpmWorkspace } from "./pnpm-workspace.ts";

// The engine and its siblings are on no registry. Anybody could register one of their names there and put code into every
// game, so projects take them from archives that the application carries and that lie in the project itself.

export const toolsPackage = "korvale-editor-tools";
export const commandLinePackage = "korvale-editor-cli";

/**
 * What the loader of exported scenes and new scripts import. The archives name each other only as peer dependencies, which
 * package managers don't install by themselves.
 */
const usedByGames: ReadonlySet<string> = new Set([
	"korvale",
	"korvale-addons",
	"korvale-gui",
	"korvale-loaders",
	"korvale-materials",
	"@korvale/addons",
	"@korvale/core",
	"@korvale/gui",
	"@korvale/loaders",
	"@korvale/materials",
	toolsPackage,
]);

/** In the project, meant for version control: others build it without the editor. */
const archiveFolder = "korvale-packages";

interface Archive {
	version: string;
	file: string;
	sha256: string;
	/** From a registry, by the very version: a game's scripts share one copy with the package. */
	companions?: Record<string, string>;
}

type Archives = Record<string, Archive>;

type Manifest = Record<string, unknown> & {
	dependencies?: Record<string, string>;
	devDependencies?: Record<string, string>;
	overrides?: Record<string, unknown>;
	resolutions?: Record<string, unknown>;
};

const getSpecifier = ({ file }: Archive) => `file:${archiveFolder}/${file}`;

/** An archive is called "korvale-5.5.3-1767139200-0f3c2a1b.tgz": version, number of the build, digest. */
const archiveName = /^(.+?)-(\d+\.[\w.]+)(?:-(\d+))?-([\da-f]+)\.tgz$/;
const getBuild = (file: string) => Number(archiveName.exec(file)?.[3] ?? 0);

/** Links to sources beside the project, as developers of the packages use them. */
const isLocal = (specifier: string | undefined) => specifier !== undefined && /^(workspace|link|portal):/.test(specifier);

/**
 * Puts the archives into the project and lets its manifest name them, for itself and for whatever its other packages ask
 * for. Run it before any installation. Returns what to install a single package from.
 */
export async function provideKorvalePackages(
	projectFolder: string,
	packageManager: string,
	source = getApplicationFolder("korvale-packages"),
): Promise<(name: string) => string> {
	const carried = await files.readJson<Archives>(paths.join(source, "digests.json"));
	const target = paths.join(projectFolder, archiveFolder);
	await files.createFolder(target);
	const archives = (await findNewer(carried, target)) ?? carried;
	if (archives === carried) {
		await copyArchives(carried, source, target);
	}
	await removeOthers(archives, target);
	const overrides = await pointManifest(projectFolder, packageManager, archives);
	if (packageManager === "pnpm") {
		await pointPnpmWorkspace(projectFolder, overrides);
	}
	return (name) => `${name}@${getSpecifier(archives[name]!)}`; // the application carries all of them
}

/**
 * The archives of a colleague's newer editor, if the project has all of them. Those of the same build stay, too: another version of
 * Node.js packs the same sources into other bytes.
 */
async function findNewer(carried: Archives, target: string): Promise<Archives | null> {
	const present = (await files.list(target)).map(({ name }) => name).sort((a, b) => getBuild(b) - getBuild(a));
	const found = await Promise.all(
		Object.entries(carried).map(async ([name, { file }]) => {
			const newest = present.find((other) => archiveName.exec(other)?.[1] === archiveName.exec(file)?.[1]);
			if (!newest || getBuild(newest) === 0 || getBuild(newest) < getBuild(file)) {
				return null;
			}
			const [, , version, , digest] = archiveName.exec(newest)!; // it has a build's number
			const sha256 = await digests.sha256(await files.read(paths.join(target, newest)));
			return sha256.startsWith(digest!) ? ([name, { version: version!, file: newest, sha256 }] as const) : null;
		}),
	);
	const builds = new Set(found.map((entry) => entry && getBuild(entry[1].file)));
	return builds.size === 1 && !builds.has(null) ? Object.fromEntries(found as [string, Archive][]) : null; // none is null
}

async function copyArchives(archives: Archives, source: string, target: string): Promise<void> {
	for (const { file, sha256 } of Object.values(archives)) {
		const path = paths.join(target, file);
		const present = await files.read(path).catch(() => null);
		if (present && (await digests.sha256(present)) === sha256) {
			continue;
		}
		const content = await files.read(paths.join(source, file));
		if ((await digests.sha256(content)) !== sha256) {
			throw new Error(`The application's archive "${file}" is damaged. Install the application again.`);
		}
		await files.write(path, content);
	}
	// Many projects ignore archives, and nobody else could install them.
	const exception = paths.join(target, ".gitignore");
	if (!(await files.exists(exception))) {
		await files.write(exception, "!*.tgz\n");
	}
}

/** Archives of other builds of the editor; nothing names them any more. */
async function removeOthers(archives: Archives, target: string): Promise<void> {
	const wanted = new Set(Object.values(archives).map(({ file }) => file));
	for (const { name, isFolder } of await files.list(target)) {
		if (!isFolder && /^(alias-)?korvale[\w-]*-\d[\w.-]*\.tgz$/.test(name) && !wanted.has(name)) {
			await files.remove(paths.join(target, name));
		}
	}
}

/** Two builds of the editor have each named their archives, and git could not merge that. Which ones stay is decided here anyway. */
const chooseOwnLines = (text: string): string =>
	text.replace(/^<{7}.*\n([\s\S]*?)^={7}\n([\s\S]*?)^>{7}.*\n?/gm, (conflict: string, ours: string, theirs: string) => {
		const isOwn = (ours + theirs).split("\n").every((line) => /^(\|{7}.*|\s*|\s*"@?korvale[^"]*":.*)$/.test(line));
		return isOwn ? ours.replace(/^\|{7}[\s\S]*/m, "") : conflict;
	});

/** Makes the manifest use the archives. Returns the overrides that it has got, by package name. */
async function pointManifest(projectFolder: string, packageManager: string, archives: Archives): Promise<Record<string, string>> {
	const path = paths.join(projectFolder, "package.json");
	const text = (await files.exists(path)) ? await files.readText(path) : "{}";
	const manifest = parseJsonFile(path, chooseOwnLines(text)) as Manifest;
	pointDependencies(manifest, archives);
	const overrides = getOverrides(manifest, archives);
	const key = getPackageManager(packageManager).overridesKey;
	manifest[key] = { ...manifest[key], ...overrides };

	const indent = /^([ \t]+)"/m.exec(text)?.[1] ?? "\t";
	const changed = withLineEndsOf(text, JSON.stringify(manifest, null, indent) + (text.endsWith("\n") || text === "{}" ? "\n" : ""));
	if (changed !== text) {
		await files.write(path, changed);
	}
	return overrides;
}

function pointDependencies(manifest: Manifest, archives: Archives) {
	const dependencies = (manifest.dependencies ??= {});
	const developmentDependencies = (manifest.devDependencies ??= {});
	for (const [name, archive] of Object.entries(archives)) {
		const list = name in developmentDependencies ? developmentDependencies : dependencies;
		const isWanted = name in list || usedByGames.has(name);
		if (isWanted && !isLocal(list[name])) {
			list[name] = getSpecifier(archive);
		}
		for (const [companion, version] of Object.entries((isWanted && archive.companions) || {})) {
			(companion in developmentDependencies ? developmentDependencies : dependencies)[companion] = version;
		}
	}
	if (!(commandLinePackage in dependencies)) {
		developmentDependencies[commandLinePackage] ??= getSpecifier(archives[commandLinePackage]!);
	}
}

function getOverrides(manifest: Manifest, archives: Archives): Record<string, string> {
	// Word for word as the manifest's own entry. Anything else, npm looks up on the registry.
	const getOverride = (name: string) => manifest.dependencies?.[name] ?? manifest.devDependencies?.[name] ?? getSpecifier(archives[name]!);
	return Object.fromEntries(Object.keys(archives).map((name) => [name, getOverride(name)]));
}
