import {
	BlockValueTypes,
	NodeMaterialBlock,
	NullEngine,
	nodeMaterialBlockKinds,
	nodeMaterialSources,
	type PlainRecord,
	readBlocks,
	Scene,
} from "korvale";
import { useMemo } from "react";
import type { EditorWindows } from "../../../tools/editor-windows.ts";
import { jsonFile } from "../../asset-file/formats.ts";
import type { Row } from "../../fields/row-kinds.ts";
import { Graph } from "../graph/graph.ts";
import { getCommonRows, getValueRows } from "../graph/value-rows.ts";
import { GraphWindow } from "../graph/window.tsx";
import { MaterialPreview } from "./preview.tsx";

/** A material's file while its graph is edited. Its pictures lie in a scene that nobody draws. */
export class MaterialGraph {
	readonly scene = new Scene(new NullEngine());
	readonly graph = new Graph<NodeMaterialBlock>({
		blockNames: Object.keys(nodeMaterialBlockKinds),
		make: (className) => new NodeMaterialBlock(className),
		read: (record) => NodeMaterialBlock.Parse(record, this.scene, this.rootUrl),
		requiredName: "FragmentOutputBlock",
	});
	/** All that the file holds besides the graph. */
	private _record: PlainRecord = {};

	constructor(readonly rootUrl: string) {}

	show(record: PlainRecord): void {
		if (record.customType !== "KORVALE.NodeMaterial") {
			throw new Error(`It holds no graph but a material of the class "${record.customType ?? "KORVALE.StandardMaterial"}".`);
		}
		const blocks = readBlocks(record, this.graph.kind.read);
		if (!blocks.some((block) => block.getClassName() === this.graph.kind.requiredName)) {
			throw new Error("Its graph has no block that gives the colour of a pixel.");
		}
		this._record = record;
		this.graph.show({ blocks, editorData: record.editorData ?? null });
	}

	collect(): PlainRecord {
		const { editorData } = this.graph;
		return { ...this._record, blocks: this.graph.blocks.map((block) => block.serialize()), ...(editorData && { editorData }) };
	}

	getRows(block: NodeMaterialBlock): Row<NodeMaterialBlock, null>[] {
		const { options } = nodeMaterialBlockKinds[block.getClassName()]!; // it could be made
		const sources = nodeMaterialSources.filter((source) => source === block.source || this.graph.allows(block, { source }));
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
			...getValueRows(this.graph, block, Object.values(BlockValueTypes)),
			{ kind: "switch", label: "In the inspector", property: "visibleInInspector", when: ({ hasValue }) => hasValue },
			{ kind: "text", label: "Group", property: "groupInInspector", when: isShown },
			{ kind: "texture", label: "Picture", property: "texture", when: ({ isTexture }) => isTexture, scene: this.scene, hideLevel: true },
		];
	}
}

export default function NodeMaterialEditorWindow({ filePath, rootUrl = "" }: EditorWindows["nodeMaterial"]) {
	const material = useMemo(() => new MaterialGraph(rootUrl), [rootUrl]);
	return (
		<GraphWindow
			title="Node Material Editor"
			rootUrl={rootUrl || undefined}
			graph={material.graph}
			getRows={(block) => material.getRows(block)}
			preview={<MaterialPreview material={material} />}
			file={{
				path: filePath,
				format: jsonFile(4),
				savedNotice: "Material saved",
				news: "material",
				show: (record) => material.show(record),
				collect: () => material.collect(),
			}}
		/>
	);
}
