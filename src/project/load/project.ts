/*
 * Opens a project in a fixed order: the project file is read, interrupted replacements are
 * finished, and the settings reach the editor's state. Only then do two jobs start that don't wait
 * for each other. One asks for trust, checks the packages and then loads the plug-ins; the other
 * loads the last scene. A failure of one doesn't stop the other.
 */
import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { reasonOf } from "../../tools/reason.ts";
import { toast } from "../../ui/toaster.tsx";
import { finishReplacements, removeDrafts } from "../drafts.ts";
import { readMerged } from "../git/merge-conflicts.ts";
import { type CheckDependenciesOptions, checkDependencies, installingReason } from "../install/check-dependencies.ts";
import { choosePackageManager } from "../install/package-managers.ts";
import { findNotedScene, findScene, noteOpenScene } from "../open-scene.ts";
import { pickProjectSettings } from "../project-settings.ts";
import { listPlugins, readProjectFile } from "../read-project-file.ts";
import { isOfNewerEditor, noteStoredSettings, readSnapping } from "../save/project-file.ts";
import { loadProjectPlugins } from "./plugins.ts";
import { loadScene } from "./scene.ts";
import { askForTrust, prepareOnceTrusted } from "./trust.ts";

/** Turns the project file into the window's settings and shows the scene that was open last. Packages come beside it. */
export async function loadProject(editor: EditorWindow, path: string): Promise<void> {
	const directory = paths.dirname(path);
	const project = await readProjectFile(path, () => readMerged(path, directory, editor.layout.console));
	await finishReplacements(directory).catch((error) =>
		editor.layout.console.error(`Failed to finish what was interrupted: ${reasonOf(error)}`),
	);
	// Not awaited: drafts that can't be removed cost a warning, and opening goes on meanwhile.
	removeDrafts(directory).catch((error) => console.warn(`Half-written files of an earlier session stay: ${reasonOf(error)}`));
	const chosen = await choosePackageManager(directory, project.packageManager);
	const packageManager = chosen as NonNullable<EditorWindow["state"]["packageManager"]>; // any other text means yarn
	// Silent if the project file names no package manager, since then nothing differs from what it
	// says.
	if (project.packageManager && chosen !== project.packageManager) {
		editor.layout.console.log(`The project's packages are installed with ${chosen}, which has made its only lock file.`);
	}
	const settings = pickProjectSettings(project);
	// Only a fallback: a scene noted for this directory comes first. It also names the scene in
	// the error below, when neither lookup finds one.
	const { lastOpenedScene } = project;
	// The scene may not exist, for instance on another git branch. Then no scene is open, and the next save creates one if the
	// user has added objects.
	const scenePath = (await findNotedScene(directory)) ?? (lastOpenedScene ? await findScene(directory, lastOpenedScene) : null);
	const gizmoSnap = await readSnapping(directory, project.gizmoSnap);

	// Waits until the state is in place, because `loadProjectPlugins` takes its list from
	// `editor.state.plugins`.
	await new Promise<void>((resolve) =>
		editor.setState(
			{
				packageManager,
				projectPath: path,
				plugins: listPlugins(project).map(({ nameOrPath }) => nameOrPath),
				lastOpenedScenePath: scenePath,
				...settings,
			},
			resolve,
		),
	);
	// A project file without a build number counts as build 0.
	noteStoredSettings(editor, { version: project.version, build: project.build ?? 0, gizmoSnap });
	if (isOfNewerEditor()) {
		const message = "A newer version of the editor has saved this project. What this one doesn't know stays as it is.";
		toast.warning(message);
		editor.layout.console.warn(message);
	}
	editor.layout.forceUpdate();
	// Has to come before `prepareToRun`, which puts another reason in its place if the user
	// refuses trust.
	editor.layout.preview?.setState({ playEnabled: false, playDisabledReason: installingReason });
	editor.layout.preview?.updateGizmoSnapPreferences(gizmoSnap);
	projectConfiguration.compressedTexturesEnabled = settings.compressedTexturesEnabled;

	// Neither waits for the other: the scene needs no packages.
	prepareToRun(editor, { directory, path, packageManager }).catch((error) =>
		editor.layout.console.error(`The project can't be prepared to run: ${reasonOf(error)}`),
	);

	// A project that names no scene, and has none noted, opens without a message. One whose scene
	// is gone gets a toast that stays until it is closed.
	if (scenePath) {
		await showLastScene(editor, directory, scenePath);
	} else if (lastOpenedScene) {
		const message = `Scene "${lastOpenedScene}" does not exist.`;
		toast.error(message, { duration: Number.POSITIVE_INFINITY, closeButton: true });
		editor.layout.console.error(message);
	}
}

/** Installs packages and loads plug-ins. Both run programs of the project, so the user must trust it first. */
async function prepareToRun(editor: EditorWindow, options: CheckDependenciesOptions) {
	// A function, because it runs either at once or later, when `prepareOnceTrusted` calls it.
	const prepare = async () => {
		await checkDependencies(editor, options);
		// Reached only if the check of the packages hasn't thrown. It takes the path of the
		// project file, not the directory, as it is compared with `projectConfiguration.path`.
		void loadProjectPlugins(editor, options.path);
	};
	if (await askForTrust(options.directory)) {
		await prepare();
	} else {
		const playDisabledReason = "Can't play the scene: you have not trusted the project. The Terminal tab asks again.";
		editor.layout.preview.setState({ playEnabled: false, playDisabledReason });
		prepareOnceTrusted(prepare);
	}
}

async function showLastScene(editor: EditorWindow, directory: string, scenePath: string) {
	const { graph, inspector, preview } = editor.layout;
	try {
		await loadScene(editor, directory, scenePath);
		// Skipped when the load throws, so a scene that failed to load is neither selected nor
		// noted as open.
		inspector.setEditedObject(preview.scene ?? null);
		await noteOpenScene(editor);
	} catch {
		// `loadScene` has reported the error.
	} finally {
		// Runs after a failed load too.
		void graph.refresh();
	}
}
