// Call stacks name a module by its absolute path: by it, code of the project is told from the editor's own.
// A source's name ends at the first blank, so a path with blanks is written without them and put back in the stack's text.

const names = new Map<string, string>();

function showNames(error: Error, calls: unknown[]): string {
	const text = [String(error), ...calls.map((call) => `    at ${call}`)].join("\n");
	return [...names].reduce((stack, [written, path]) => stack.replaceAll(written, () => path), text);
}

/** `page`: where the code runs. It also meets errors of our own page. */
export function nameInStacks(path: string, page: typeof globalThis): string {
	if (!/\s/.test(path)) {
		return path;
	}
	const written = path.replace(/\s/g, encodeURIComponent);
	names.set(written, path);
	// The engine's own hook, in browsers too; the types know it for Node only.
	for (const errors of [Error, page.Error] as { prepareStackTrace?: typeof showNames }[]) {
		errors.prepareStackTrace ??= showNames;
	}
	return written;
}
