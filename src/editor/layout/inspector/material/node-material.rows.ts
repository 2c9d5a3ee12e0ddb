/*
 * Builds the inspector for node materials from the blocks of their graph. The common section comes
 * first, then one for textures, then a section for each group of input blocks marked as visible. A
 * block's type picks its row from `valueRows`, and `on` binds that row to the block, so edits go
 * to the block and not to the material.
 */
import { type NodeMaterial, type NodeMaterialBlock, NodeMaterialBlockConnectionPointTypes as types } from "korvale";
import { isNodeMaterial } from "../../../../tools/guards/material.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { materialSection, sceneOf } from "./common-rows.ts";
import { NodeMaterialButton } from "./node-material-button.tsx";

const commonSection: Row<NodeMaterial> = materialSection([], [{ kind: "component", component: NodeMaterialButton }]);

const textureRow: Row<NodeMaterialBlock> = {
	kind: "texture",
	label: (block) => block.name,
	property: "texture",
	hideLevel: true,
	hideSize: true,
	scene: sceneOf,
};

const label = (block: NodeMaterialBlock) => block.name;
const tooltip = (block: NodeMaterialBlock) => block.comments;
/** Equal bounds, such as 0 and 0, mean that there are none: the graph shows the value here so that it can be changed. */
const isBounded = ({ min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY }: NodeMaterialBlock) => min < max;
/**
 * Bounds of 0 and 10 are passed on as they are; with 0 and 0, `0 < 0` is false and the row gets no
 * limit. A block with just a minimum of 5 keeps it, because the absent maximum counts as infinity.
 */
const min = (block: NodeMaterialBlock) => (isBounded(block) ? block.min : undefined);
const max = (block: NodeMaterialBlock) => (isBounded(block) ? block.max : undefined);

const vectorRow: Row<NodeMaterialBlock> = { kind: "vector", label, tooltip, property: "value" };
const colorRow: Row<NodeMaterialBlock> = { kind: "color", label, tooltip, property: "value" };

/**
 * Looked up by block type. A type without an entry yields undefined, and `getGroupSections` then
 * leaves that block out.
 */
const valueRows: Record<number, Row<NodeMaterialBlock>> = {
	[types.Float]: { kind: "number", label, tooltip, property: "value", min, max, step: 0.01 },
	[types.Int]: { kind: "number", label, tooltip, property: "value", min, max, step: 1 },
	[types.Vector2]: vectorRow,
	[types.Vector3]: vectorRow,
	[types.Vector4]: vectorRow,
	[types.Color3]: colorRow,
	[types.Color4]: colorRow,
};

/** A section for each group of inputs that the graph shows here; those of no group come first. */
function getGroupSections(material: NodeMaterial): Row<NodeMaterial>[] {
	const groups = new Map<string, NodeMaterialBlock[]>();
	for (const block of material.getInputBlocks().filter(({ visibleInInspector }) => visibleInInspector)) {
		// A missing group name and an empty one fall into the same group, whose title becomes "No
		// Group".
		const name = block.groupInInspector || "";
		groups.set(name, [...(groups.get(name) ?? []), block]);
	}
	const upper = (name: string) => name.toUpperCase();
	// Names are compared in upper case, so "base" stands before "Coat". The empty name is smaller
	// than any other, which puts it first.
	return [...groups]
		.sort(([a], [b]) => (upper(a) < upper(b) ? -1 : upper(a) > upper(b) ? 1 : 0))
		.map(([name, blocks]) => ({
			kind: "section",
			title: name || "No Group",
			rows: blocks.flatMap((block) => {
				// A block with a source takes its value from there, so it gets no row of its own.
				const row = block.source === null ? valueRows[block.type] : undefined;
				return row ? [on(() => block, [row])] : [];
			}),
		}));
}

export const inspector: ObjectInspector<NodeMaterial> = {
	accepts: isNodeMaterial,
	// A function, since the sections depend on the blocks this material's graph has.
	rows: (material) => [
		commonSection,
		{
			kind: "section",
			title: "Textures",
			when: () => material.getAllTextureBlocks().length > 0,
			rows: material.getAllTextureBlocks().map((block) => on(() => block, [textureRow])),
		},
		...getGroupSections(material),
	],
};
