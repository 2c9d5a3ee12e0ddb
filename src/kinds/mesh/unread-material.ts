import { NodeMaterial, type PlainRecord, type Scene, StandardMaterial } from "korvale";

/** Why nothing could be made of the record of a material. */
export function explainUnread(record: PlainRecord, scene: Scene): string {
	if (record.customType !== "KORVALE.NodeMaterial") {
		return `nothing is known of "${record.customType}"`;
	}
	const material = new NodeMaterial("", scene);
	try {
		material.parseSerializedObject(record);
		return "its graph is broken";
	} catch (error) {
		return (error as Error).message;
	} finally {
		material.dispose();
	}
}

/** Stands in for a material of an unknown kind. A save writes it back unchanged. */
export class UnreadMaterial extends StandardMaterial {
	private readonly _getRecord: () => PlainRecord;

	constructor(record: PlainRecord, scene: Scene) {
		super(record.name ?? "", scene);
		this._getRecord = () => record;
		this.id = record.id ?? this.id;
		this.uniqueId = record.uniqueId ?? this.uniqueId;
	}

	override getClassName(): string {
		return "UnreadMaterial";
	}

	override serialize(): PlainRecord {
		return structuredClone(this._getRecord());
	}
}
