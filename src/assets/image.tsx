/*
 * Defines the kinds for pictures and environment textures, which share one reload and mostly one
 * way of being applied to objects. Plain images also get a resize menu: the sizes are worked out
 * from the clicked file, then checked again for each selected one. Panoramas come from one factory
 * that adds a conversion of the selection. Both menus act on the browser's selection and not just
 * on the cell that was clicked.
 */
import { images, paths } from "desktop-shell/page";
import { Globe, Image, Sun } from "lucide-react";
import { applyTextureAssetToObject } from "../editor/edits/apply-texture.tsx";
import { useFileThumbnail } from "../editor/fields/texture/thumbnails.ts";
import type { Editor } from "../editor/main.tsx";
import { reloadTextures } from "../project/reload/textures.ts";
import { replaceOthers } from "../project/replace-others.ts";
import { getPowerOfTwoUntil } from "../tools/maths/power-of-two.ts";
import { runWebTask } from "../tools/web/ask-web.ts";
import { EXRIcon } from "../ui/icons.tsx";
import type { MenuEntry } from "../ui/menu-groups.tsx";
import { SpinnerUIComponent } from "../ui/spinner.tsx";
import { toast } from "../ui/toaster.tsx";
import { isAsset } from "./index.ts";
import { inspectFile } from "./inspect.ts";
import type { AssetKind, AssetProps, AssetReload } from "./kind.ts";
import { EditorInspectorImageComponent } from "./previews/image.tsx";
import { reloadAsset } from "./reload.ts";
import { convertibleThumbnail, convertSelected } from "./thumbnails/conversion.tsx";
import { DrawingThumbnail } from "./thumbnails/drawing.tsx";
import { DamagedThumbnail, ImageThumbnail, icon } from "./thumbnails/icons.tsx";
import { openEnvViewer } from "./viewers/open.ts";

const reload: AssetReload = { type: "texture", fromFile: reloadTextures };

export const image: AssetKind = {
	Thumbnail: ImageFileThumbnail,
	getMenu: getImageMenu,
	apply: applyTextureAssetToObject,
	reload,
	Preview: EditorInspectorImageComponent,
	open: inspectFile,
};

export const bitmap: AssetKind = {
	Thumbnail: icon(Image),
	apply: applyTextureAssetToObject,
	reload,
	Preview: EditorInspectorImageComponent,
	open: inspectFile,
};
/**
 * With neither drop nor apply, a file dropped in the viewport only brings up a hint.
 */
export const targa: AssetKind = { reload };
/**
 * Even an empty kind has to be exported, since the test of the kinds fails for a listed name
 * without one.
 */
export const textureData: AssetKind = {};
export const modelTexture: AssetKind = { reload };
export const colorTable: AssetKind = {};
export const drawing: AssetKind = { Thumbnail: DrawingThumbnail };
export const favicon: AssetKind = { Thumbnail: ImageThumbnail };
export const environment: AssetKind = {
	Thumbnail: icon(Globe),
	apply: applyTextureAssetToObject,
	reload,
	open: (_, path) => openEnvViewer(path),
};

/** A small copy: two dozen large textures at once would block the whole window. */
function ImageFileThumbnail(asset: AssetProps) {
	// No result yet means the spinner; a result without a url means that the picture can't be
	// shown.
	const thumbnail = useFileThumbnail(asset.path);
	if (thumbnail?.url) {
		return <img src={thumbnail.url} alt="" draggable={false} className="size-full object-contain" />;
	}
	return thumbnail ? <DamagedThumbnail {...asset} /> : <SpinnerUIComponent width={50} wrapperClass="m-auto" />;
}

/**
 * Serves as menu label and as the key by which resizeSelected finds the size again, so both must
 * use this format.
 */
const toText = ({ width, height }: { width: number; height: number }) => `${width}x${height}`;

/** Smaller powers of two, the largest first. */
function getOfferedSizes(width: number, height: number): { width: number; height: number }[] {
	const sizes = [];
	// Halving starts before the first entry, so the current size is not offered. 1024x512 starts
	// at 512x256 and ends with 32x16, because 16x8 fails the test on the height. An image with a
	// side of 16 pixels or less gets no sizes.
	for (let [w, h] = [width / 2, height / 2]; w > 8 && h > 8; w /= 2, h /= 2) {
		sizes.push({ width: getPowerOfTwoUntil(w), height: getPowerOfTwoUntil(h) });
	}
	return sizes;
}

async function getImageMenu({ editor, path }: AssetProps): Promise<MenuEntry[][]> {
	// An unreadable image counts as one without sizes: it gets no Resize entry, and the menu still
	// opens.
	const size = await images.metadata(path).catch(() => null);
	const offered = size ? getOfferedSizes(size.width, size.height) : [];
	if (!size || offered.length === 0) {
		return [];
	}
	const entries = offered.map((size) => ({ text: toText(size), run: () => resizeSelected(editor, toText(size)) }));
	return [[{ text: "Resize", groups: [[{ text: `Current: ${toText(size)}`, isDisabled: true }], entries] }]];
}

/** Each selected image that this size is offered for is cropped to it about its centre. */
async function resizeSelected(editor: Editor, chosen: string): Promise<void> {
	const { assets } = editor.layout;
	// The files are handled side by side. Each catches its own error and reports it, so one
	// failure doesn't reject the whole batch.
	const resized = await Promise.all(
		assets.state.selectedKeys
			.filter((path) => isAsset(path, "image"))
			.map(async (path) => {
				try {
					const { width, height } = await images.metadata(path);
					// A selected image may have other sizes than the clicked one. If 512x512 was
					// chosen, an image that is itself 512x512 starts at 256x256, finds no match
					// and is left as it is.
					const size = getOfferedSizes(width, height).find((size) => toText(size) === chosen);
					if (size) {
						// The resized data is complete before replaceOthers is called, so a failed
						// resize leaves the file untouched. The reload comes after the write, or
						// it would read the old picture.
						await replaceOthers(path, await images.resize(path, size.width, size.height, undefined, "cover"), "it would lose its size");
						await reloadAsset(editor, path);
					}
					return size !== undefined;
				} catch (error) {
					assets.report(`"${paths.basename(path)}" could not be resized`, error);
					return false;
				}
			}),
	);
	// Skipped files and failures both give false; without a single success there is neither a
	// message nor a refresh.
	if (resized.includes(true)) {
		toast.success("Image(s) resized successfully.", { description: "The originals are in the trash." });
		await assets.refresh();
	}
}

/**
 * The name picks which of the selected files convertSelected is asked to convert, so it has to
 * match the kind being exported.
 */
const makePanorama = (name: "panorama" | "exr", Icon: Parameters<typeof icon>[0]): AssetKind => ({
	Thumbnail: convertibleThumbnail(icon(Icon)),
	getMenu: ({ editor }) => [
		[{ text: "Convert to .env", run: () => convertSelected(editor, name, (path) => runWebTask("convertPanorama", path)) }],
	],
	apply: applyTextureAssetToObject,
	reload,
	open: (_, path) => openEnvViewer(path),
});

export const panorama = makePanorama("panorama", Sun);
export const exr = makePanorama("exr", EXRIcon);
