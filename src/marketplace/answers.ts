import { isRecord } from "../kinds/files/unread-values.ts";
import { toFileName } from "../tools/assets/file-name.ts";

// Services may change their answers at any time, so these are checked before use.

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

/** For optional fields. */
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const entriesOf = (value: unknown): [string, unknown][] => (isRecord(value) ? Object.entries(value) : []);
export const namesOf = (value: unknown): string | undefined =>
	entriesOf(value)
		.map(([name]) => name)
		.join(", ") || undefined;

/** The value at a path through objects and lists; undefined when the path doesn't exist. */
export const pick = (value: unknown, ...names: (string | number)[]): unknown =>
	names.reduce<unknown>(
		(value, name) => (typeof value === "object" && value !== null && Object.hasOwn(value, name) ? (value as Answer)[name] : undefined),
		value,
	);

/** Whether the id can be used as a folder name. */
export const isAssetId = (id: unknown): id is string =>
	typeof id === "string" && /^\w[\w.-]{0,199}$/.test(id) && id !== "__proto__" && toFileName(id) === id;

/**
 * The assets of a page. Those that can't be read are left out; `read` returns null for them. If none can be read, the service
 * itself has changed.
 */
export function readAssets<T>(list: readonly unknown[], service: string, field: string, read: (item: unknown) => T | null): T[] {
	const assets = list.flatMap((item) => read(item) ?? []);
	if (list.length > 0 && assets.length === 0) {
		throw new Error(`${service} has changed: no asset has a valid "${field}"`);
	}
	return assets;
}

/** The name of a file of the asset. Names can have any length, but file systems only allow 255 bytes. */
export const fileNameOf = (name: string): string => toFileName([...name].slice(0, 50).join(""));
