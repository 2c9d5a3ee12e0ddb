import { NextUniqueId } from "korvale";

/** Counts together with the engine, which numbers its new objects itself: parents and materials are found by these numbers. */
export const UniqueNumber = { Get: NextUniqueId };

export function wait(milliseconds: number): Promise<void> {
	return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

export function waitNextAnimationFrame(): Promise<void> {
	return new Promise((resolve) => requestAnimationFrame(() => resolve()));
}

/** Tests at once, then every 150 ms. It never gives up. */
export async function waitUntil(predicate: () => unknown): Promise<void> {
	while (!predicate()) {
		await wait(150);
	}
}

/** The distinct elements, each at its first index. With `property`, elements that agree in it are the same. */
export function unique<T>(array: readonly T[], property?: keyof T): T[] {
	const seen = new Set<unknown>();
	return array.filter((element) => {
		const key = property === undefined ? element : element[property];
		return !seen.has(key) && seen.add(key);
	});
}

export function splitArrayIntoChunks<T>(array: readonly T[], chunkSize: number): T[][] {
	const chunks: T[][] = [];
	for (let start = 0; start < array.length; start += chunkSize) {
		chunks.push(array.slice(start, start + chunkSize));
	}
	return chunks;
}

export function readBlobAsDataUrl(blob: Blob): Promise<string> {
	return new Promise((resolve, reject) => {
		const reader = new FileReader();
		reader.onload = () => resolve(reader.result as string); // text, since it reads a data URL
		reader.onerror = () => reject(new Error("Failed to read blob as data URL"));
		reader.readAsDataURL(blob);
	});
}

/** A deep copy of what JSON can hold. */
export function cloneJSObject<T>(source: T): T {
	return JSON.parse(JSON.stringify(source)) as T;
}

export function isValidUrl(text: string): boolean {
	return URL.canParse(text);
}
