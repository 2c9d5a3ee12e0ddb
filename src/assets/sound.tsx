/*
 * Describes two kinds of sound assets: both are applied by the same function, but only the first
 * brings a thumbnail, a preview and a way to open it.
 */
import { FileMusic } from "lucide-react";
import { applySoundAsset } from "../editor/edits/apply-sound.ts";
import { inspectFile } from "./inspect.ts";
import type { AssetKind } from "./kind.ts";
import { EditorInspectorSoundComponent } from "./previews/sound.tsx";
import { icon } from "./thumbnails/icons.tsx";

export const sound: AssetKind = {
	Thumbnail: icon(FileMusic),
	apply: applySoundAsset,
	isAppliedAnywhere: true,
	Preview: EditorInspectorSoundComponent,
	open: inspectFile,
};
export const ogg: AssetKind = { apply: applySoundAsset, isAppliedAnywhere: true };
