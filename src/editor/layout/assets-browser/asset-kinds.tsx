/*
 * Ties file endings to the picture, menu and double-click action that the browser uses for them.
 * The table is plain data, and the lookups at the end search it from top to bottom by the ending
 * of a path. Entries without getMenu or open simply add no lines and no action of their own.
 */
import { paths } from "desktop-shell/page";
import { Blend, FileCode, FileMusic, FileText, FileType, Globe, Image, LampCeiling, Sparkles } from "lucide-react";
import logo from "../../../../assets/icon.svg";
import { EXRIcon } from "../../../ui/icons.tsx";
import { openInCodeEditor } from "../../code-editor.ts";
import type { AssetKind } from "./asset-kind.ts";
import { guiFile } from "./kinds/gui.tsx";
import { hdrFile, imageFile } from "./kinds/image.tsx";
import { jsonFile } from "./kinds/json.tsx";
import { materialFile } from "./kinds/material.tsx";
import { modelFile } from "./kinds/model.tsx";
import { FilePicture, icon } from "./kinds/pictures.tsx";
import { sceneFolder } from "./kinds/scene.tsx";
import { getScriptMenu } from "./kinds/script.ts";
import { cinematicFile, navmeshFolder, ragdollFile } from "./kinds/tab-editors.tsx";
import { inspectFile, openInWindow } from "./open.ts";
import { openEnvViewer } from "./viewers/open.ts";

/**
 * The one table of asset kinds: how files with an ending show, what their menus offer, what a double click opens. A kind
 * with more than a line has a file in kinds/. An ending that stands here twice belongs to the first.
 */
export const assetKinds: AssetKind[] = [
	sceneFolder,
	navmeshFolder,
	materialFile,
	imageFile,
	{ extensions: [".bmp"], Picture: icon(Image), open: inspectFile },
	{ extensions: [".svg", ".ico"], Picture: FilePicture },
	hdrFile,
	{ extensions: [".env"], Picture: icon(Globe), open: (_, path) => openEnvViewer(path) },
	{ extensions: [".exr"], Picture: icon(EXRIcon) },
	modelFile,
	{ extensions: [".blend"], Picture: icon(Blend) },
	guiFile,
	cinematicFile,
	{ extensions: [".npss"], Picture: icon(Sparkles), open: openInWindow("npe") },
	ragdollFile,
	jsonFile,
	{ extensions: [".js"], Picture: icon(FileCode, { className: "text-yellow-500" }), getMenu: getScriptMenu, open: openInCodeEditor },
	{ extensions: [".jsx"], Picture: icon(FileCode, { className: "text-yellow-500" }), open: openInCodeEditor },
	{ extensions: [".ts", ".tsx"], Picture: icon(FileCode, { className: "text-blue-500" }), open: openInCodeEditor },
	{ extensions: [".fx"], Picture: icon(FileCode), open: openInCodeEditor },
	{ extensions: [".css"], Picture: icon(FileType) },
	{ extensions: [".md"], Picture: icon(FileText, { size: 80 }), open: inspectFile },
	{ extensions: [".mp3", ".wav", ".wave"], Picture: icon(FileMusic), open: inspectFile },
	{ extensions: [".kvleditor"], Picture: () => <img src={logo} alt="" draggable={false} className="m-auto size-16" /> },
	{ extensions: [".ies"], Picture: icon(LampCeiling) },
];

/**
 * Lower case, because the table lists its endings that way and the comparison is exact: "Rock.BMP"
 * has to arrive as ".bmp".
 */
export const getExtension = (path: string): string => paths.extname(path).toLowerCase();

/**
 * The result is undefined for an ending that no entry lists, so callers have to cope with files of
 * no kind. "clip.WAVE" becomes ".wave" and finds the entry that it shares with ".mp3" and ".wav".
 */
export const getAssetKind = (path: string): AssetKind | undefined => {
	const extension = getExtension(path);
	// Whole endings are compared, not beginnings: ".js" doesn't cover ".jsx", which is why each
	// has to be listed.
	return assetKinds.find(({ extensions }) => extensions.includes(extension));
};

/** Folders with these endings are single assets. */
export const getPackageExtensions = (): string[] => assetKinds.filter(({ isPackage }) => isPackage).flatMap(({ extensions }) => extensions);
