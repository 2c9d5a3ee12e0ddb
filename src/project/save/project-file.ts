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

/** Writes the settings of the window into the project file, and leaves alone what they say nothing about. */
export async function saveProjectConfiguration(editor: EditorWindow): Promise<ProjectFile> {
	const { state, props, layout } = editor;
	const path = state.projectPath!;
	const folder = paths.dirname(path);
	const settings: ProjectFile = {
		plugins: state.plugins.map((nameOrPath) => ({ nameOrPath })),
		version: application.version,
		packageManager: state.packageManager,
		lastOpenedScene: state.lastOpenedScenePath?.replace(folder, () => ""),
		compressedTextureSoftware: state.compressedTextureSoftware,
		compressedTexturesEnabled: state.compressedTexturesEnabled,
		compressedTexturesEnabledInPreview: state.compressedTexturesEnabledInPreview,
		compressedEtc2Enabled: state.compressedEtc2Enabled,
		compressedPvrtcEnabled: state.compressedPvrtcEnabled,
		compressedTextureQuality: state.compressedTextureQuality,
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
