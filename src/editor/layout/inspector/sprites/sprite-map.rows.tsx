/*
 * Describes the inspector of a sprite map node, which has two states. Without a map it offers a
 * drop zone for an atlas; with one, the options and tiles take the place of that zone. Since the
 * rows depend on `spriteMap`, they must be drawn again once a map appears, whether from a drop or
 * from a load that was still under way.
 */
import { maxStageSize } from "korvale-editor-tools";
import { useEffect } from "react";
import type { SpriteMapNode } from "../../../../kinds/sprites/sprite-map-node.ts";
import { isSpriteMapNode } from "../../../../tools/guards/sprites.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { tellFollowers } from "../../../edits/edit.ts";
import type { Row } from "../../../fields/row-kinds.ts";
import { useRowsRedraw } from "../../../fields/rows.tsx";
import { nameRow, positionRow, rotationRow } from "../common-rows.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { AtlasZone } from "./atlas-zone.tsx";
import { Tiles } from "./tiles.tsx";

const hasMap = ({ spriteMap }: SpriteMapNode) => spriteMap !== null;

function Atlas({ editor, object: node }: { editor: EditorWindow; object: SpriteMapNode }) {
	// Redraws the rows rather than this component alone, because the section around it has to give
	// way to the options.
	const redraw = useRowsRedraw();
	useEffect(() => {
		let isShown = true;
		// Loading can end after the panel has closed or moved to another node, hence the flag. If
		// there is still no map, the drop zone stays and nothing needs drawing.
		void node.whenLoaded().then(() => isShown && node.spriteMap && redraw());
		return () => {
			isShown = false;
		};
	}, [node, redraw]);
	const take = async (path: string) => {
		// If this rejects, the next line is skipped and `AtlasZone` reports the reason.
		await node.buildFromAbsolutePath(path);
		tellFollowers(node);
	};
	return <AtlasZone editor={editor} path={node.atlasJsonRelativePath} onDrop={take} />;
}

/** The map is laid out anew at each step. */
const follow = (node: SpriteMapNode) => node.spriteMap && node.updateFromOptions(node.spriteMap.options);

/**
 * The property paths run through `spriteMap`, so these rows need a map, which the condition of
 * their section ensures. A layer count changed from 1 to 3 is first written into the options;
 * `follow` then passes that same options object back to the node.
 */
const optionRows: Row<SpriteMapNode>[] = [
	{ kind: "number", label: "Layer Count", property: "spriteMap.options.layerCount", min: 1, max: 8, step: 1, follow },
	{ kind: "vector", label: "Stage Size", property: "spriteMap.options.stageSize", min: 1, max: maxStageSize, step: 1, follow },
	{ kind: "vector", label: "Output Size", property: "spriteMap.options.outputSize", min: 1, step: 1, follow },
	{ kind: "vector", label: "Color Multiply", property: "spriteMap.options.colorMultiply", min: 0, max: 1, step: 1, follow },
];

export const inspector: ObjectInspector<SpriteMapNode> = {
	accepts: isSpriteMapNode,
	rows: [
		{ kind: "section", title: "Common", rows: [nameRow] },
		{ kind: "section", title: "Transforms", rows: [positionRow, rotationRow] },
		scriptsRow,
		{ kind: "section", title: "Sprite Map", when: (node) => !hasMap(node), rows: [{ kind: "component", component: Atlas }] },
		{ kind: "section", title: "Sprite Map Options", when: hasMap, rows: optionRows },
		{ kind: "section", title: "Tiles", when: hasMap, rows: [{ kind: "component", component: Tiles }] },
	],
};
