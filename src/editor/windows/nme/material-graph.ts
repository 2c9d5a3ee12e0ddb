import { BlockValueTypes, NodeMaterialBlock, NullEngine, nodeMaterialBlockKinds, nodeMaterialSources, Scene } from "korvale";
import type { Row } from "../../fields/row-kinds.ts";
import { Graph } from "../graph/graph.ts";
import { getCommonRows, getValueRows } from "../graph/value-rows.ts";

/** `scene`: the textures live there, and nobody draws it. */
export const makeMaterialGraph = (rootUrl: string, scene = new Scene(new NullEngine())): Graph<NodeMaterialBlock> =>
	new Graph({
		customType: "KORVALE.NodeMaterial",
		blockNames: Object.keys(nodeMaterialBlockKinds),
		make: (className) => new NodeMaterialBlock(className),
		read: (record) => NodeMaterialBlock.Parse(record, scene, rootUrl),
		requiredName: "FragmentOutputBlock",
	});

export function getMaterialRows(graph: Graph<NodeMaterialBlock>, scene: Scene, block: NodeMaterialBlock): Row<NodeMaterialBlock, null>[] {
	const { options } = nodeMaterialBlockKinds[block.getClassName()]!; // it could be made
	const sources = nodeMaterialSources.filter((source) => source === block.source || graph.allows(block, { source }));
	// There is no field for the numbers of a matrix: those come from scripts and from the sources.
	const types = Object.values(BlockValueTypes).filter((type) => type !== BlockValueTypes.Matrix || type === block.type);
	const isInput = ({ isInput }: NodeMaterialBlock) => isInput;
	const isShown = ({ hasValue, visibleInInspector }: NodeMaterialBlock) => hasValue && visibleInInspector;
	return [
		...getCommonRows<NodeMaterialBlock>(),
		{
			kind: "list",
			label: "Function",
			property: "option",
			when: () => options !== undefined,
			items: (options ?? []).map((option) => ({ text: option, value: option })),
		},
		{
			kind: "list",
			label: "Source",
			property: "source",
			when: isInput,
			items: [{ text: "A value", value: null }, ...sources.map((source) => ({ text: source, value: source }))],
		},
		...getValueRows(graph, block, types),
		{ kind: "switch", label: "In the inspector", property: "visibleInInspector", when: ({ hasValue }) => hasValue },
		{ kind: "text", label: "Group", property: "groupInInspector", when: isShown },
		{ kind: "texture", label: "Picture", property: "texture", when: ({ isTexture }) => isTexture, scene, hideLevel: true },
	];
}
