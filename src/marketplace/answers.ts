import { isRecord } from "../kinds/files/unread-values.ts";
import { toFileName } from "../tools/assets/file-name.ts";

// Foreign services may change. What they answer is looked at before anybody uses it.

export type Answer = Record<string, unknown>;

export function asRecord(value: unknown, service: string, field = "answer"): Answer {
	if (!isRecord(value)) {
		throw new Error(`${service} has changed: its ${field} is not an object`);
	}
	return value;
}

export function asList(value: unknown, service: string, field: string): unknown[] {
	if (!Array.isArray(value)) {
		throw new Error(`${service} has changed: "${field}" is not a list`);
	}
	return value;
}

export const textOf = (value: unknown): string | undefined => (typeof value === "string" && value !== "" ? value : undefined);
export const textsOf = (value: unknown): string[] => listOf(value).flatMap((item) => textOf(item) ?? []);
export const numberOf = (value: unknown): number | undefined =>
	Number.isFinite(value) && (value as number) >= 0 ? (value as number) : undefined;

/** What may be missing. */
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const entriesOf = (value: unknown): [string, unknown][] => (isRecord(value) ? Object.entries(value) : []);
export const namesOf = (value: unknown): string | undefined =>
	entriesOf(value)
		.map(([name]) => name)
		.join(", ") || undefined;

/** The value at a path through records and lists; undefined where it ends early. */
export const pick = (value: unknown, ...names: (string | number)[]): unknown =>
	names.reduce<unknown>(
		(value, name) => (typeof value === "object" && value !== null && Object.hasOwn(value, name) ? (value as Answer)[name] : undefined),
		value,
	);

/** It becomes the name of a folder. */
export const isAssetId = (id: unknown): id is string =>
	typeof id === "string" && /^\w[\w.-]{0,199}$/.test(id) && id !== "__proto__" && toFileName(id) === id;

/**
 * The assets of a page. One that can't be read costs itself, not the others; when none can, the service itself has changed.
 * `read` returns null for those.
 */
export function readAssets<T>(list: readonly unknown[], service: string, field: string, read: (item: unknown) => T | null): T[] {
	const assets = list.flatMap((item) => read(item) ?? []);
	if (list.length > 0 && assets.length === 0) {
		throw new Error(`${service} has changed: no asset has a sound "${field}"`);
	}
	return assets;
}

/** Of an asset's own files. Strangers give names of any length, and file systems take 255 bytes. */
export const fileNameOf = (name: string): string => toFileName([...name].slice(0, 50).join(""));
