import type { Node, PlainRecord } from "korvale";
import type { FileText } from "./scene-file-kind.ts";
import { writeEndless } from "./unread-values.ts";

/** Four spaces, and one value on each line, so that git can compare and merge two versions of a scene. */
export const toFileText = (record: unknown) => writeEndless(JSON.stringify(record, null, 4));

/** A record's text as it stands in a list at the top level of a file. Created once for records that are part of many files. */
export const toElementText = (record: unknown) => toFileText(record).replaceAll("\n", "\n        ");

/** Lists of finished texts, as they stand at the end of a file; `appendEnd` puts them there. */
export function toFileEnd(lists: Record<string, string[]>): Uint8Array {
	const texts = Object.entries(lists).map(([key, elements]) => {
		const content = elements.length > 0 ? `\n        ${elements.join(",\n        ")}\n    ` : "";
		return `,\n    "${key}": [${content}]`;
	});
	return new TextEncoder().encode(`${texts.join("")}\n}`);
}

export const appendEnd = (text: string, end: Uint8Array): FileText => [text.slice(0, -2), end];

/** Parents are named by number in the metadata; the engine's own key would let it look for them too early. */
export function nameParent(node: Node, record: PlainRecord): void {
	delete record.parentId;
	placeMetadata(record);
	record.metadata = { ...record.metadata };
	if (node.parent) {
		record.metadata.parentId = node.parent.uniqueId;
	} else {
		delete record.metadata.parentId;
	}
}

/** A node without metadata gets some when it is read. The key stands where it then will: a save must not change the file again. */
export function placeMetadata(record: PlainRecord): void {
	if (record.metadata) {
		return;
	}
	const entries = Object.entries(record);
	const later = entries.slice(entries.findIndex(([key]) => key === "isEnabled") + 1);
	for (const [key] of later) {
		delete record[key];
	}
	Object.assign(record, { metadata: {} }, Object.fromEntries(later));
}

/** All that the file of a mesh holds. */
export const getMaterials = (file: PlainRecord | null): PlainRecord[] => [...(file?.materials ?? []), ...(file?.multiMaterials ?? [])];
