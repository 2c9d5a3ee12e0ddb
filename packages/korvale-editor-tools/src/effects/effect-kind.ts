import { type BaseTexture, type Camera, type CameraEffect, type PlainRecord, type Scene, TextureParsing } from "korvale";

/** One key of an effect's record. */
export interface EffectField {
	key: string;
	/**
	 * Dotted path from the effect to the value, if it differs from the key. While a stage on this path is disabled, the key is
	 * left out.
	 */
	property?: string;
	/** The value for records that were written before this key existed. Without one, the effect keeps its own value. */
	fallback?: unknown;
	/** Only written for other programs; ignored when reading. */
	isOnlyWritten?: true;
	/** In files, 0 means that the effect keeps its own value. */
	isKeptAtZero?: true;
	/** The value is the record of a texture. */
	isTexture?: true;
}

/**
 * How a class of effects is saved and loaded. To add one, copy a file of this folder, and add it to `index.ts` and `order.ts`.
 * The editor and games then save and create it.
 */
export interface EffectKind<E extends CameraEffect = CameraEffect> {
	/** The key of the effect's record in a camera's entry. */
	readonly key: string;
	readonly className: string;
	/** Creates an effect with default values. A record is applied afterwards. */
	make(scene: Scene, camera: Camera, record: PlainRecord | null): E;
	/** Messages for the user about objects in the record that are no longer in the scene. The effect is created without them. */
	findLoss?(effect: E, record: PlainRecord): string | null;
	/** In the order in which they are written. */
	readonly fields: readonly EffectField[];
}

/** Fields whose keys are the names of the effect's properties. */
export const sameNames = (...keys: string[]): EffectField[] => keys.map((key) => ({ key }));

interface Values {
	asArray(): number[];
	copyFrom(other: unknown): unknown;
	constructor: { FromArray(array: number[]): unknown };
}

const isValues = (value: unknown): value is Values => typeof (value as Partial<Values> | null)?.asArray === "function";

/** The object with the last property of a path, and the name of that property; null while a stage along the path is disabled. */
function findHolder(effect: object, path: string): { holder: Record<string, unknown>; name: string } | null {
	const names = path.split(".");
	const name = names.pop()!; // `split` returns at least one part
	let holder = effect as Record<string, unknown> | null | undefined;
	for (const part of names) {
		holder = holder?.[part] as typeof holder; // stages are objects or undefined
	}
	return holder ? { holder, name } : null;
}

/** The record of an effect for files. */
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
 * Applies a record. Throws for an invalid value, with its key. `rootUrl`: the folder of all files, ending in "/"; without one,
 * textures don't change.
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

/** Creates the effect that a record describes, on a camera. If the record is damaged, throws and removes the effect. */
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
	return (camera?.postProcesses.find((effect) => effect.getClassName() === className) as E | undefined) ?? null; // checked by the class name
}
