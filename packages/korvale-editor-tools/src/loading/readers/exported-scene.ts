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
