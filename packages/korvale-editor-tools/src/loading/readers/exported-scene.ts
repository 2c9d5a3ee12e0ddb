import type { PlainRecord, Scene } from "korvale";

export interface ExportedScene {
	scene: Scene;
	/** The whole file. */
	record: PlainRecord;
	/** Folder of all files to which the record refers, ending in "/". */
	rootUrl: string;
	/** What the scene has had before, if this is only a part of it: that stays as it is. */
	former?: ReadonlySet<object> | null;
}

/** The one of these that has come with the scene. The same part may have been loaded before, with the same ids. */
export const findNew = <T extends { id: string }>(nodes: readonly T[], wanted: string, { former }: ExportedScene): T | null =>
	nodes.find((node) => node.id === wanted && !former?.has(node)) ?? null;
