/*
 * Lets the user choose where the sprites of a manager node come from. Switching between the two
 * kinds only changes what this panel shows; the node changes when an image or an atlas is chosen,
 * through edits that replace its whole sheet. Neither is accepted while the game runs.
 */
import type { BaseTexture } from "korvale";
import { useState } from "react";
import type { SpriteManagerNode } from "../../../../kinds/sprites/sprite-manager-node.ts";
import { isGameRunning } from "../../../../tools/activity.ts";
import { isTexture } from "../../../../tools/guards/texture.ts";
import { getAssetPath } from "../../../../tools/project-configuration.ts";
import { ToggleGroup, ToggleGroupItem } from "../../../../ui/toggle-group.tsx";
import type { EditorWindow } from "../../../editor-window.ts";
import { Searched } from "../../../fields/search.ts";
import { EditorInspectorTextureField } from "../../../fields/texture/texture.tsx";
import { AtlasZone } from "./atlas-zone.tsx";
import { SheetCells } from "./cells.tsx";
import { changeAtlas, changeImage } from "./change-sheet.ts";

interface SheetProps {
	editor: EditorWindow;
	object: SpriteManagerNode;
}

/** The source of the sprites: an image with cells of equal size, or an atlas that defines the position of each frame. */
export function Sheet({ editor, object: node }: SheetProps) {
	// The node only decides the first value. If the user switches a node with an image to
	// "Packed", the atlas zone appears, but the cells stay hidden until an atlas is loaded,
	// because the kinds don't match.
	const [isPacked, setPacked] = useState(node.atlasJsonRelativePath !== null);
	return (
		<Searched label="Texture Atlas Unpacked Packed">
			<ToggleGroup type="single" value={isPacked ? "packed" : "unpacked"} onValueChange={(kind) => kind && setPacked(kind === "packed")}>
				<ToggleGroupItem value="unpacked">Unpacked</ToggleGroupItem>
				<ToggleGroupItem value="packed">Packed</ToggleGroupItem>
			</ToggleGroup>
			{isPacked ? <Atlas editor={editor} object={node} /> : <SheetImage editor={editor} object={node} />}
			{node.spriteManager && isPacked === (node.atlasJsonRelativePath !== null) && <SheetCells node={node} manager={node.spriteManager} />}
		</Searched>
	);
}

function SheetImage({ editor, object: node }: SheetProps) {
	const change = (texture: BaseTexture | null) => {
		// This must come before the disposal below, which would otherwise destroy the texture that
		// the present sheet draws with.
		if (texture === node.spritesheet) {
			return;
		}
		// Null has two causes here: the field was cleared, or the texture isn't of a usable kind
		// or has no path. The condition below tells them apart by `texture`.
		const path = texture && isTexture(texture) ? getAssetPath(texture.name) : null;
		texture?.dispose(); // sheets load their texture in their own way
		// A cleared field removes the sheet, and a texture with a path replaces it. A texture
		// without a path changes nothing, so a wrong choice can't remove the sprites.
		if (!isGameRunning() && (path || !texture)) {
			changeImage(node, path);
		}
	};
	return (
		<EditorInspectorTextureField
			label="Texture"
			object={{ texture: node.spritesheet }}
			property="texture"
			scene={editor.layout.preview.scene!}
			hideLevel
			hideSize
			hideInvert
			noPopover
			noUndoRedo
			onChange={change}
		/>
	);
}

function Atlas({ editor, object: node }: SheetProps) {
	// A rejection of `changeAtlas` passes through to `AtlasZone`, which shows the reason.
	const take = async (path: string) => {
		if (!isGameRunning()) {
			await changeAtlas(node, path);
		}
	};
	return <AtlasZone editor={editor} path={node.atlasJsonRelativePath} onDrop={take} />;
}
