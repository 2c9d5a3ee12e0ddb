// A game may run in a frame, and its engine outside. The classes of the frame have the same names, but `instanceof` doesn't
// recognize their objects here.

/** The name of a built-in class, such as "Float32Array". */
export const GetBuiltInClass = (value: unknown): string => Object.prototype.toString.call(value).slice(8, -1);

export const isBlob = (value: unknown): value is Blob => ["Blob", "File"].includes(GetBuiltInClass(value));

export function isPlainObject(value: object): boolean {
	const prototype = Object.getPrototypeOf(value);
	return prototype !== null && Object.getPrototypeOf(prototype) === null;
}

/** Why something has failed. Scripts can throw anything. */
export const GetReason = (error: unknown): string => String((error as Partial<Error> | null)?.message ?? error);
