import { paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isRecord } from "../kinds/files/unread-values.ts";
import { readNote, removeNote, writeNote } from "./notes.ts";

// The last position of the editor's camera in each scene. It isn't stored in the scene's files, because every user would change
// it there, and git could not merge their work.

/** Both paths are absolute ones of folders. */
const getName = (projectPath: string, scenePath: string) => `views/${paths.relative(projectPath, scenePath)}`;

/** The record of the viewport's camera; null for a scene that was never saved here. */
export async function readSceneView(projectPath: string, scenePath: string): Promise<PlainRecord | null> {
	const view = await readNote(projectPath, getName(projectPath, scenePath));
	return isRecord(view) ? view : null;
}

/** Null removes it. */
export function writeSceneView(projectPath: string, scenePath: string, view: PlainRecord | null): Promise<void> {
	const name = getName(projectPath, scenePath);
	return view ? writeNote(projectPath, name, view) : removeNote(projectPath, name);
}

/** Keeps the view of a scene that was renamed. */
export async function moveSceneView(projectPath: string, from: string, to: string): Promise<void> {
	await writeSceneView(projectPath, to, await readSceneView(projectPath, from));
	await writeSceneView(projectPath, from, null);
}
