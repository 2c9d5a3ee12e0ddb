import { Vector3 } from "../maths/vector3.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterNodeType } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import { KeyboardInput } from "./inputs/keyboardInput.ts";
import { MouseInput } from "./inputs/mouseInput.ts";
import { TargetCamera } from "./targetCamera.ts";

/** Flies: keys move it, dragging turns it. */
export class FreeCamera extends TargetCamera {
	/** Pixels of dragging for four radians. */
	angularSensibility = 1000;
	/** Key codes (character codes of the upper-case keys); the arrow keys at first. */
	keysUp = [38];
	keysDown = [40];
	keysLeft = [37];
	keysRight = [39];
	keysUpward = [33];
	keysDownward = [34];

	constructor(name: string, position: Vector3, scene: Scene, setActiveIfNone = true) {
		super(name, position, scene, setActiveIfNone);
		this.inputs.add(new KeyboardInput());
		this.inputs.add(new MouseInput());
	}

	override getClassName(): string {
		return "FreeCamera";
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.angularSensibility = this.angularSensibility;
		return record;
	}

	protected override readRecord(record: PlainRecord): void {
		super.readRecord(record);
		this.angularSensibility = record.angularSensibility ?? this.angularSensibility;
	}
}

export class UniversalCamera extends FreeCamera {
	override getClassName(): string {
		return "UniversalCamera";
	}
}

RegisterNodeType("FreeCamera", (name, scene) => new FreeCamera(name, Vector3.Zero(), scene, false));
RegisterNodeType("UniversalCamera", (name, scene) => new UniversalCamera(name, Vector3.Zero(), scene, false));
