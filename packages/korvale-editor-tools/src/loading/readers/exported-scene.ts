import type { PlainRecord, Scene } from "korvale";

export interface ExportedScene {
	scene: Scene;
	/** The whole file. */
	record: PlainRecord;
	/** Folder of all files that the record names, ending in "/". */
	rootUrl: string;
}
