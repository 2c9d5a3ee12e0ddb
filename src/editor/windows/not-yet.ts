import type { PlainRecord } from "korvale";
import type { AssetFileOptions } from "../asset-file/asset-file.ts";
import { jsonFile } from "../asset-file/formats.ts";

/** For kinds of assets that have a window and no editor. */
export const openNothingYet = (path: string): AssetFileOptions<PlainRecord> => ({
	path,
	format: jsonFile(4),
	show() {
		throw new Error(
			"These files can't be edited here yet. They are JSON: change them in a text editor, and open the scene again to see it.",
		);
	},
	collect: () => ({}),
	savedNotice: "",
});
