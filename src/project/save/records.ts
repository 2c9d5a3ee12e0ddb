import type { Node, PlainRecord } from "korvale";
import { ensureNodeMetadata } from "../../tools/node/metadata.ts";
import { restoreMissingReferences } from "../missing-references.ts";

/** Four spaces, one value a line: differences between two versions of a scene can be read. */
export const toFileText = (record: unknown) => JSON.stringify(record, null, 4);

/** A record's text as it stands in a list at the top of a file. Made once for what stands in many files. */
export const toElementText = (record: unknown) => toFileText(record).replaceAll("\n", "\n        ");

/** Lists of finished texts, as they stand at the end of a file; `appendEnd` puts them there. */
export function toFileEnd(lists: Record<string, string[]>): Uint8Array {
	const texts = Object.entries(lists).map(([key, elements]) => {
		const content = elements.length > 0 ? `\n        ${elements.join(",\n        ")}\n    ` : "";
		return `,\n    "${key}": [${content}]`;
	});
	return new TextEncoder().encode(`${texts.join("")}\n}`);
}

/** A file's text, or the pieces that are it in a row. Most texts are only compared, and joining them would cost more than that. */
export type FileText = string | [start: string, end: Uint8Array];

export const appendEnd = (text: string, end: Uint8Array): FileText => [text.slice(0, -2), end];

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
