/*
 * Converts geometries to plain records for JSON and back. Both directions go through
 * `vertexKinds`, so a kind is written and read under the same key. Reading has two steps, and the
 * first, which only collects arrays, needs no scene.
 */
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import type { Scene } from "../scene/index.ts";
import { Geometry } from "./geometry.ts";
import { vertexKinds } from "./vertexBuffer.ts";
import { VertexData } from "./vertexData.ts";

/** Plain numbers for JSON. Spreading or `Array.from` take many times as long for a large mesh. */
export function toPlainNumbers(data: ArrayLike<number>): number[] {
	const numbers = new Array<number>(data.length);
	for (let at = 0; at < data.length; at++) {
		numbers[at] = data[at]!;
	}
	return numbers;
}

export function vertexDataToRecord(geometry: Geometry): PlainRecord {
	const record: PlainRecord = { id: geometry.id, uniqueId: geometry.uniqueId };
	if (geometry.metadata) {
		record.metadata = CopyRecord(geometry.metadata);
	}
	for (const { kind, key } of vertexKinds) {
		const array = geometry.getVertexBuffer(kind);
		if (array) {
			record[key] = toPlainNumbers(array.data);
			// One updatable kind marks the whole record, and reading then makes all kinds
			// updatable.
			if (array.isUpdatable) {
				record.updatable = true;
			}
		}
	}
	// Missing indices are written as an empty list, which reading turns back into null.
	record.indices = toPlainNumbers(geometry.getIndices() ?? []);
	return record;
}

/** Reads the arrays that a record holds under its keys; null when it has no positions. */
export function readVertexData(record: PlainRecord): VertexData | null {
	if (!record.positions?.length) {
		return null;
	}
	const data = new VertexData();
	for (const { field, key } of vertexKinds) {
		// Arrays are taken over without a copy, so they stay shared with the record.
		data[field] = record[key]?.length ? record[key] : null;
	}
	data.indices = record.indices?.length ? record.indices : null;
	return data;
}

export function geometryFromRecord(record: PlainRecord, scene: Scene): Geometry | null {
	const data = readVertexData(record);
	if (!data) {
		return null;
	}
	const geometry = new Geometry(record.id ?? "", scene, data, record.updatable === true);
	// The constructor has already given the geometry a new id, which stays when the record has
	// none.
	geometry.uniqueId = record.uniqueId ?? geometry.uniqueId;
	geometry.metadata = record.metadata ? CopyRecord(record.metadata) : null;
	return geometry;
}
