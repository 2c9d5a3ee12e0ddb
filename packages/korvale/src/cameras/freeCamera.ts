/*
 * Gives an aimable camera the settings and the two inputs with which a user flies it. The inputs
 * read the key lists and the sensibility from the camera at each use, so changes count without
 * attaching again. They only queue movement and rotation, which the base class applies in
 * `checkInputs`.
 */
import { Vector3 } from "../maths/vector3.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterNodeType } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import { KeyboardInput } from "./inputs/keyboardInput.ts";
import { MouseInput } from "./inputs/mouseInput.ts";
import { TargetCamera } from "./targetCamera.ts";

/** The arrow keys, and those for pages. */
const defaultKeys = { keysUp: 38, keysDown: 40, keysLeft: 37, keysRight: 39, keysUpward: 33, keysDownward: 34 };
const keyLists = Object.keys(defaultKeys) as (keyof typeof defaultKeys)[];

/** A camera that flies: keys move it, dragging rotates it. */
export class FreeCamera extends TargetCamera {
	/** Pixels of dragging for four radians. */
	angularSensibility = 1000;
	/** Key codes (character codes of the upper-case keys). */
	keysUp = [defaultKeys.keysUp];
	keysDown = [defaultKeys.keysDown];
	keysLeft = [defaultKeys.keysLeft];
	keysRight = [defaultKeys.keysRight];
	keysUpward = [defaultKeys.keysUpward];
	keysDownward = [defaultKeys.keysDownward];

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
		// Only lists that differ from their default are saved: [38] joins to "38" and is left out,
		// while [38, 87] joins to "38,87" and is written as a copy.
		for (const name of keyLists.filter((name) => this[name].join() !== String(defaultKeys[name]))) {
			record[name] = [...this[name]];
		}
		return record;
	}

	protected override readRecord(record: PlainRecord): void {
		super.readRecord(record);
		this.angularSensibility = record.angularSensibility ?? this.angularSensibility;
		// A list that is absent from the record keeps its current value, which is what allows
		// `serialize` to leave out the defaults.
		for (const name of keyLists) {
			this[name] = record[name] ?? this[name];
		}
	}
}

export class UniversalCamera extends FreeCamera {
	override getClassName(): string {
		return "UniversalCamera";
	}
}

RegisterNodeType("FreeCamera", (name, scene) => new FreeCamera(name, Vector3.Zero(), scene, false));
RegisterNodeType("UniversalCamera", (name, scene) => new UniversalCamera(name, Vector3.Zero(), scene, false));
