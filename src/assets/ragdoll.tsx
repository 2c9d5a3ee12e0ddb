import { files } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { Bone } from "lucide-react";
import { getMovedPath } from "../project/assets-cache.ts";
import { assetEditors } from "./asset-editors.ts";
import type { AssetKind } from "./kind.ts";
import { icon } from "./pictures/pictures.tsx";

export const ragdoll: AssetKind = {
	Picture: icon(Bone, { className: "rounded-lg ring-2 ring-pink-500 ring-inset" }),
	async open(editor, absolutePath) {
		const { ragdoll: RagdollEditor } = assetEditors;
		if (RagdollEditor) {
			const data = await files.readJson<PlainRecord>(absolutePath);
			// Until the next save the file names the model by its old path.
			const current = { ...data, assetRelativePath: getMovedPath(data.assetRelativePath) };
			editor.layout.addLayoutTab(<RagdollEditor editor={editor} absolutePath={absolutePath} data={current} />, {
				title: "Ragdoll Editor",
				enableClose: true,
				setAsActiveTab: true,
				neighborId: "inspector",
			});
		}
	},
};
