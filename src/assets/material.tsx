import { files, paths } from "desktop-shell/page";
import { type PlainRecord, Tools } from "korvale";
import { Palette } from "lucide-react";
import type { Editor } from "../editor/main.tsx";
import { freeNames } from "../project/moves/move-assets.ts";
import { isPlainName } from "../tools/assets/file-name.ts";
import { UniqueNumber } from "../tools/tools.ts";
import { showAlert, showPrompt } from "../ui/dialog.tsx";
import type { AssetKind } from "./kind.ts";
import { toJson } from "./new-asset.ts";
import { openAssetWindow } from "./open.ts";
import { drawnPicture } from "./pictures/drawn-picture.tsx";
import { icon } from "./pictures/pictures.tsx";
import { openMaterialViewer } from "./viewers/open.ts";

export const material: AssetKind = {
	Picture: drawnPicture("material", icon(Palette)),
	getMenu: ({ editor, path }) => [[{ text: "Clone...", run: () => cloneMaterial(editor, path) }]],
	async open(editor, path) {
		const { customType } = await files.readJson<PlainRecord>(path);
		if (customType === "KORVALE.NodeMaterial") {
			openAssetWindow("nodeMaterial", path);
		} else {
			openMaterialViewer(editor, path);
		}
	},
};

/** The copy is a material of its own: scenes tell materials apart by these numbers. */
async function cloneMaterial(editor: Editor, path: string): Promise<void> {
	const record = await files.readJson<PlainRecord>(path);
	const typed = await showPrompt("Enter the name for the cloned material", "", paths.basename(path, ".material"));
	if (!typed?.trim()) {
		return;
	}
	const name = typed.endsWith(".material") ? typed : `${typed}.material`;
	if (!isPlainName(name)) {
		throw new Error(`"${typed}" is no name for a file`);
	}
	const copy = paths.join(paths.dirname(path), name);
	if (await files.exists(copy)) {
		showAlert("Can't clone material", `A material with name ("${name}") already exists in the current folder.`);
		return;
	}
	await freeNames(editor, [paths.relative(paths.dirname(editor.state.projectPath!), copy)]);
	await files.write(copy, toJson({ ...record, id: Tools.RandomId(), uniqueId: UniqueNumber.Get() }));
	await editor.layout.assets.refresh();
	editor.layout.assets.setSelectedFile(copy);
}
