import { type BaseTexture, type Camera, type CameraEffect, type PlainRecord, type Scene, TextureParsing } from "korvale";

/** One key of an effect's record. */
export interface EffectField {
	key: string;
	/** Dotted path from the effect to the value, where it isn't the key. While a stage on this path is off, the key is absent. */
	property?: string;
	/** For records that were written before this key existed. Without one the effect keeps its own value. */
	fallback?: unknown;
	/** Written for others; a value read from a file changes nothing. */
	isOnlyWritten?: true;
	/** In files 0 means that the effect keeps its own value. */
	isKeptAtZero?: true;
	/** Holds a texture's own record. */
	isTexture?: true;
}

/**
 * A class of effects as files and games know it. To add one, copy a file of this folder, add its line in `index.ts` and its
 * position in `order.ts`; editor and games then keep and build it.
 */
export interface EffectKind<E extends CameraEffect = CameraEffect> {
	/** Of the effect's record in a camera's entry. */
	readonly key: string;
	readonly className: string;
	/** Builds it as new ones are. The record, when there is one, is applied afterwards. */
	make(scene: Scene, camera: Camera, record: PlainRecord | null): E;
	/** What the record names and the scene no longer has, for the user. The effect does without it. */
	findLoss?(effect: E, record: PlainRecord): string | null;
	/** In written order. */
	readonly fields: readonly EffectField[];
}

/** Fields that have the effect's own names. */
export const sameNames = (...keys: string[]): EffectField[] => keys.map((key) => ({ key }));

interface Values {
	asArray(): number[];
	copyFrom(other: unknown): unknown;
	constructor: { FromArray(array: number[]): unknown };
}

const isValues = (value: unknown): value is Values => typeof (value as Partial<Values> | null)?.asArray === "function";

/** The object that holds the last name of a path, and this name; null while a stage along the path is off. */
function findHolder(effect: object, path: string): { holder: Record<string, unknown>; name: string } | null {
	const names = path.split(".");
	const name = names.pop()!; // a split text has at least one part
	let holder = effect as Record<string, unknown> | null | undefined;
	for (const part of names) {
		holder = holder?.[part] as typeof holder; // stages are objects or absent
	}
	return holder ? { holder, name } : null;
}

/** The effect as files hold it. */
export function serializeEffect<E extends CameraEffect>(kind: EffectKind<E>, effect: E): PlainRecord {
	const record: PlainRecord = {};
	for (const { key, property = key, isTexture } of kind.fields) {
		const found = findHolder(effect, property);
		const value = found?.holder[found.name];
		if (value === undefined || (isTexture && !value)) {
			continue;
		}
		record[key] = isTexture ? (value as BaseTexture).serialize() : isValues(value) ? value.asArray() : value;
	}
	return record;
}

/**
 * Takes over what a record says. A wrong value throws, and says where. `rootUrl`: the folder of all files, ending in "/";
 * without one textures stay as they are.
 */
export function applyEffectRecord<E extends CameraEffect>(
	kind: EffectKind<E>,
	effect: E,
	record: PlainRecord,
	rootUrl: string | null,
): void {
	for (const { key, property = key, fallback, isOnlyWritten, isKeptAtZero, isTexture } of kind.fields) {
		const value = record[key] ?? fallback;
		const found = findHolder(effect, property);
		if (value === undefined || isOnlyWritten || (isKeptAtZero && value === 0) || !found) {
			continue;
		}
		const { holder, name } = found;
		const present = holder[name];
		if (isTexture) {
			holder[name] = rootUrl === null ? present : TextureParsing.parser(value, effect.getScene(), rootUrl);
		} else if (isValues(present) && isNumbers(value, present.asArray().length)) {
			present.copyFrom(present.constructor.FromArray(value));
		} else if (!isValues(present) && typeof value === typeof present) {
			holder[name] = value;
		} else {
			throw new Error(`"${key}" can't be ${JSON.stringify(value)}`);
		}
	}
}

const isNumbers = (value: unknown, length: number): value is number[] =>
	Array.isArray(value) && value.length === length && value.every((number) => typeof number === "number");

/** Builds the effect that a record describes, on a camera. A damaged record leaves nothing behind and throws. */
export function parseEffect<E extends CameraEffect>(
	kind: EffectKind<E>,
	scene: Scene,
	camera: Camera,
	record: PlainRecord,
	rootUrl: string | null,
): E {
	const effect = kind.make(scene, camera, record);
	try {
		applyEffectRecord(kind, effect, record, rootUrl);
		return effect;
	} catch (error) {
		effect.dispose();
		throw error;
	}
}

export function findEffect<E extends CameraEffect>({ className }: EffectKind<E>, camera: Camera | null): E | null {
	return (camera?.postProcesses.find((effect) => effect.getClassName() === className) as E | undefined) ?? null; // told by its class name
}
