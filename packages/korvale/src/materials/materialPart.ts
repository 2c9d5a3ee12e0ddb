import { ParseFields, type SerializedFieldKind, SerializeFields } from "../misc/fieldSerializer.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import type { Scene } from "../scene/scene.ts";

/** A group of related values, such as the sheen of a surface. Saved as an object in the material's record. */
export abstract class MaterialPart {
	static serializedFields: Record<string, SerializedFieldKind> = {};

	serialize(): PlainRecord {
		return SerializeFields(this);
	}

	readRecord(record: PlainRecord, scene: Scene, rootUrl = ""): void {
		ParseFields(this, record, scene, rootUrl);
	}
}
