/*
 * Describes node materials to the shared graph editor: which blocks can be added, how they are
 * read and labelled, and which fields they have. The new blocks are derived from the kinds and
 * sources that the engine declares, once, when the module is loaded. `makeMaterialGraph` creates
 * the graph, and `getMaterialRows` then takes this graph, its scene and one of its blocks, since
 * the sources on offer depend on what the graph allows.
 */
import { BlockValueTypes, NodeMaterialBlock, NullEngine, nodeMaterialBlockKinds, nodeMaterialSources, Scene } from "korvale";
import type { Row } from "../../fields/row-kinds.ts";
import { Graph, type NewBlock } from "../graph/graph.ts";
import { toImageName, toKindTitle } from "../graph/titles.ts";
import { getCommonRows, getValueRows, listValues } from "../graph/value-rows.ts";

const { Float, Vector2, Vector3, Vector4, Color3, Color4 } = BlockValueTypes;

/** Sources whose own names say too little. */
const sourceTitles: Record<string, string> = {
	uv: "UV",
	uv2: "UV 2",
	color: "Vertex Color",
	world: "World Matrix",
	view: "View Matrix",
	projection: "Projection Matrix",
};

/**
 * `uv2` becomes "UV 2" by the table above, and a source that isn't in it gets a title made from
 * its name.
 */
const toSourceTitle = (source: string): string => sourceTitles[source] ?? toKindTitle(source);

/**
 * The fields are assigned after the constructor has run, so they replace its defaults.
 */
const make = (className: string, fields: Partial<NodeMaterialBlock> = {}) => Object.assign(new NodeMaterialBlock(className), fields);

/** One block has all functions, but people look for "Sin". */
const functionBlock = "MathFunctionBlock";

/**
 * Each entry holds a function and not a block, so that each use creates a new one. `Blocks` leaves
 * out the two kinds that are offered elsewhere: inputs under `Values`, and functions once for each
 * option under `Functions`.
 */
const newBlocks: Record<string, NewBlock<NodeMaterialBlock>[]> = {
	Values: [
		...listValues(
			{ Number: Float, Color: Color3, "Color with Alpha": Color4, "Vector 2": Vector2, "Vector 3": Vector3, "Vector 4": Vector4 },
			() => make("InputBlock"),
		),
		...nodeMaterialSources.map((source) => ({ title: toSourceTitle(source), make: () => make("InputBlock", { source }) })),
	],
	Blocks: Object.keys(nodeMaterialBlockKinds)
		.filter((name) => name !== "InputBlock" && name !== functionBlock)
		.map((name) => ({ title: toKindTitle(name), make: () => make(name) })),
	Functions: nodeMaterialBlockKinds[functionBlock]!.options!.map((option) => ({
		title: toKindTitle(option),
		make: () => make(functionBlock, { option }),
	})),
};

/** `scene`: contains the textures, and is never drawn. */
export const makeMaterialGraph = (rootUrl: string, scene = new Scene(new NullEngine())): Graph<NodeMaterialBlock> =>
	new Graph({
		customType: "KORVALE.NodeMaterial",
		newBlocks,
		read: (record) => NodeMaterialBlock.Parse(record, scene, rootUrl),
		requiredName: "FragmentOutputBlock",
		singleNames: ["FragmentOutputBlock", "VertexOutputBlock"],
		risk: "This may not be drawn in every game",
		// Textures are named by their image, other blocks without a source by their option, and
		// the rest by their source: `world` gives "World Matrix".
		describe: ({ isTexture, texture, source, option }) =>
			isTexture ? toImageName(texture?.name) : source === null ? toKindTitle(option) : toSourceTitle(source),
	});

/**
 * Shared by the group and the bounds, which are hidden together as soon as one of the two
 * conditions fails.
 */
const isShown = ({ hasValue, visibleInInspector }: NodeMaterialBlock) => hasValue && visibleInInspector;

/** Bounds can be any number, so a switch tells whether there is one. `getFirst`: an initial bound that doesn't change the value. */
function getBoundRows(property: "min" | "max", title: string, getFirst: (value: number) => number): Row<NodeMaterialBlock, null>[] {
	// Vectors and colours have no bounds, so both rows are left out for them.
	const isNumber = (block: NodeMaterialBlock) => isShown(block) && typeof block.value === "number";
	// Null and `undefined` both mean that there is no bound. 0 is one, so a test for truthiness
	// would be wrong here.
	const isBound = (stored: number | null | undefined) => typeof stored === "number";
	return [
		{
			kind: "switch",
			label: title,
			property,
			when: isNumber,
			// Switching on stores a first bound made from the current value: as a maximum, 0.5
			// gets 1 and 8 gets 8. Switching off stores `undefined`, which removes the key from
			// the file.
			convert: ({ value }) => ({ show: isBound, store: (isOn: boolean) => (isOn ? getFirst(value as number) : undefined) }), // asked before
		},
		{ kind: "number", label: property === "min" ? "Min" : "Max", property, when: (block) => isNumber(block) && isBound(block[property]) },
	];
}

export function getMaterialRows(graph: Graph<NodeMaterialBlock>, scene: Scene, block: NodeMaterialBlock): Row<NodeMaterialBlock, null>[] {
	const { options } = nodeMaterialBlockKinds[block.getClassName()]!; // it could be made
	// The current source stays in the list even if the graph wouldn't allow it now, as the field
	// couldn't show its own value otherwise.
	const sources = nodeMaterialSources.filter((source) => source === block.source || graph.allows(block, { source }));
	// There is no field for matrices: they come from scripts and from the sources.
	const types = Object.values(BlockValueTypes).filter((type) => type !== BlockValueTypes.Matrix || type === block.type);
	const isInput = ({ isInput }: NodeMaterialBlock) => isInput;
	return [
		...getCommonRows<NodeMaterialBlock>(),
		{
			kind: "list",
			label: "Function",
			property: "option",
			// The items are made for each block, even if this row is hidden, hence the empty list
			// for kinds without options.
			when: () => options !== undefined,
			items: (options ?? []).map((option) => ({ text: toKindTitle(option), value: option })),
		},
		{
			kind: "list",
			label: "Source",
			property: "source",
			when: isInput,
			items: [{ text: "A value", value: null }, ...sources.map((source) => ({ text: toSourceTitle(source), value: source }))],
		},
		...getValueRows(graph, block, types),
		{ kind: "switch", label: "In the inspector", property: "visibleInInspector", when: ({ hasValue }) => hasValue },
		{ kind: "text", label: "Group", property: "groupInInspector", when: isShown },
		...getBoundRows("min", "Has a minimum", (value) => Math.min(0, value)),
		...getBoundRows("max", "Has a maximum", (value) => Math.max(1, value)),
		{ kind: "texture", label: "Texture", property: "texture", when: ({ isTexture }) => isTexture, scene, hideLevel: true },
	];
}
