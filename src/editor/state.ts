import { tryGetExperimentalFeaturesEnabledFromLocalStorage } from "../tools/local-storage.ts";

/** What the parts of one editor window share. Only settings and switches; the scene itself lives in the viewport. */
export interface EditorState {
	/** Package names or folder paths of the project's plug-ins. */
	plugins: string[];
	/** The scene folder shown in the viewport; saving writes this scene. */
	lastOpenedScenePath: string | null;
	/** The project file. */
	projectPath: string | null;
	/** Absent until the project is loaded. */
	packageManager?: "npm" | "yarn" | "pnpm" | "bun";

	compressedTextureSoftware: "PVRTexTool" | "Khronos KTX-Software";
	/** Compressed variants are made at export. */
	compressedTexturesEnabled: boolean;
	/** The viewport shows compressed variants that were made before. */
	compressedTexturesEnabledInPreview: boolean;
	compressedEtc2Enabled: boolean;
	compressedPvrtcEnabled: boolean;
	compressedTextureQuality: string;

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
		compressedTextureSoftware: "PVRTexTool",
		compressedTexturesEnabled: false,
		compressedTexturesEnabledInPreview: false,
		compressedEtc2Enabled: false,
		compressedPvrtcEnabled: false,
		compressedTextureQuality: "very-fast",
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
