/*
 * Handles `.material` files: a drawn thumbnail with an icon as fallback, a menu line that clones,
 * and a double click that picks the window by what the file's JSON says. Cloning reads the
 * original, asks for a name, and writes a changed copy into the same folder before the browser
 * refreshes and selects it.
 */
import { files, paths } from "desktop-shell/page";
import { type PlainRecord, Tools } from "korvale";
import { Palette } from "lucide-react";
import { freeNames } from "../../../../project/moves/move-assets.ts";
import { UniqueNumber } from "../../../../tools/tools.ts";
import { showAlert, showPrompt } from "../../../../ui/dialog.tsx";
import type { Editor } from "../../../main.tsx";
import type { AssetKind } from "../asset-kind.ts";
import { toJson } from "../create/new-asset.ts";
import { openInWindow } from "../open.ts";
import { openMaterialViewer } from "../viewers/open.ts";
import { isPlainName } from "../work/move.ts";
import { drawnPicture } from "./drawn-picture.tsx";
import { icon } from "./pictures.tsx";

export const materialFile: AssetKind = {
	extensions: [".material"],
	Picture: drawnPicture("material", icon(Palette)),
	getMenu: ({ editor, path }) => [[{ text: "Clone...", run: () => cloneMaterial(editor, path) }]],
	async open(editor, path) {
		const { customType } = await files.readJson<PlainRecord>(path);
		if (customType === "KORVALE.NodeMaterial") {
			openInWindow("nme")(editor, path);
		} else {
			openMaterialViewer(editor, path);
		}
	},
};

/** The copy is a material of its own: scenes tell materials apart by these numbers. */
async function cloneMaterial(editor: Editor, path: string): Promise<void> {
	const record = await files.readJson<PlainRecord>(path);
	const typed = await showPrompt("Enter the name for the cloned material", "", paths.basename(path, ".material"));
	// A cancelled prompt and a blank name both end here, before anything is written.
	if (!typed?.trim()) {
		return;
	}
	// "oak" becomes "oak.material", while "oak.material" stays as typed.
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
	// The new numbers come after the spread, so they win over those of the original; the other way
	// round, the copy would keep the old ones.
	await files.write(copy, toJson({ ...record, id: Tools.RandomId(), uniqueId: UniqueNumber.Get() }));
	await editor.layout.assets.refresh();
	editor.layout.assets.setSelectedFile(copy);
}
