import { files } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { LayoutTemplate } from "lucide-react";
import { useLoaded } from "../ui/use-loaded.ts";
import type { AssetKind, AssetProps } from "./kind.ts";
import { icon } from "./pictures/pictures.tsx";

export const gui: AssetKind = { Picture: GuiPicture, open: { window: "gui" } };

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
