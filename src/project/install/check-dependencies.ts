import { files, paths } from "desktop-shell/page";
import { createElement } from "react";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isPackageManagerAvailable } from "../../tools/process.ts";
import { reasonOf } from "../../tools/reason.ts";
import { toast } from "../../ui/toaster.tsx";
import { LoadScenePrepareComponent } from "../notices.tsx";
import { commandLinePackage, provideKorvalePackages, toolsPackage } from "./korvale-packages.ts";
import { installDependencies, installKorvaleEditorCLI, installKorvaleEditorTools } from "./package-managers.ts";

export interface CheckDependenciesOptions {
	/** The project folder. */
	directory: string;
	/** The project file. */
	path: string;
	packageManager: string;
}

export const installingReason = "Can't play the scene now. Dependencies are still installing...";

let installation: { options: CheckDependenciesOptions; hasSucceeded: Promise<boolean> } | null = null;

/** Installs what the project needs, with the engine of this editor. Resolves with whether everything is there. */
export function checkDependencies(editor: EditorWindow, options: CheckDependenciesOptions): Promise<boolean> {
	const hasSucceeded = installAll(editor, options);
	installation = { options, hasSucceeded };
	return hasSucceeded;
}

/** Waits for an installation that goes on. If it fails, or has failed before, such as without a network, tries again. */
export async function provideDependencies(editor: EditorWindow): Promise<boolean> {
	const last = installation;
	if (last?.options.path !== editor.state.projectPath) {
		return true;
	}
	return (await last!.hasSucceeded) || checkDependencies(editor, last!.options);
}

async function installAll(editor: EditorWindow, { directory, packageManager }: CheckDependenciesOptions): Promise<boolean> {
	const setDisabledReason = (playDisabledReason: string, playEnabled = false) =>
		editor.layout.preview.setState({ playEnabled, playDisabledReason });
	const tellFailure = () => setDisabledReason("The project's packages could not be installed. Play tries it again.", true);
	setDisabledReason(installingReason);
	const notice = toast(createElement(LoadScenePrepareComponent), { duration: Number.POSITIVE_INFINITY, dismissible: false });
	try {
		const isReady = await install(editor, directory, packageManager);
		if (isReady) {
			setDisabledReason("", true);
			toast.success("Dependencies successfully updated");
			return true;
		}
		tellFailure();
	} catch (error) {
		tellFailure();
		editor.layout.console.error(`Failed to install dependencies: ${reasonOf(error)}`);
		toast.error("Dependencies could not be installed. See the console.");
	} finally {
		toast.dismiss(notice);
	}
	return false;
}

async function install({ layout }: EditorWindow, directory: string, packageManager: string): Promise<boolean> {
	/** Tells why it failed, and what follows from that. */
	const attempt = async (work: Promise<void>, outcome: string, isReasonKnown = false): Promise<boolean> => {
		try {
			await work;
			return true;
		} catch (error) {
			if (!isReasonKnown) {
				layout.console.error(`The packages of the project could not be installed: ${reasonOf(error)}`);
			}
			// Without a network, or on a full disk, the package manager is found but fails.
			const isThere = await isPackageManagerAvailable(packageManager);
			const reason = isThere ? "failed: see the console." : "is not available on your system.";
			toast.warning(`Package manager "${packageManager}" ${reason} ${outcome}`);
			return false;
		}
	};
	const readManifest = () => files.readText(paths.join(directory, "package.json")).catch(() => null);
	const manifest = await readManifest();
	const getSpecifier = await provideKorvalePackages(directory, packageManager);
	if (manifest !== null && (await readManifest()) !== manifest) {
		layout.console.log(
			'The packages of this editor are now in the project. Commit "package.json", the lock file and "korvale-packages", or take them back with "git restore".',
		);
	}
	const isInstalled = await attempt(installDependencies(packageManager, directory), "Dependencies will not be updated.");
	/** Usually it is there: the first installation includes it, since the manifest lists it. After a failure, this fails for the same reason. */
	const provide = async (name: string, add: typeof installKorvaleEditorTools): Promise<boolean> =>
		(await isPackageInstalled(directory, name, getSpecifier(name))) ||
		attempt(add(packageManager, directory, getSpecifier(name)), `Can't install "${name}" package dependency.`, !isInstalled);
	const hasTools = await provide(toolsPackage, installKorvaleEditorTools);
	void provide(commandLinePackage, installKorvaleEditorCLI);
	return isInstalled && hasTools;
}

/** At the version of the archive. Workspaces keep packages above their projects: the nearest folder that has the package decides. */
async function isPackageInstalled(folder: string, name: string, specifier: string): Promise<boolean> {
	const manifest = await files.readJson<{ version?: string }>(paths.join(folder, "node_modules", name, "package.json")).catch(() => null);
	if (manifest) {
		return specifier.includes(`-${manifest.version}-`);
	}
	const parent = paths.dirname(folder);
	return parent !== folder && isPackageInstalled(parent, name, specifier);
}
