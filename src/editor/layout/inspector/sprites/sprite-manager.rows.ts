/*
 * Describes the inspector of a sprite manager node. The sheet component always shows, because the
 * node gets its manager from the sheet chosen there; the settings follow once a manager exists.
 * Their rows are written for the manager rather than the node, and `on` leads from one to the
 * other.
 */
import type { SpriteManager } from "korvale";
import type { SpriteManagerNode } from "../../../../kinds/sprites/sprite-manager-node.ts";
import { isSpriteManagerNode } from "../../../../tools/guards/sprites.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { alphaModes } from "../alpha-modes.ts";
import { nameRow } from "../common-rows.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { Sheet } from "./sheet.tsx";

/**
 * Frames of an atlas bring their own sizes, so the fields for a common cell size show only without
 * one.
 */
const hasCells = (manager: SpriteManager) => manager.atlas === null;
/**
 * A missing texture counts as 0 by 0, which the limits below treat as unknown.
 */
const getSheetSize = ({ texture }: SpriteManager) => texture?.getSize() ?? { width: 0, height: 0 };

const managerRows: Row<SpriteManager>[] = [
	{ kind: "number", label: "Capacity", property: "capacity", min: 1, max: 100_000, step: 1 },
	{
		kind: "number",
		label: "Cell Width",
		property: "cellWidth",
		min: 1,
		// A texture 512 pixels wide allows cells up to 512. A width of 0 would put the maximum
		// below the minimum of 1, so `||` turns it into no limit, which `??` wouldn't do.
		max: (manager) => getSheetSize(manager).width || Number.POSITIVE_INFINITY,
		step: 1,
		when: hasCells,
	},
	{
		kind: "number",
		label: "Cell Height",
		property: "cellHeight",
		min: 1,
		max: (manager) => getSheetSize(manager).height || Number.POSITIVE_INFINITY,
		step: 1,
		when: hasCells,
	},
	{ kind: "switch", label: "Pixel Perfect", property: "pixelPerfect" },
	{
		kind: "list",
		label: "Blend Mode",
		property: "blendMode",
		items: alphaModes,
	},
	{ kind: "switch", label: "Fog Enabled", property: "fogEnabled" },
	{ kind: "switch", label: "Disable Depth Write", property: "disableDepthWrite" },
	{ kind: "switch", label: "Use Logarithmic Depth", property: "useLogarithmicDepth" },
];

export const inspector: ObjectInspector<SpriteManagerNode> = {
	accepts: isSpriteManagerNode,
	rows: [
		{ kind: "section", title: "Common", rows: [nameRow] },
		scriptsRow,
		{ kind: "section", title: "Assets", rows: [{ kind: "component", component: Sheet }] },
		{
			kind: "section",
			title: "Sprite Manager",
			// Keeps the rows away while the getter below has only null to give them.
			when: ({ spriteManager }) => spriteManager !== null,
			rows: [on(({ spriteManager }) => spriteManager, managerRows)],
		},
	],
};
