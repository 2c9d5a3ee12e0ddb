/*
 * Shows `.gui` files in the assets browser and opens them. Each tile reads its file as JSON and
 * draws the picture held in `base64String`; until that is read, or where it is no image, a fixed
 * icon stands in.
 */
import { files } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { LayoutTemplate } from "lucide-react";
import { useEffect, useState } from "react";
import type { AssetKind, AssetProps } from "../asset-kind.ts";
import { openGuiEditor } from "../open.ts";
import { icon } from "./pictures.tsx";

export const guiFile: AssetKind = { extensions: [".gui"], Picture: GuiPicture, open: openGuiEditor };

const GuiIcon = icon(LayoutTemplate);

const isPicture = (value: unknown): value is string => typeof value === "string" && value.startsWith("data:image/");

/** Their editor stores a picture with each layout. */
function GuiPicture(asset: AssetProps) {
	const { path } = asset;
	const [picture, setPicture] = useState<string>();
	useEffect(() => {
		let isShown = true;
		// An answer that comes after the tile is gone, or after `path` has changed, is dropped, so
		// it can't replace the picture of another file.
		files.readJson<PlainRecord | null>(path).then(
			(layout) => isShown && isPicture(layout?.base64String) && setPicture(layout.base64String),
			() => {}, // it vanished, or is damaged: the icon stays
		);
		return () => {
			isShown = false;
		};
	}, [path]);
	return picture ? <img src={picture} alt="" draggable={false} className="size-full object-contain" /> : <GuiIcon {...asset} />;
}
