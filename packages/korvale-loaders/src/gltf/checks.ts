// Files may be damaged. Values that would later cause a crash or an invisible mesh are rejected when they are read, with their
// position in the file.

export function entry<T>(list: T[] | undefined, index: number, what: string): T {
	const found = Number.isInteger(index) ? list?.[index] : undefined;
	if (found === undefined) {
		const reason = Number.isInteger(index)
			? `it refers to ${what} ${index}, which it doesn't hold`
			: `it doesn't say which ${what} it means`;
		throw new Error(`it is damaged: ${reason}`);
	}
	return found;
}

/** A table's own entry: files may hold any word, "constructor" too. */
export function own<T>(table: Record<string, T>, key: unknown): T | undefined {
	return Object.hasOwn(table, String(key)) ? table[String(key)] : undefined;
}

export function number(value: unknown, fallback: number, what: string): number {
	if (value === undefined) {
		return fallback;
	}
	if (typeof value !== "number" || !Number.isFinite(value)) {
		throw new Error(`${what} is ${JSON.stringify(value)}, which is not a number`);
	}
	return value;
}

export function numbers(value: unknown, fallback: number[], what: string): number[] {
	if (value === undefined) {
		return fallback;
	}
	if (!Array.isArray(value) || value.length !== fallback.length || !value.every(Number.isFinite)) {
		throw new Error(`${what} should be ${fallback.length} numbers`);
	}
	return value;
}
