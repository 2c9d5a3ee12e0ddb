import { chooseFirstVersion } from "desktop-shell/json";
import { application, files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { toast } from "sonner";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { addMissingKeys, keepUnread, writeEndless } from "../../kinds/files/unread-values.ts";
import { isMissing } from "../../tools/reason.ts";
import type { GizmoSnapPreferences } from "../../tools/scene/gizmo.ts";
import { listPlugins, parseProject } from "../read-project-file.ts";
import { replaceOthers } from "../replace-others.ts";

/** The project file: what the editor remembers of a project as a whole. */
export interface ProjectFile {
	/** Package names, or paths of plug-in folders: those in the project begin with "./", others are absolute. */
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

type Plugins = ProjectFile["plugins"];

/** What the user chooses for the project. All else in its file the editor notes by itself. */
const getChosen = ({ state }: EditorWindow) => ({
	plugins: namePluginsInProject(
		state.plugins.map((nameOrPath) => ({ nameOrPath })),
		state.projectPath!,
	),
	compressedTextureSoftware: state.compressedTextureSoftware,
	compressedTexturesEnabled: state.compressedTexturesEnabled,
	compressedTexturesEnabledInPreview: state.compressedTexturesEnabledInPreview,
	compressedEtc2Enabled: state.compressedEtc2Enabled,
	compressedPvrtcEnabled: state.compressedPvrtcEnabled,
	compressedTextureQuality: state.compressedTextureQuality,
});

/** Plug-ins that lie in the project are found wherever it lies. */
function namePluginsInProject(plugins: Plugins, projectPath: string): Plugins {
	const folder = paths.dirname(projectPath);
	return plugins.map((plugin) => {
		const { nameOrPath } = plugin;
		const isInside = paths.isAbsolute(nameOrPath) && paths.isInside(folder, nameOrPath);
		return isInside ? { ...plugin, nameOrPath: `./${paths.relative(folder, nameOrPath)}` } : plugin;
	});
}

function getSettings(editor: EditorWindow): ProjectFile {
	const { state, layout } = editor;
	const { plugins, ...textures } = getChosen(editor);
	return {
		plugins,
		version: application.version,
		packageManager: state.packageManager,
		lastOpenedScene: state.lastOpenedScenePath?.replace(paths.dirname(state.projectPath!), () => ""),
		...textures,
		gizmoSnap: layout.preview?.state.gizmoSnap,
	};
}

/** The settings of this window when it last read or wrote the file. Whatever is different by now was changed here. */
let knownSettings: Partial<ProjectFile> = {};

/** The project file was read. `stored`: what it holds otherwise than the window shows it. */
export function noteStoredSettings(editor: EditorWindow, stored: Partial<ProjectFile>): void {
	knownSettings = { ...getSettings(editor), ...stored };
}

export const hasUnsavedSettings = (editor: EditorWindow): boolean =>
	Object.entries(getChosen(editor)).some(
		([key, value]) => JSON.stringify(value) !== JSON.stringify(knownSettings[key as keyof ProjectFile]),
	);

/**
 * Writes into the project file what was changed in this window. All else is left as it is there: others may have changed it
 * meanwhile, and that counts here from the next opening on.
 */
export async function saveProjectConfiguration(editor: EditorWindow): Promise<void> {
	const settings = getSettings(editor);
	if (editor.props.editedScenePath !== undefined) {
		return;
	}
	const path = editor.state.projectPath!;
	const text = await files.readText(path).catch((error) => {
		if (isMissing(error)) {
			return "{}";
		}
		throw error;
	});
	const stored: PlainRecord | null = parseProject(text);
	const joined = joinSettings(editor, stored ?? {}, settings);
	const isInConflict = chooseFirstVersion(text) !== text;
	if (!stored || isInConflict) {
		await replaceOthers(path, toText(joined), "it can't be read");
		tellOfReplacement(editor, path, isInConflict ? "contained two versions that git could not merge" : "was damaged");
	} else if (toText(joined) !== toText(stored)) {
		await files.write(path, toText(joined));
	}
	knownSettings = settings;
}

const toText = (settings: PlainRecord) => writeEndless(JSON.stringify(settings, null, 4));

function tellOfReplacement(editor: EditorWindow, path: string, reason: string): void {
	const text = `"${paths.basename(path)}" ${reason}. It was replaced, and the previous file is in the trash.`;
	editor.layout.console.warn(text);
	toast.warning(text);
}

function joinSettings(editor: EditorWindow, stored: PlainRecord, now: ProjectFile): PlainRecord {
	const joined = keepUnread(addMissingKeys(stored, now), { ...now, ...knownSettings }, now) as PlainRecord; // merging records gives a record
	if (stored.plugins === undefined) {
		return joined;
	}
	const theirs = namePluginsInProject(listPlugins(stored), editor.state.projectPath!);
	return { ...joined, plugins: joinPlugins(theirs, knownSettings.plugins ?? [], now.plugins) };
}

/** What was added and removed here, one by one, in the list as others have left it. */
function joinPlugins(stored: Plugins, before: Plugins, now: Plugins): Plugins {
	const addedByOthers = without(stored, before);
	return [...without(stored, without(before, now)), ...without(without(now, before), addedByOthers)];
}

/** One plug-in may be listed twice. */
function without(list: Plugins, removed: Plugins): Plugins {
	const names = removed.map(({ nameOrPath }) => nameOrPath);
	return list.filter((plugin) => {
		const index = names.indexOf(plugin.nameOrPath);
		return index < 0 || names.splice(index, 1).length === 0;
	});
}
