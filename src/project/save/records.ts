import type { Node, PlainRecord } from "korvale";
import { ensureNodeMetadata } from "../../tools/node/metadata.ts";
import { restoreMissingReferences } from "../missing-references.ts";

/** Four spaces, one value a line: differences between two versions of a scene can be read. */
export const toFileText = (record: unknown) => JSON.stringify(record, null, 4);

/** A record's text as it stands in a list at the top of a file. Made once for what stands in many files. */
export const toElementText = (record: unknown) => toFileText(record).replaceAll("\n", "\n        ");

/** Adds lists of finished texts to the end of a file's text. The pieces in a row are the new text. */
export function appendLists(text: string, lists: Record<string, string[]>): string[] {
	const pieces = [text.slice(0, -2)];
	for (const [key, elements] of Object.entries(lists)) {
		pieces.push(`,\n    "${key}": [`);
		for (const [index, element] of elements.entries()) {
			pieces.push(index === 0 ? "\n        " : ",\n        ", element);
		}
		pieces.push(elements.length > 0 ? "\n    ]" : "]");
	}
	pieces.push("\n}");
	return pieces;
}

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
