import { Color3 } from "../maths/color.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterNodeType } from "../misc/registries.ts";
import type { Node } from "../scene/index.ts";
import { Mesh } from "./mesh.ts";

/** Lines instead of triangles: each pair of indices is one. */
export class LinesMesh extends Mesh {
	/** Multiplied with the colours of the vertices, where there are any. */
	color = new Color3(1, 1, 1);
	alpha = 1;

	override getClassName(): string {
		return "LineMesh";
	}

	override clone(name: string, parent: Node | null = null, ...rest: [boolean?, boolean?, boolean?]): LinesMesh | null {
		const clone = super.clone(name, parent, ...rest) as LinesMesh; // clones are of their source's class
		clone.color.copyFrom(this.color);
		clone.alpha = this.alpha;
		return clone;
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.color = this.color.asArray();
		record.alpha = this.alpha;
		return record;
	}

	override _readRecord(record: PlainRecord): void {
		this.color = record.color ? Color3.FromArray(record.color) : this.color;
		this.alpha = record.alpha ?? this.alpha;
	}
}

RegisterNodeType("LineMesh", (name, scene) => new LinesMesh(name, scene));
