import { BlockValueTypes, NodeParticleBlock, nodeParticleBlockKinds, type PlainRecord, readBlocks } from "korvale";
import { useMemo } from "react";
import type { EditorWindows } from "../../../tools/editor-windows.ts";
import { jsonFile } from "../../asset-file/formats.ts";
import type { Row } from "../../fields/row-kinds.ts";
import { Graph } from "../graph/graph.ts";
import { getCommonRows, getValueRows } from "../graph/value-rows.ts";
import { GraphWindow } from "../graph/window.tsx";
import { EffectPreview } from "./preview.tsx";

const valueTypes = [BlockValueTypes.Float, BlockValueTypes.Vector3, BlockValueTypes.Color4];

/** The file of an effect while its graph is edited. */
export class EffectGraph {
	readonly graph = new Graph<NodeParticleBlock>({
		blockNames: Object.keys(nodeParticleBlockKinds),
		make: (className) => new NodeParticleBlock(className),
		read: NodeParticleBlock.Parse,
		requiredName: "ParticleSystemBlock",
	});
	/** All that the file holds besides the graph. */
	private _record: PlainRecord = {};

	show(record: PlainRecord): void {
		if (record.customType !== "KORVALE.NodeParticleSystemSet") {
			throw new Error("It is no set of particle systems.");
		}
		this._record = record;
		this.graph.show({ blocks: readBlocks(record, this.graph.kind.read), editorData: record.editorData ?? null });
	}

	readonly collect = (): PlainRecord => {
		const { editorData } = this.graph;
		return { ...this._record, blocks: this.graph.blocks.map((block) => block.serialize()), ...(editorData && { editorData }) };
	};

	getRows(block: NodeParticleBlock): Row<NodeParticleBlock, null>[] {
		return [
			...getCommonRows<NodeParticleBlock>(),
			...getValueRows(this.graph, block, valueTypes),
			{ kind: "asset", label: "Picture", property: "url", assetType: "image", when: ({ isTexture }) => isTexture },
		];
	}
}

export default function NodeParticleEditorWindow({ filePath, rootUrl = "" }: EditorWindows["nodeParticleSystemSet"]) {
	const effect = useMemo(() => new EffectGraph(), []);
	return (
		<GraphWindow
			title="Node Particle System Editor"
			rootUrl={rootUrl || undefined}
			graph={effect.graph}
			getRows={(block) => effect.getRows(block)}
			preview={<EffectPreview effect={effect} rootUrl={rootUrl} />}
			file={{
				path: filePath,
				format: jsonFile(4),
				savedNotice: "Particle System saved",
				news: "particle-system",
				show: (record) => effect.show(record),
				collect: effect.collect,
			}}
		/>
	);
}
