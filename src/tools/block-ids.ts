import type { GraphBlock, NodeMaterial, NodeParticleSystemSet, PlainRecord } from "korvale";

interface Graph {
	attachedBlocks: readonly GraphBlock[];
	editorData: PlainRecord | null;
}

/**
 * Gives the blocks of a graph the ids that they have in its file, so that a save changes none of them. The layout is updated
 * accordingly.
 */
function normalizeBlockIds(graph: Graph, record: PlainRecord): void {
	const data: PlainRecord = structuredClone(record["editorData"] ?? {});
	const renamed = new Map<unknown, number>();
	for (const [index, block] of graph.attachedBlocks.entries()) {
		renamed.set(block.id, record["blocks"]?.[index]?.id ?? block.id);
	}
	for (const location of (data["locations"] ?? []) as PlainRecord[]) {
		location["blockId"] = renamed.get(location["blockId"]) ?? location["blockId"];
	}
	for (const [key, id] of Object.entries((data["map"] ?? {}) as PlainRecord)) {
		data["map"][key] = renamed.get(id) ?? id;
	}
	for (const block of graph.attachedBlocks) {
		block.id = renamed.get(block.id)!; // each was put there
	}
	graph.editorData = record["editorData"] ? data : null;
}

export const normalizeNodeMaterialUniqueIds: (material: NodeMaterial, record: PlainRecord) => void = normalizeBlockIds;
export const normalizeNodeParticleSystemSetUniqueIds: (set: NodeParticleSystemSet, record: PlainRecord) => void = normalizeBlockIds;
