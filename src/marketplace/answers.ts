// Foreign services may change. What they answer is looked at before anybody uses it.

export type Answer = Record<string, unknown>;

export const isRecord = (value: unknown): value is Answer => typeof value === "object" && value !== null && !Array.isArray(value);

export function asRecord(value: unknown, service: string, field = "answer"): Answer {
	if (!isRecord(value)) {
		throw new Error(`${service} has changed: its ${field} is no record`);
	}
	return value;
}

export function asList(value: unknown, service: string, field: string): unknown[] {
	if (!Array.isArray(value)) {
		throw new Error(`${service} has changed: "${field}" is no list`);
	}
	return value;
}

export const textOf = (value: unknown): string | undefined => (typeof value === "string" && value !== "" ? value : undefined);
export const numberOf = (value: unknown): number | undefined =>
	Number.isFinite(value) && (value as number) >= 0 ? (value as number) : undefined;

/** The value at a way through records and lists; undefined where it ends early. */
export const pick = (value: unknown, ...names: (string | number)[]): unknown =>
	names.reduce<unknown>(
		(value, name) => (typeof value === "object" && value !== null && Object.hasOwn(value, name) ? (value as Answer)[name] : undefined),
		value,
	);

export const namesOf = (record: unknown): string | undefined =>
	isRecord(record) ? Object.keys(record).join(", ") || undefined : undefined;

/** One unreadable asset costs itself, not the others. */
export function readEach<T>(list: readonly unknown[], read: (item: unknown) => T | null): T[] {
	return list.flatMap((item) => {
		try {
			return read(item) ?? [];
		} catch {
			return [];
		}
	});
}

/** It becomes the name of a folder. */
export const isAssetId = (id: unknown): id is string => typeof id === "string" && /^[\w][\w.-]{0,200}$/.test(id) && id !== "__proto__";
