import { defaultProjectSettings, type ProjectSettings } from "../project/project-settings.ts";
import { tryGetExperimentalFeaturesEnabledFromLocalStorage } from "../tools/local-storage.ts";

/** What the parts of one editor window share. Only settings and switches; the scene itself lives in the viewport. */
export interface EditorState extends ProjectSettings {
	/** Package names or folder paths of the project's plug-ins. */
	plugins: string[];
	/** The scene folder shown in the viewport; saving writes this scene. */
	lastOpenedScenePath: string | null;
	/** The project file. */
	projectPath: string | null;
	/** Absent until the project is loaded. */
	packageManager?: "npm" | "yarn" | "pnpm" | "bun";

	enableExperimentalFeatures: boolean;
	/** Which of the tabs that the menus tick are in the layout. */
	openedTabs: string[];
	assistantOpen: boolean;
	assistantWorkState: "idle" | "working" | "waiting";

	editProject: boolean;
	editPreferences: boolean;
	generateProject: boolean;

	nodeJSAvailable: boolean;
	visualStudioCodeAvailable: boolean;
}

export function createEditorState(projectPath: string | null): EditorState {
	return {
		plugins: [],
		lastOpenedScenePath: null,
		projectPath,
		...defaultProjectSettings,
		enableExperimentalFeatures: tryGetExperimentalFeaturesEnabledFromLocalStorage(),
		openedTabs: [],
		assistantOpen: false,
		assistantWorkState: "idle",
		editProject: false,
		editPreferences: false,
		generateProject: false,
		nodeJSAvailable: false,
		visualStudioCodeAvailable: false,
	};
}
