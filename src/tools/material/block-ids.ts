import type { NodeMaterial, PlainRecord } from "korvale";

/** Gives the blocks of a graph the ids that they have in its file, so that a save changes none; the layout follows. */
export function normalizeNodeMaterialUniqueIds(material: NodeMaterial, record: PlainRecord): void {
	const data: PlainRecord = structuredClone(record["editorData"] ?? {});
	const renamed = new Map<unknown, number>();
	for (const [index, block] of material.attachedBlocks.entries()) {
		renamed.set(block.id, record["blocks"]?.[index]?.id ?? block.id);
	}
	for (const location of (data["locations"] ?? []) as PlainRecord[]) {
		location["blockId"] = renamed.get(location["blockId"]) ?? location["blockId"];
	}
	for (const [key, id] of Object.entries((data["map"] ?? {}) as PlainRecord)) {
		data["map"][key] = renamed.get(id) ?? id;
	}
	for (const block of material.attachedBlocks) {
		block.id = renamed.get(block.id)!; // each was put there
	}
	material.editorData = record["editorData"] ? data : null;
}
