import { application, files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import type { GizmoSnapPreferences } from "../../tools/scene/gizmo.ts";
import { isMissing } from "../scene-folder.ts";

/** The project file: what the editor remembers of a project as a whole. */
export interface ProjectFile {
	/** Package names, or absolute paths of plug-in folders. */
	plugins: { nameOrPath: string }[];
	version?: string;
	packageManager?: string;
	/** In the project, beginning with "/". */
	lastOpenedScene?: string;
	compressedTextureSoftware?: string;
	compressedTexturesEnabled?: boolean;
	compressedTexturesEnabledInPreview?: boolean;
	compressedEtc2Enabled?: boolean;
	compressedPvrtcEnabled?: boolean;
	compressedTextureQuality?: string;
	gizmoSnap?: Partial<GizmoSnapPreferences>;
}

/** What the user chooses for the project. All else in its file the editor notes by itself. */
const getChosen = ({ state }: EditorWindow) => ({
	plugins: state.plugins.map((nameOrPath) => ({ nameOrPath })),
	compressedTextureSoftware: state.compressedTextureSoftware,
	compressedTexturesEnabled: state.compressedTexturesEnabled,
	compressedTexturesEnabledInPreview: state.compressedTexturesEnabledInPreview,
	compressedEtc2Enabled: state.compressedEtc2Enabled,
	compressedPvrtcEnabled: state.compressedPvrtcEnabled,
	compressedTextureQuality: state.compressedTextureQuality,
});

let stored = "";

/** The project file has what the window shows. */
export function noteStoredSettings(editor: EditorWindow): void {
	stored = JSON.stringify(getChosen(editor));
}

export const hasUnsavedSettings = (editor: EditorWindow): boolean => JSON.stringify(getChosen(editor)) !== stored;

/** Writes the settings of the window into the project file, and leaves alone what they say nothing about. */
export async function saveProjectConfiguration(editor: EditorWindow): Promise<ProjectFile> {
	const { state, props, layout } = editor;
	const path = state.projectPath!;
	const folder = paths.dirname(path);
	const chosen = getChosen(editor);
	const { plugins, ...textures } = chosen;
	const settings: ProjectFile = {
		plugins,
		version: application.version,
		packageManager: state.packageManager,
		lastOpenedScene: state.lastOpenedScenePath?.replace(folder, () => ""),
		...textures,
		gizmoSnap: layout.preview?.state.gizmoSnap,
	};
	if (props.editedScenePath === undefined) {
		const text = await files.readText(path).catch((error) => {
			if (isMissing(error)) {
				return "";
			}
			throw error;
		});
		const others = Object.entries(parse(text)).filter(([key]) => !Object.hasOwn(settings, key));
		const changed = JSON.stringify({ ...settings, ...Object.fromEntries(others) }, null, 4);
		if (changed !== text) {
			await files.write(path, changed);
		}
		stored = JSON.stringify(chosen);
	}
	return settings;
}

/** A damaged file is no reason to lose the settings: it is written anew. */
function parse(text: string): object {
	try {
		return JSON.parse(text) ?? {};
	} catch {
		return {};
	}
}
