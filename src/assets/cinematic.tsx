import { files } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { Clapperboard } from "lucide-react";
import type { Editor } from "../editor/main.tsx";
import { assetEditors } from "./asset-editors.ts";
import type { AssetKind } from "./kind.ts";
import { createJsonAsset } from "./new-asset.ts";
import { icon } from "./pictures/pictures.tsx";

export const cinematic: AssetKind = {
	get create() {
		return assetEditors.cinematic ? [[{ text: "Cinematic", make: addCinematic }]] : [];
	},
	isExperimental: true,
	Picture: icon(Clapperboard),
	async open(editor, absolutePath) {
		const { cinematic: CinematicEditor } = assetEditors;
		if (CinematicEditor) {
			const cinematic = await files.readJson<PlainRecord>(absolutePath);
			editor.layout.addLayoutTab(<CinematicEditor editor={editor} absolutePath={absolutePath} cinematic={cinematic} />, {
				title: "Cinematic Editor",
				enableClose: true,
				setAsActiveTab: true,
			});
		}
	},
};

function addCinematic(editor: Editor, folder: string): Promise<string> {
	return createJsonAsset(editor, folder, "New Cinematic", ".cinematic", {
		name: "New Cinematic",
		tracks: [],
		framesPerSecond: 60,
		outputFramesPerSecond: 60,
	});
}
