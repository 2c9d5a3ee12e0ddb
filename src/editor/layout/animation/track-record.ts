import { Animation, GetPropertyByPath } from "korvale";
import { isRecord } from "../../../kinds/files/unread-values.ts";
import { reasonOf } from "../../../tools/reason.ts";

/** How many numbers a value of each type has. */
const lengths: Record<number, number> = {
	[Animation.ANIMATIONTYPE_FLOAT]: 1,
	[Animation.ANIMATIONTYPE_VECTOR2]: 2,
	[Animation.ANIMATIONTYPE_VECTOR3]: 3,
	[Animation.ANIMATIONTYPE_QUATERNION]: 4,
	[Animation.ANIMATIONTYPE_COLOR3]: 3,
	[Animation.ANIMATIONTYPE_COLOR4]: 4,
	[Animation.ANIMATIONTYPE_MATRIX]: 16,
};

function isValue(value: unknown, type: number): boolean {
	if (type === Animation.ANIMATIONTYPE_FLOAT) {
		return Number.isFinite(value);
	}
	return Array.isArray(value) && value.length === lengths[type] && value.every(Number.isFinite);
}

const isTangent = (value: unknown, type: number) => value === undefined || value === null || isValue(value, type);

/** What is wrong with a record from a file; undefined if it is a valid track. The engine itself would accept nearly anything. */
export function findTrackFault(record: unknown): string | undefined {
	if (!isRecord(record)) {
		return "it isn't a JSON object";
	}
	const { targetProperty, dataType, framePerSecond, loopMode, keys } = record;
	if (typeof targetProperty !== "string" || targetProperty === "") {
		return "it names no property";
	}
	try {
		GetPropertyByPath({}, targetProperty);
	} catch (error) {
		return reasonOf(error); // the path leads out of any object
	}
	if (!Object.hasOwn(lengths, dataType)) {
		return "its values are of an unknown type";
	}
	if (!(Number.isFinite(framePerSecond) && framePerSecond > 0) || !Number.isFinite(loopMode)) {
		return "its frame rate or loop mode is missing";
	}
	if (!Array.isArray(keys)) {
		return "it has no list of keys";
	}
	const bad = keys.findIndex(
		(key) =>
			!isRecord(key) ||
			!Number.isFinite(key.frame) ||
			key.frame < 0 ||
			!isValue(key.value, dataType) ||
			!isTangent(key.inTangent, dataType) ||
			!isTangent(key.outTangent, dataType),
	);
	return bad >= 0 ? `key ${bad + 1} doesn't fit` : undefined;
}
