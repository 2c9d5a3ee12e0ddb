/*
 * Describes node particle systems to the shared graph editor: the new blocks, how they are read
 * and labelled, which wires are refused, and the fields. An image is edited through a `BlockImage`
 * instead of the block, because choosing one also changes the embedded data.
 */
import { BlockValueTypes, NodeParticleBlock, nodeParticleBlockKinds } from "korvale";
import { on, type Row } from "../../fields/row-kinds.ts";
import { Graph, type NewBlock } from "../graph/graph.ts";
import { toImageName, toKindTitle } from "../graph/titles.ts";
import { getCommonRows, getValueRows, listValues } from "../graph/value-rows.ts";
import { refuseMixture } from "./contents.ts";

/**
 * Serves twice: for the new value blocks, and for the types that the fields of a value offer.
 */
const valueTypes = { Number: BlockValueTypes.Float, Vector: BlockValueTypes.Vector3, Color: BlockValueTypes.Color4 };

const newBlocks: Record<string, NewBlock<NodeParticleBlock>[]> = {
	Values: listValues(valueTypes, () => new NodeParticleBlock("InputBlock")),
	Blocks: Object.keys(nodeParticleBlockKinds)
		.filter((name) => name !== "InputBlock")
		.map((name) => ({ title: toKindTitle(name), make: () => new NodeParticleBlock(name) })),
};

/** A chosen image replaces the one embedded in the file. When it is removed, the embedded one is used again. */
class BlockImage {
	/**
	 * The embedded image is remembered at construction, so this has to happen before the first
	 * `url` is set, which clears it in the block.
	 */
	constructor(
		private readonly _block: NodeParticleBlock,
		private readonly _embedded = _block.textureDataUrl,
	) {}

	get url(): string | null {
		return this._block.url;
	}

	set url(url: string | null) {
		this._block.url = url;
		this._block.textureDataUrl = url ? null : this._embedded;
	}
}

const images = new WeakMap<NodeParticleBlock, BlockImage>();

/** One object for each block, since undo steps write into it. */
function getImage(block: NodeParticleBlock): BlockImage {
	// A second call has to return the first object: a new one, made after an image was chosen,
	// would remember null as the embedded image. The weak map lets it go together with its block.
	const image = images.get(block) ?? new BlockImage(block);
	images.set(block, image);
	return image;
}

export const makeEffectGraph = (): Graph<NodeParticleBlock> =>
	new Graph({
		customType: "KORVALE.NodeParticleSystemSet",
		newBlocks,
		read: NodeParticleBlock.Parse,
		// The name of a chosen image comes first. "Embedded" only appears if that name is empty.
		describe: ({ url, textureDataUrl }) => toImageName(url) || (textureDataUrl ? "Embedded" : ""),
		refuse: refuseMixture,
		risk: "A wire does nothing",
	});

export const getEffectRows = (graph: Graph<NodeParticleBlock>, block: NodeParticleBlock): Row<NodeParticleBlock, null>[] => [
	...getCommonRows<NodeParticleBlock>(),
	...getValueRows(graph, block, Object.values(valueTypes)),
	on(
		(block: NodeParticleBlock) => (block.isTexture ? getImage(block) : null),
		[{ kind: "asset", label: "Image", property: "url", assetType: "image" }],
	),
];
