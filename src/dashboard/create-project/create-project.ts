import { archives, files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { provideKorvalePackages } from "../../project/install/korvale-packages.ts";
import { getApplicationFolder } from "../../tools/application-folder.ts";
import { trustProject } from "../../tools/project-trust.ts";
import { sendToMainProcess } from "../../tools/window-messages.ts";

export const packageManagers = ["npm", "yarn", "pnpm", "bun"] as const;
export type PackageManager = (typeof packageManagers)[number];

/** Each template is an archive beside the application, built from the folder with the same name in templates/. */
export const templates = ["nextjs", "nuxtjs", "solidjs", "vanillajs", "electron"] as const;
export type Template = (typeof templates)[number];

export const projectFileName = "project.kvleditor";

/** What a new repository comes with. */
const mayStay = /^(\.|(readme|licen[cs]e)(\.|$))/i;

/** Creates a project in a folder that is empty except for dot files, a readme and a licence, which stay. If that fails, the folder is restored. */
export async function setupTemplate(destination: string, template: Template, packageManager: PackageManager): Promise<void> {
	const present = await files.list(destination);
	if (present.some(({ name }) => !mayStay.test(name))) {
		throw new Error(`The folder ${destination} holds files already. Choose an empty one.`);
	}
	const draft = paths.join(destination, `.new-${crypto.randomUUID()}`);
	await files.createFolder(draft).catch(() => {
		throw new Error(`Nothing can be written into the folder ${destination}.`);
	});
	try {
		await archives.extractTarGz(paths.join(getApplicationFolder("templates"), `${template}.tgz`), draft, { strip: 1 });
		await choosePackageManager(paths.join(draft, projectFileName), packageManager);
		await namePackage(paths.join(draft, "package.json"), paths.basename(destination));
		if (packageManager === "yarn" && !(await isBelowYarnProject(destination))) {
			// From its second version on, Yarn makes no folder "node_modules" by itself, from which servers and plug-ins load packages.
			await files.write(paths.join(draft, ".yarnrc.yml"), "nodeLinker: node-modules\n");
		}
		await provideKorvalePackages(draft, packageManager);
		await moveIn(draft, destination);
	} finally {
		await files.removeTree(draft, destination);
	}
	await trustProject(destination);
	sendToMainProcess("main:usage-hook", `${template} project created - ${packageManager} package manager`);
}

/** The settings of a workspace hold for all of its projects. */
async function isBelowYarnProject(folder: string): Promise<boolean> {
	const parent = paths.dirname(folder);
	return parent !== folder && ((await files.exists(paths.join(parent, "yarn.lock"))) || isBelowYarnProject(parent));
}

async function choosePackageManager(projectFile: string, packageManager: PackageManager) {
	const project = await files.readJson<object>(projectFile);
	await files.write(projectFile, JSON.stringify({ ...project, packageManager }, null, 4));
}

/** As its folder, if npm allows that. Electron keeps saved games below this name, so two games of one name would share them. */
async function namePackage(packageFile: string, folderName: string) {
	const content = await files.readJson<PlainRecord>(packageFile);
	const name = folderName
		.toLowerCase()
		.replace(/[^a-z0-9]+/g, "-")
		.replace(/^-|-$/g, "");
	const packages = { ...content["dependencies"], ...content["devDependencies"], ...content["optionalDependencies"] };
	const isFree = name !== "" && !Object.hasOwn(packages, name);
	const free = isFree ? name : `game-${crypto.randomUUID().slice(0, 8)}`;
	await files.write(packageFile, `${JSON.stringify({ ...content, name: free }, null, "\t")}\n`);
}

async function moveIn(draft: string, destination: string) {
	const hasOwnIgnored = await files.exists(paths.join(destination, ".gitignore"));
	const moved: string[] = [];
	try {
		for (const { name } of await files.list(draft)) {
			const target = paths.join(destination, name);
			if (!(await files.exists(target))) {
				await files.rename(paths.join(draft, name), target);
				moved.push(target);
			}
		}
		if (hasOwnIgnored) {
			await joinIgnored(draft, destination);
		}
	} catch (error) {
		await Promise.all(moved.map((path) => files.removeTree(path, destination)));
		throw error;
	}
}

/** The folder may already be a repository. Its own ignore rules stay, and the project's secrets and packages are added to them. */
async function joinIgnored(draft: string, destination: string) {
	const path = paths.join(destination, ".gitignore");
	const own = await files.readText(path);
	const more = await files.readText(paths.join(draft, ".gitignore"));
	const missing = more.split("\n").filter((line) => line && !own.split(/\r?\n/).includes(line));
	await files.write(path, `${own.trimEnd()}\n${missing.join("\n")}\n`);
}
