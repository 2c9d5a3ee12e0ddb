import { files } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { Clapperboard } from "lucide-react";
import { assetEditors } from "./asset-editors.ts";
import type { AssetKind } from "./kind.ts";
import { icon } from "./pictures/pictures.tsx";

export const cinematic: AssetKind = {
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
