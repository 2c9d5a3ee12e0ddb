import { files, paths } from "desktop-shell/page";
import { toast } from "sonner";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { reasonOf } from "../../tools/reason.ts";
import { defaultGizmoSnapPreferences, roundGizmoSnapSteps } from "../../tools/scene/gizmo.ts";
import { forgetAssetsCache, forgetInterruptedMoves, getMovedPath } from "../assets-cache.ts";
import { type CheckDependenciesOptions, checkDependencies, installingHindrance } from "../install/check-dependencies.ts";
import { noteStoredSettings, type ProjectFile } from "../save/project-file.ts";
import { loadProjectPlugins } from "./plugins.ts";
import { loadScene } from "./scene.ts";
import { askForTrust, prepareOnceTrusted } from "./trust.ts";

/** Turns the project file into the window's settings and shows the scene that was open last. Packages come beside it. */
export async function loadProject(editor: EditorWindow, path: string): Promise<void> {
	const directory = paths.dirname(path);
	const project = await readProjectFile(path);
	forgetAssetsCache();
	await forgetInterruptedMoves(directory);
	const packageManager = (project.packageManager ?? "yarn") as NonNullable<EditorWindow["state"]["packageManager"]>; // any other text means yarn
	// What isn't offered here stays in the file.
	const software = (project.compressedTextureSoftware ?? "PVRTexTool") as EditorWindow["state"]["compressedTextureSoftware"];
	const { lastOpenedScene } = project;
	// It may have moved after the project file was written last.
	const scenePath = lastOpenedScene ? paths.join(directory, getMovedPath(lastOpenedScene.replace(/^\//, ""))) : null;

	await new Promise<void>((resolve) =>
		editor.setState(
			{
				packageManager,
				projectPath: path,
				plugins: project.plugins.map(({ nameOrPath }) => nameOrPath),
				lastOpenedScenePath: scenePath,
				compressedTextureSoftware: software,
				compressedTexturesEnabled: project.compressedTexturesEnabled ?? false,
				compressedTexturesEnabledInPreview: project.compressedTexturesEnabledInPreview ?? false,
				compressedEtc2Enabled: project.compressedEtc2Enabled ?? false,
				compressedPvrtcEnabled: project.compressedPvrtcEnabled ?? false,
				compressedTextureQuality: project.compressedTextureQuality ?? "very-fast",
			},
			resolve,
		),
	);
	noteStoredSettings(editor);
	editor.layout.forceUpdate();
	// The project before this one may have been allowed to run; this one is not yet.
	editor.layout.preview?.setState({ playEnabled: false, playHindrance: installingHindrance });
	editor.layout.preview?.updateGizmoSnapPreferences(roundGizmoSnapSteps({ ...defaultGizmoSnapPreferences, ...project.gizmoSnap }));
	projectConfiguration.compressedTexturesEnabled = project.compressedTexturesEnabled ?? false;

	// The scene needs none of this, and neither waits for the other.
	prepareToRun(editor, { directory, path, packageManager }).catch((error) =>
		editor.layout.console.error(`The project can't be prepared to run: ${reasonOf(error)}`),
	);

	if (scenePath) {
		await showLastScene(editor, directory, scenePath, lastOpenedScene!);
	}
}

/** Whatever runs programs of the project waits for the user's trust. */
async function prepareToRun(editor: EditorWindow, options: CheckDependenciesOptions) {
	const isOpen = () => editor.state.projectPath === options.path;
	const prepare = async () => {
		if (isOpen()) {
			await checkDependencies(editor, options);
			void loadProjectPlugins(editor, options.path);
		}
	};
	prepareOnceTrusted(null);
	if (await askForTrust(options.directory)) {
		await prepare();
	} else if (isOpen()) {
		const playHindrance = "Can't play the scene: you have not trusted the project. The Terminal tab asks again.";
		editor.layout.preview.setState({ playEnabled: false, playHindrance });
		prepareOnceTrusted(prepare);
	}
}

async function readProjectFile(path: string): Promise<ProjectFile> {
	const content = await files.readJson<Partial<ProjectFile> | null>(path);
	if (typeof content !== "object" || content === null || Array.isArray(content)) {
		throw new Error(`${path} is not a project file.`);
	}
	const plugins = Array.isArray(content.plugins) ? content.plugins : [];
	return { ...content, plugins: plugins.filter((plugin) => typeof plugin?.nameOrPath === "string") };
}

async function showLastScene(editor: EditorWindow, directory: string, scenePath: string, storedPath: string) {
	const { console, graph, inspector, preview } = editor.layout;
	if (!(await files.exists(scenePath))) {
		const message = `Scene "${storedPath}" does not exist.`;
		toast.error(message);
		console.error(message);
		return;
	}
	try {
		await loadScene(editor, directory, scenePath);
		inspector.setEditedObject(preview.scene ?? null);
	} catch {
		// The loader has told the user.
	} finally {
		void graph.refresh();
	}
}
