const told = new Set<string>();

/** For mistakes of a game that change nothing but what is missing, and would come again with each frame or object. */
export function WarnOnce(text: string): void {
	if (!told.has(text)) {
		told.add(text);
		console.warn(text);
	}
}

/** Another game begins on this page, and its mistakes are new. */
export function ForgetWarnings(): void {
	told.clear();
}
