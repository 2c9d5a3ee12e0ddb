/*
 * Edits the tiles of a sprite map in place: what the list and the rows change is written to
 * node.tiles or to a tile in it, and the map is refreshed from there. Adding, removing and a
 * finished drag pass through editTiles, which gives runListedEdit a redo and an undo that both end
 * with a redraw. While a drag is going on, the order is written directly, and the copy taken at
 * its start lets the whole drag become one undo step. The rows of a tile refresh either that tile
 * or, for its layer, the whole map.
 */
import type { SpriteMapTileConfiguration } from "korvale-editor-tools";
import { useRef } from "react";
import { createTile, type SpriteMapNode } from "../../../../kinds/sprites/sprite-map-node.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { runListedEdit } from "../../../edits/edit.ts";
import type { RowsOf } from "../../../fields/row-kinds.ts";
import { Rows, useRowsRedraw } from "../../../fields/rows.tsx";
import { CellImage } from "./cells.tsx";
import { PickedList } from "./picked-list.tsx";

type Tile = SpriteMapTileConfiguration;

/**
 * Does nothing while the node has no map. Otherwise it passes the map its own options again, so
 * that it picks up the current tiles.
 */
const redrawMap = (node: SpriteMapNode) => node.spriteMap && node.updateFromOptions(node.spriteMap.options);

/** Changes the list of tiles, and the map with it. */
function editTiles(node: SpriteMapNode, redo: () => void, undo: () => void): void {
	const thenRedraw = (change: () => void) => () => {
		change();
		redrawMap(node);
	};
	runListedEdit({ objects: [node], redo: thenRedraw(redo), undo: thenRedraw(undo) });
}

function addTile(node: SpriteMapNode): Tile {
	const tile = createTile(`Tile ${node.tiles.length + 1}`);
	editTiles(
		node,
		() => node.tiles.push(tile),
		() => node.tiles.splice(node.tiles.indexOf(tile), 1),
	);
	return tile;
}

/** The last one stays. */
function removeTile(node: SpriteMapNode, tile: Tile): void {
	// The index is taken before the edit, so undo puts the tile back where it was. A tile that
	// isn't in the list gives -1 and is left alone.
	const index = node.tiles.indexOf(tile);
	if (index >= 0 && node.tiles.length > 1) {
		editTiles(
			node,
			() => node.tiles.splice(index, 1),
			() => node.tiles.splice(index, 0, tile),
		);
	}
}

/** Records the order of the tiles before and after a drag. */
function recordOrder(node: SpriteMapNode, before: Tile[]): void {
	const after = node.tiles;
	// Each run assigns a copy, so that later pushes and splices on node.tiles don't alter the
	// recorded order.
	const take = (tiles: Tile[]) => () => void (node.tiles = tiles.slice());
	editTiles(node, take(after), take(before));
}

/**
 * Without a map the list is empty, so the callback that reads the sprite sheet never runs. The
 * value of a frame is its index in the atlas.
 */
const listFrames = ({ spriteMap }: SpriteMapNode) =>
	(spriteMap?.atlasJSON.frames ?? []).map(({ filename, frame }, value) => ({
		key: `${value}`,
		text: filename,
		value,
		icon: <CellImage texture={spriteMap!.spriteSheet} cell={frame} size={16} />,
	}));

/** The contents of a sprite map: a list of tiles, and the fields of the selected one. */
export function Tiles({ editor, object: node }: { editor: EditorWindow; object: SpriteMapNode }) {
	const redraw = useRowsRedraw();
	const before = useRef<Tile[] | null>(null);
	const getRows = (tile: Tile): RowsOf<Tile> => {
		const { stageSize, layerCount } = node.spriteMap!.options; // else there is no list
		const show = () => node.updateTile(tile);
		const cellOptions = { kind: "vector", min: 0, max: stageSize.asArray(), step: 1, follow: show } as const;
		return [
			{ kind: "text", label: "Name", property: "name", follow: redraw },
			{ ...cellOptions, label: "Position", property: "position" },
			{ ...cellOptions, label: "Repeat Count", property: "repeatCount" },
			{ ...cellOptions, label: "Repeat Offset", property: "repeatOffset" },
			{ kind: "list", label: "Tile", property: "tile", search: true, items: listFrames(node), follow: show },
			{
				kind: "number",
				label: "Layer",
				property: "layer",
				min: 0,
				max: layerCount - 1,
				step: 1,
				// Layers count from 0, so with 3 of them the range is 0 to 2. With one there is
				// nothing to choose.
				when: () => layerCount > 1,
				follow: () => redrawMap(node),
			},
		];
	};
	return (
		<PickedList
			owner={node}
			title="Tile Sets"
			items={node.tiles}
			onAdd={() => addTile(node)}
			onRemove={(tile) => {
				removeTile(node, tile);
				redraw();
			}}
			onDragStart={() => {
				before.current = node.tiles.slice();
			}}
			onReorder={(tiles) => {
				// No undo step is made here, since this can run several times in one drag.
				node.tiles = tiles;
				redrawMap(node);
				redraw();
			}}
			onDragEnd={() => {
				// Compares by position: [A, B, C] turned into [B, A, C] differs at index 0 and is
				// recorded. A tile dropped where it started leaves no undo step.
				if (before.current?.some((tile, index) => node.tiles[index] !== tile)) {
					recordOrder(node, before.current);
					redraw();
				}
				before.current = null;
			}}
		>
			{(tile) => <Rows rows={getRows(tile)} object={tile} editor={editor} />}
		</PickedList>
	);
}
