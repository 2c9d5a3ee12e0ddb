import { setTimeout } from "node:timers/promises";

/** In milliseconds. */
const usualPatience = 5000;

/** On Windows, a file can't be replaced or removed while a virus scanner or the search index reads it, which takes a moment. */
export async function patiently<T>(change: () => T | Promise<T>, patience = usualPatience): Promise<T> {
	for (const start = performance.now(); ; ) {
		try {
			return await change();
		} catch (error) {
			const isHeld = process.platform === "win32" && /^(EPERM|EACCES|EBUSY)$/.test((error as NodeJS.ErrnoException).code ?? "");
			if (!isHeld || performance.now() - start > patience) {
				throw error;
			}
			await setTimeout(100);
		}
	}
}
