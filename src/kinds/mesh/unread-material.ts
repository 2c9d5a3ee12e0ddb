import { type PlainRecord, type Scene, StandardMaterial } from "korvale";

/** Stands for a material of a kind that is not known here. Saved, it is what it was. */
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
