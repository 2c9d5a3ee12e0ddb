import { BlockValueTypes, NodeParticleBlock, nodeParticleBlockKinds } from "korvale";
import type { Row } from "../../fields/row-kinds.ts";
import { Graph } from "../graph/graph.ts";
import { getCommonRows, getValueRows } from "../graph/value-rows.ts";

const valueTypes = [BlockValueTypes.Float, BlockValueTypes.Vector3, BlockValueTypes.Color4];

export const makeEffectGraph = (): Graph<NodeParticleBlock> =>
	new Graph({
		customType: "KORVALE.NodeParticleSystemSet",
		blockNames: Object.keys(nodeParticleBlockKinds),
		make: (className) => new NodeParticleBlock(className),
		read: NodeParticleBlock.Parse,
	});

export const getEffectRows = (graph: Graph<NodeParticleBlock>, block: NodeParticleBlock): Row<NodeParticleBlock, null>[] => [
	...getCommonRows<NodeParticleBlock>(),
	...getValueRows(graph, block, valueTypes),
	{ kind: "asset", label: "Picture", property: "url", assetType: "image", when: ({ isTexture }) => isTexture },
];
