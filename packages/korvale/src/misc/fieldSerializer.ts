// Serializes the fields of a class. A class lists them in a static property, to which its subclasses add theirs:
//
//     static serializedFields = { speed: "value", color: "color3", texture: "texture" } as const;

import { Color3, Color4 } from "../maths/color.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector2 } from "../maths/vector2.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { Scene } from "../scene/scene.ts";
import type { PlainRecord } from "./plainRecord.ts";
import { GetClass } from "./registries.ts";

export type SerializedFieldKind = "value" | "vector2" | "vector3" | "quaternion" | "color3" | "color4" | "texture";

interface FieldValue {
	asArray(): number[];
	clone(): unknown;
	serialize(): PlainRecord;
}

const arrayKinds: Partial<Record<SerializedFieldKind, { FromArray(array: ArrayLike<number>): unknown }>> = {
	vector2: Vector2,
	vector3: Vector3,
	quaternion: Quaternion,
	color3: Color3,
	color4: Color4,
};

type Field = [name: string, kind: SerializedFieldKind];

const knownFields = new WeakMap<object, Field[]>();

/** The fields of the object's class and of all classes above it, the topmost first. */
function fieldsOf(target: object): Field[] {
	const known = knownFields.get(target.constructor);
	if (known) {
		return known;
	}
	const fields = new Map<string, SerializedFieldKind>();
	const lists: Record<string, SerializedFieldKind>[] = [];
	for (let type = target.constructor; type && type !== Object; type = Object.getPrototypeOf(type)) {
		if (Object.hasOwn(type, "serializedFields")) {
			lists.unshift((type as unknown as { serializedFields: Record<string, SerializedFieldKind> }).serializedFields);
		}
	}
	for (const [name, kind] of lists.flatMap((list) => Object.entries(list))) {
		fields.set(name, kind);
	}
	const found = [...fields];
	knownFields.set(target.constructor, found);
	return found;
}

/** Serializes the listed fields under their own names. Plain objects and arrays stay the same. */
export function SerializeFields(source: object, record: PlainRecord = {}): PlainRecord {
	const values = source as Record<string, FieldValue | null | undefined>;
	for (const [name, kind] of fieldsOf(source)) {
		const value = values[name];
		if (value === undefined) {
			continue;
		}
		if (value === null || kind === "value") {
			record[name] = value;
		} else {
			record[name] = kind === "texture" ? value.serialize() : value.asArray();
		}
	}
	return record;
}

/** Sets the values of a record by the setters of the class. Missing keys don't change anything. */
export function ParseFields<T extends object>(target: T, record: PlainRecord, scene: Scene, rootUrl = ""): T {
	const values = target as Record<string, unknown>;
	for (const [name, kind] of fieldsOf(target)) {
		const value = record[name];
		if (value === undefined) {
			continue;
		}
		if (value === null || kind === "value") {
			values[name] = value;
		} else if (kind === "texture") {
			const texture = GetClass("KORVALE.Texture") as { Parse(record: PlainRecord, scene: Scene, rootUrl: string): unknown } | undefined;
			values[name] = texture?.Parse(value, scene, rootUrl) ?? null;
		} else {
			values[name] = arrayKinds[kind]!.FromArray(value);
		}
	}
	return target;
}

/** Copies the listed fields from source to target: clones vectors and colours, but shares textures. */
export function CopyFields(source: object, target: object): void {
	const from = source as Record<string, FieldValue | null | undefined>;
	const to = target as Record<string, unknown>;
	for (const [name, kind] of fieldsOf(source)) {
		const value = from[name];
		if (value === null || value === undefined || kind === "texture") {
			to[name] = value;
		} else {
			to[name] = kind === "value" ? structuredClone(value) : value.clone();
		}
	}
}
