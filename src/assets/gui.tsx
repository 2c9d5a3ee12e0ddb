/*
 * Keeps GUI layouts as JSON assets: creates them, drops them into the scene, reloads them and
 * shows them in the browser. A dropped file goes through the importer, and what comes back is
 * added to the scene by createObjects. Reloading takes the same path whether the data was read
 * from disk or sent by another window. The thumbnail needs no rendering, because it reads an image
 * stored in the file.
 */
import { files, paths } from "desktop-shell/page";
import type { PlainRecord, Scene } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import { LayoutTemplate } from "lucide-react";
import { createObjects } from "../editor/edits/create-objects.ts";
import { expectArrival } from "../editor/edits/late-arrival.ts";
import type { Editor } from "../editor/main.tsx";
import { tellFailure } from "../editor/tell-failure.ts";
import { applyImportedGuiFile } from "../project/load/gui.ts";
import { readNumberedFile } from "../project/numbered-files.ts";
import { reloadGuiTexture } from "../project/reload/gui.ts";
import { UniqueNumber } from "../tools/tools.ts";
import { useLoaded } from "../ui/use-loaded.ts";
import type { AssetKind, AssetProps } from "./kind.ts";
import { createJsonAsset, describeNew } from "./new-asset.ts";
import { icon } from "./thumbnails/icons.tsx";

export const gui: AssetKind = {
	create: [[{ text: "Fullscreen GUI", make: addFullScreenGUI }]],
	Thumbnail: GuiThumbnail,
	drop: dropGui,
	reload: {
		type: "gui",
		fromFile: async (editor, path) => reloadGuiTexture(editor, await readNumberedFile(path)),
		fromNews: reloadGuiTexture,
	},
	open: { window: "gui" },
};

async function dropGui(editor: Editor, path: string): Promise<void> {
	// Taken before the first await, so it dates from the drop and not from the end of the import.
	const arrival = expectArrival(editor);
	try {
		const gui = await applyImportedGuiFile(editor, path);
		if (gui) {
			// An import that yields nothing ends here without a message; only a thrown error is
			// told to the user.
			createObjects(editor, () => [gui], arrival);
		}
	} catch (error) {
		tellFailure(editor, error, `"${paths.basename(path)}" can't be shown: `);
	}
}

function addFullScreenGUI(editor: Editor, folder: string): Promise<string> {
	const make = (scene: Scene) => AdvancedDynamicTexture.CreateFullscreenUI("New GUI", true, scene);
	// Keys after the spread win, so the fresh uniqueId replaces one that serialize() may have
	// written.
	const record = describeNew(editor, make, (gui) => ({
		...gui.serialize(),
		uniqueId: UniqueNumber.Get(),
		content: gui.serializeContent(),
		guiType: "fullscreen",
	}));
	return createJsonAsset(editor, folder, "New GUI", "gui", record);
}

const GuiIcon = icon(LayoutTemplate);

/** Their editor stores a preview image with each layout. */
async function readImage(path: string): Promise<string | null> {
	const image: unknown = (await files.readJson<PlainRecord | null>(path))?.base64String;
	return typeof image === "string" && image.startsWith("data:image/") ? image : null;
}

function GuiThumbnail(asset: AssetProps) {
	const image = useLoaded(asset.path, readImage);
	// Undefined while loading and null without a usable image both end in the plain icon.
	if (!image) {
		return <GuiIcon {...asset} />;
	}
	// Most of a menu is transparent: dark buttons alone are lost on a dark panel.
	return <img src={image} alt="" draggable={false} className="m-auto max-h-full max-w-full rounded-sm bg-[#5d616b]" />;
}
