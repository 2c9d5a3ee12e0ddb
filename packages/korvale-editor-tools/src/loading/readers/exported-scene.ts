import type { PlainRecord, Scene } from "korvale";

export interface ExportedScene {
	scene: Scene;
	/** The whole file. */
	record: PlainRecord;
	/** Folder of all files to which the record refers, ending in "/". */
	rootUrl: string;
}
