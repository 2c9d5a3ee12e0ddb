import { paths, system } from "desktop-shell/page";
import { isUndoRedoEnabled } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import { applyMaterialAssetToObject } from "./apply-material.ts";
import { applyParticleSetAsset } from "./apply-particle-set.ts";
import { applySoundAsset, soundExtensions } from "./apply-sound.ts";
import { applyTextureAssetToObject, textureExtensions } from "./apply-texture.tsx";

interface AppliedAsset {
	extensions: readonly string[];
	/** It decides itself on which objects it does something. */
	apply(editor: EditorWindow, object: unknown, path: string): unknown;
	/** Below the rows of the scene tree, too, where it joins the scene. */
	isForEmptyArea?: true;
}

/** What files do to the object on which they are dropped, in the viewport and in the scene tree. All others do nothing. */
const appliedAssets: readonly AppliedAsset[] = [
	{ extensions: [".material"], apply: applyMaterialAssetToObject },
	{ extensions: [".npss"], apply: applyParticleSetAsset },
	{ extensions: textureExtensions, apply: applyTextureAssetToObject },
	{ extensions: soundExtensions, apply: applySoundAsset, isForEmptyArea: true },
];

export function applyAssets(editor: EditorWindow, object: unknown, files: readonly string[], { onEmptyArea = false } = {}): void {
	if (files.length > 0 && !isUndoRedoEnabled()) {
		system.beep(); // a game runs
		return;
	}
	for (const path of files) {
		const extension = paths.extname(path).toLowerCase();
		const asset = appliedAssets.find(({ extensions }) => extensions.includes(extension));
		if (asset && (!onEmptyArea || asset.isForEmptyArea)) {
			void asset.apply(editor, object, path);
		}
	}
}
