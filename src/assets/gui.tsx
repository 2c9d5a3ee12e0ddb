import { files } from "desktop-shell/page";
import type { PlainRecord, Scene } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import { LayoutTemplate } from "lucide-react";
import type { Editor } from "../editor/main.tsx";
import { UniqueNumber } from "../tools/tools.ts";
import { useLoaded } from "../ui/use-loaded.ts";
import type { AssetKind, AssetProps } from "./kind.ts";
import { createJsonAsset, describeNew } from "./new-asset.ts";
import { icon } from "./pictures/pictures.tsx";

export const gui: AssetKind = {
	create: [[{ text: "Fullscreen GUI", make: addFullScreenGUI }]],
	Picture: GuiPicture,
	open: { window: "gui" },
};

function addFullScreenGUI(editor: Editor, folder: string): Promise<string> {
	const make = (scene: Scene) => AdvancedDynamicTexture.CreateFullscreenUI("New GUI", true, scene);
	const record = describeNew(editor, make, (gui) => ({
		...gui.serialize(),
		uniqueId: UniqueNumber.Get(),
		content: gui.serializeContent(),
		guiType: "fullscreen",
	}));
	return createJsonAsset(editor, folder, "New GUI", ".gui", record);
}

const GuiIcon = icon(LayoutTemplate);

/** Their editor stores a picture with each layout. */
async function readPicture(path: string): Promise<string | null> {
	const picture: unknown = (await files.readJson<PlainRecord | null>(path))?.base64String;
	return typeof picture === "string" && picture.startsWith("data:image/") ? picture : null;
}

function GuiPicture(asset: AssetProps) {
	const picture = useLoaded(asset.path, readPicture);
	return picture ? <img src={picture} alt="" draggable={false} className="size-full object-contain" /> : <GuiIcon {...asset} />;
}
