/** Whoever works with git meets files that it could not merge, and a position in the text tells him nothing. */
export function parseJson(text: string): unknown {
	try {
		return JSON.parse(text);
	} catch (error) {
		throw /^<{7} /m.test(text) ? new Error("it holds two versions that git could not merge") : error;
	}
}
