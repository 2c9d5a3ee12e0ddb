import { Color3, Color4, Quaternion, Vector2, Vector3 } from "korvale";
import { isColor3, isColor4, isQuaternion, isVector2, isVector3 } from "../../tools/guards/math.ts";
import type { FieldRow } from "../fields/row-kinds.ts";

/** A key of any timeline. */
interface KeyWithTangents {
	value: unknown;
	inTangent?: unknown;
	outTangent?: unknown;
}

const isPresent = (tangent: unknown) => tangent !== null && tangent !== undefined;

/** Null for values whose curve has no tangents. */
function createFlatTangent(value: unknown): unknown {
	if (typeof value === "number") {
		return 0;
	}
	const kinds: [(value: unknown) => boolean, () => unknown][] = [
		[isVector2, () => new Vector2(0, 0)],
		[isVector3, () => new Vector3(0, 0, 0)],
		[isQuaternion, () => new Quaternion(0, 0, 0, 0)],
		[isColor3, () => new Color3(0, 0, 0)],
		[isColor4, () => new Color4(0, 0, 0, 0)],
	];
	return kinds.find(([is]) => is(value))?.[1]() ?? null;
}

/** Switches for the tangents of a key, each with the field of its value below. `follow`: after each write, undo and redo included. */
export function getTangentRows(follow: () => void, asDegrees: boolean): FieldRow<KeyWithTangents>[] {
	return (["inTangent", "outTangent"] as const).flatMap((property): FieldRow<KeyWithTangents>[] => [
		{
			kind: "switch",
			label: property === "inTangent" ? "In Tangents" : "Out Tangents",
			property,
			convert: ({ value }) => ({ show: isPresent, store: (isOn: boolean) => (isOn ? createFlatTangent(value) : undefined) }),
			follow,
		},
		{ kind: "number", property, when: (key) => typeof key[property] === "number", asDegrees, follow },
		{ kind: "vector", property, when: (key) => isVector3(key[property]), asDegrees, follow },
		{
			kind: "color",
			property,
			noColorPicker: true,
			noClamp: true,
			when: (key) => isColor3(key[property]) || isColor4(key[property]),
			follow,
		},
	]);
}
