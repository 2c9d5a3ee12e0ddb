/*
 * Makes, clones, reloads and opens material files. Presets, library entries and snippets all end
 * in addMaterial, which turns a function that builds a material into a record and writes that as a
 * file. Cloning works on the stored JSON instead and builds no material. Opening reads the file
 * first, because its content decides between the node editor and the viewer.
 */
import { files, paths } from "desktop-shell/page";
import type { Material, PlainRecord, Scene } from "korvale";
import { Palette } from "lucide-react";
import { applyMaterialAssetToObject } from "../editor/edits/apply-material.ts";
import type { Editor } from "../editor/main.tsx";
import { toTextAsRead } from "../kinds/files/unread-values.ts";
import { libraryMaterialCommands, materialCommands } from "../project/material-commands.ts";
import { freeNames } from "../project/moves/move-assets.ts";
import { readNumberedFile } from "../project/numbered-files.ts";
import { followNodeMaterial, reloadMaterial } from "../project/reload/material.ts";
import { isPlainName, toFileName } from "../tools/assets/file-name.ts";
import { withNewIds } from "../tools/new-ids.ts";
import { showAlert, showPrompt } from "../ui/dialog.tsx";
import type { AssetCreation, AssetKind } from "./kind.ts";
import { createJsonAsset, describeNew } from "./new-asset.ts";
import { openAssetWindow } from "./open.ts";
import { hasSnippets, loadSnippet, parseSnippet } from "./snippet.ts";
import { icon } from "./thumbnails/icons.tsx";
import { renderedThumbnail } from "./thumbnails/rendered-thumbnail.tsx";
import { openMaterialViewer } from "./viewers/open.ts";

export const material: AssetKind = {
	create: [
		materialCommands.map(toCreation),
		[{ text: "Node Material From Snippet...", isDisabled: !hasSnippets(), make: addNodeMaterialFromSnippet }],
		[{ text: "Materials Library", entries: libraryMaterialCommands.map(toCreation) }],
	],
	Thumbnail: renderedThumbnail("material", icon(Palette)),
	getMenu: ({ editor, path }) => [[{ text: "Clone...", run: () => cloneMaterial(editor, path) }]],
	apply: applyMaterialAssetToObject,
	reload: {
		type: "material",
		fromFile: async (editor, path) => reloadMaterial(editor, await readNumberedFile(path)),
		fromNews: followNodeMaterial,
	},
	async open(editor, path) {
		// Both sorts share one extension, so only customType inside the file tells them apart.
		const { customType } = await readNumberedFile(path);
		if (customType === "KORVALE.NodeMaterial") {
			openAssetWindow("nodeMaterial", path);
		} else {
			openMaterialViewer(editor, path);
		}
	},
};

/**
 * Wraps a command that needs a scene into a menu entry that needs an editor and a folder.
 */
function toCreation({ text, make }: (typeof materialCommands)[number]): AssetCreation {
	return { text, make: (editor, folder) => addMaterial(editor, folder, make) };
}

function addMaterial(editor: Editor, folder: string, make: (scene: Scene) => Material): Promise<string> {
	const record = describeNew(editor, make, (material) => material.serialize());
	// A material with an empty name would leave the file without one, hence the fallback.
	return createJsonAsset(editor, folder, toFileName(record.name || "New Node Material"), "material", record);
}

async function addNodeMaterialFromSnippet(editor: Editor, folder: string): Promise<void> {
	const id = await showPrompt("Snippet Id", "Enter the Node Material Snippet Id you want to import");
	// A cancelled prompt and a blank id both end here, and nothing is written.
	if (id?.trim()) {
		// Loaded beforehand, because the function given to addMaterial must return its material at
		// once and can't wait.
		const snippet = await loadSnippet(id);
		await addMaterial(editor, folder, (scene) => parseSnippet(snippet, scene));
	}
}

/** Scenes tell materials apart by these ids, so the copy needs its own. */
async function cloneMaterial(editor: Editor, path: string): Promise<void> {
	// Read before the prompt, so changes saved while the dialog is open don't get into the copy.
	const record = await files.readJson<PlainRecord>(path);
	const typed = await showPrompt("Enter the name for the cloned material", "", paths.basename(path, ".material"));
	if (!typed?.trim()) {
		return;
	}
	// "Steel" and "Steel.material" both give the file "Steel.material", and the record is named
	// "Steel" either way.
	const name = typed.endsWith(".material") ? typed : `${typed}.material`;
	if (!isPlainName(name)) {
		throw new Error(`"${typed}" is not a valid file name`);
	}
	const copy = paths.join(paths.dirname(path), name);
	// Stops before the write, which would otherwise replace the other material.
	if (await files.exists(copy)) {
		showAlert("Can't clone material", `A material with name ("${name}") already exists in the current folder.`);
		return;
	}
	// Takes paths relative to the project's folder, and must be done before the new file exists. A
	// project has to be open, since projectPath is used unchecked.
	await freeNames(editor, [paths.relative(paths.dirname(editor.state.projectPath!), copy)]);
	// The name follows the spread, so it replaces the one copied from the original.
	await files.write(copy, toTextAsRead({ ...withNewIds(record), name: paths.basename(name, ".material") }, "\t"));
	await editor.layout.assets.refresh();
	editor.layout.assets.setSelectedFile(copy);
}
