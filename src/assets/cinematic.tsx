/*
 * Describes cinematics as a kind of asset: the entry for adding one writes a JSON file with no
 * tracks yet, and the editor's module is only imported when `load` is called for its tab.
 */
import { Clapperboard } from "lucide-react";
import type { Editor } from "../editor/main.tsx";
import type { AssetKind } from "./kind.ts";
import { createJsonAsset } from "./new-asset.ts";
import { icon } from "./thumbnails/icons.tsx";

export const cinematic: AssetKind = {
	create: [[{ text: "Cinematic", make: addCinematic }]],
	isExperimental: true,
	Thumbnail: icon(Clapperboard),
	open: { tab: { title: "Cinematic Editor", load: () => import("../editor/layout/cinematic/editor.tsx") } },
};

function addCinematic(editor: Editor, folder: string): Promise<string> {
	return createJsonAsset(editor, folder, "New Cinematic", "cinematic", {
		name: "New Cinematic",
		tracks: [],
		framesPerSecond: 60,
		outputFramesPerSecond: 60,
	});
}
