import type { Node, PlainRecord } from "korvale";
import { ensureNodeMetadata } from "../../tools/node/metadata.ts";
import { restoreMissingReferences } from "../missing-references.ts";

/** Four spaces, one value a line: differences between two versions of a scene can be read. */
export const toFileText = (record: unknown) => JSON.stringify(record, null, 4);

/** Parents are named by number in the metadata; the engine's own key would let it look for them too early. */
export function nameParent(node: Node, record: PlainRecord): void {
	delete record.parentId;
	record.metadata = { ...record.metadata };
	if (node.parent) {
		record.metadata.parentId = node.parent.uniqueId;
	} else {
		delete record.metadata.parentId;
	}
}

export function serializeNode(node: Node): PlainRecord {
	ensureNodeMetadata(node);
	const record = node.serialize();
	nameParent(node, record);
	restoreMissingReferences(node, record);
	return record;
}
