import { application } from "desktop-shell/page";
import { createElement } from "react";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isPackageManagerAvailable } from "../../tools/process.ts";
import { reasonOf } from "../../tools/reason.ts";
import { toast } from "../../ui/toaster.tsx";
import { commandLinePackage, provideKorvalePackages, toolsPackage } from "./korvale-packages.ts";
import { isPackageInstalled } from "./look-up.ts";
import { LoadScenePrepareComponent } from "./notice.tsx";
import { installDependencies, installKorvaleEditorCLI, installKorvaleEditorTools } from "./package-managers.ts";

export interface CheckDependenciesOptions {
	/** The project folder. */
	directory: string;
	/** The project file. */
	path: string;
	packageManager: string;
}

export const installingReason = "Can't play the scene now. Dependencies are still installing...";

/** Installs what the project needs, with the engine of this editor. Play becomes available when everything is there. */
export async function checkDependencies(
	editor: EditorWindow,
	{ directory, path, packageManager }: CheckDependenciesOptions,
): Promise<void> {
	const setDisabledReason = (reason: string) =>
		editor.state.projectPath === path && editor.layout.preview.setState({ playEnabled: reason === "", playDisabledReason: reason });
	const tellFailure = () => setDisabledReason("Can't play the scene: its packages could not be installed.");
	setDisabledReason(installingReason);
	const notice = toast(createElement(LoadScenePrepareComponent), { duration: Number.POSITIVE_INFINITY, dismissible: false });
	try {
		const isReady = await install(editor, directory, packageManager);
		if (isReady && editor.state.projectPath === path) {
			setDisabledReason("");
			toast.success("Dependencies successfully updated");
		} else {
			tellFailure();
		}
	} catch (error) {
		tellFailure();
		editor.layout.console.error(`Failed to install dependencies: ${reasonOf(error)}`);
		toast.error("Dependencies could not be installed. See the console.");
	} finally {
		toast.dismiss(notice);
	}
}

async function install({ layout }: EditorWindow, directory: string, packageManager: string): Promise<boolean> {
	const report = (reason: string) => layout.console.error(`The packages of the project could not be installed:\n${reason}`);
	const warn = async (outcome: string) => {
		// Without a network, or on a full disk, the package manager is found but fails.
		const isThere = await isPackageManagerAvailable(packageManager);
		const reason = isThere ? "failed: see the console." : "is not available on your system.";
		toast.warning(`Package manager "${packageManager}" ${reason} ${outcome}`);
	};
	const getSpecifier = await provideKorvalePackages(directory, packageManager);

	const installCode = await installDependencies(packageManager, directory, report);
	if (installCode !== 0) {
		await warn("Dependencies will not be updated.");
	}
	// The others would fail for the same reason.
	const reportOther = installCode === 0 ? report : undefined;

	// The first installation usually includes these packages, since the manifest lists them.
	const tools = getSpecifier(toolsPackage);
	let toolsCode = 0;
	if (tools && !(await isPackageInstalled(directory, toolsPackage, application.version))) {
		toolsCode = await installKorvaleEditorTools(packageManager, directory, tools, reportOther);
		if (toolsCode !== 0) {
			await warn(`Can't install "${toolsPackage}" package dependency.`);
		}
	}
	const commandLine = getSpecifier(commandLinePackage);
	if (commandLine && !(await isPackageInstalled(directory, commandLinePackage, application.version))) {
		void installKorvaleEditorCLI(packageManager, directory, commandLine, reportOther).then((code) => {
			if (code !== 0) {
				void warn(`Can't install "${commandLinePackage}" package dependency.`);
			}
		});
	}
	return installCode === 0 && toolsCode === 0;
}
