import { chooseFirstVersion } from "desktop-shell/json";
import { application, files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isSame, type Merged, merge, nameValues } from "../../kinds/files/merge/merge.ts";
import { toTextAsRead } from "../../kinds/files/unread-values.ts";
import { buildNumber } from "../../tools/build-number.ts";
import { ifMissing } from "../../tools/reason.ts";
import { defaultGizmoSnapPreferences, type GizmoSnapPreferences, roundGizmoSnapSteps } from "../../tools/scene/gizmo.ts";
import { toast } from "../../ui/toaster.tsx";
import { readMerged } from "../git/merge-conflicts.ts";
import { parseRecord } from "../load/read-files.ts";
import { readNote, writeNote } from "../notes.ts";
import { findScene, noteOpenScene } from "../open-scene.ts";
import { type ProjectSettings, pickProjectSettings } from "../project-settings.ts";
import { listPlugins } from "../read-project-file.ts";
import { replaceOthers } from "../replace-others.ts";

/** The project file: what the editor remembers of a project as a whole. */
export interface ProjectFile extends Partial<ProjectSettings> {
	/** Package names, or paths of plug-in folders: those in the project begin with "./", others are absolute. */
	plugins: { nameOrPath: string }[];
	version?: string;
	/** The highest number of a build that has saved the project. */
	build?: number;
	packageManager?: string;
	/** In the project, beginning with "/". */
	lastOpenedScene?: string;
	gizmoSnap?: Partial<GizmoSnapPreferences>;
}

/** How the user snaps, in all windows of this project. Others who share the project file have steps of their own. */
const snappingNote = "snapping";

export async function readSnapping(projectFolder: string, stored?: Partial<GizmoSnapPreferences>): Promise<GizmoSnapPreferences> {
	const chosen = await readNote<Partial<GizmoSnapPreferences>>(projectFolder, snappingNote);
	return roundGizmoSnapSteps({ ...defaultGizmoSnapPreferences, ...stored, ...chosen });
}

type Plugins = ProjectFile["plugins"];

/** Makes paths of plug-ins in the project relative, so that they stay valid when the project is moved. */
function namePluginsInProject(plugins: Plugins, projectPath: string): Plugins {
	const folder = paths.dirname(projectPath);
	return plugins.map((plugin) => {
		const { nameOrPath } = plugin;
		const isInside = paths.isAbsolute(nameOrPath) && paths.isInside(folder, nameOrPath);
		return isInside ? { ...plugin, nameOrPath: `./${paths.relative(folder, nameOrPath)}` } : plugin;
	});
}

function getSettings({ state, layout }: EditorWindow): ProjectFile {
	const plugins = state.plugins.map((nameOrPath) => ({ nameOrPath }));
	return {
		plugins: namePluginsInProject(plugins, state.projectPath!),
		version: application.version,
		build: Math.max(buildNumber, knownSettings.build ?? 0) || undefined,
		packageManager: state.packageManager,
		lastOpenedScene: undefined, // added by each save, if the scene still exists
		...pickProjectSettings(state),
		gizmoSnap: layout.preview?.state.gizmoSnap,
	};
}

/** This window's settings when it last read or wrote the file. Those that differ now were changed here. */
let knownSettings: Partial<ProjectFile> = {};

/** Call this after the project file was read. `stored`: values that differ between the file and the window. */
export function noteStoredSettings(editor: EditorWindow, stored: Partial<ProjectFile>): void {
	knownSettings = { ...getSettings(editor), ...stored };
}

/** Then what this one doesn't know may well mean something. */
export const isOfNewerEditor = (): boolean => (knownSettings.build ?? 0) > buildNumber;

/** Whether the user has chosen other plug-ins or textures since. What the editor notes by itself doesn't count. */
export const hasUnsavedSettings = (editor: EditorWindow): boolean =>
	!isSame(getSettings(editor), knownSettings, new Set(["version", "build", "gizmoSnap"]));

/**
 * Writes the settings that were changed in this window to the project file. Changes by others stay in the file, and take effect
 * here when the project is opened again.
 */
export async function saveProjectConfiguration(editor: EditorWindow): Promise<void> {
	const settings = getSettings(editor);
	const path = editor.state.projectPath!;
	if (settings.gizmoSnap && !isSame(settings.gizmoSnap, knownSettings.gizmoSnap)) {
		await writeNote(paths.dirname(path), snappingNote, settings.gizmoSnap);
	}
	if (editor.props.editedScenePath !== undefined) {
		knownSettings = settings;
		return;
	}
	await noteOpenScene(editor);
	const text = await readMerged(path, paths.dirname(path), editor.layout.console).catch(ifMissing("{}"));
	const stored = parseRecord(text);
	const { value, conflicts } = await mergeSettings(editor, stored ?? {}, settings);
	const merged = toTextAsRead(value as PlainRecord, 4); // merging records gives a record
	const reason = explainReplacement(text, stored, conflicts);
	if (reason) {
		await replaceOthers(path, merged, `it ${reason}`);
		const news = `"${paths.basename(path)}" ${reason}. It was replaced, and the previous file is in the trash.`;
		editor.layout.console.warn(news);
		toast.warning(news);
	} else if (!isSame(value, stored)) {
		await files.write(path, merged);
	}
	knownSettings = settings;
}

/** Why the file can't just be overwritten, so that it goes to the trash; null if it can. */
function explainReplacement(text: string, stored: PlainRecord | null, conflicts: string[][]): string | null {
	if (!stored) {
		return "was damaged";
	}
	if (chooseFirstVersion(text) !== text) {
		return "contained two versions that git could not merge";
	}
	return conflicts.length > 0 ? `was changed here and by others (${nameValues(conflicts)})` : null;
}

async function mergeSettings({ state }: EditorWindow, stored: PlainRecord, settings: ProjectFile): Promise<Merged> {
	const projectFolder = paths.dirname(state.projectPath!);
	const { lastOpenedScene, plugins } = stored;
	const firstScene = (lastOpenedScene && (await findScene(projectFolder, lastOpenedScene))) || state.lastOpenedScenePath;
	const build = Math.max(settings.build ?? 0, stored.build ?? 0) || undefined;
	const ours = { ...settings, build, lastOpenedScene: firstScene ? `/${paths.relative(projectFolder, firstScene)}` : lastOpenedScene };
	const theirs = { ...stored, ...(plugins && { plugins: namePluginsInProject(listPlugins(stored), state.projectPath!) }) };
	// Settings that the file doesn't contain yet are new, and weren't removed by others.
	const before = Object.entries({ ...knownSettings, lastOpenedScene }).filter(([key]) => key in stored);
	return merge({ before: Object.fromEntries(before), theirs, ours });
}
