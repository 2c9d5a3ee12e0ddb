/** Whoever works with git meets files that it could not merge, and a position in the text tells him nothing. */
export function parseJson(text: string): unknown {
	try {
		return JSON.parse(text);
	} catch (error) {
		throw /^<{7} /m.test(text) ? new Error("it holds two versions that git could not merge") : error;
	}
}

/** The error names the file, too. */
export function parseJsonFile(path: string, text: string): unknown {
	try {
		return parseJson(text);
	} catch (error) {
		throw new Error(`${path} is not valid JSON: ${(error as Error).message}`);
	}
}

const conflict = /^<{7}.*\r?\n([\s\S]*?)(?:^\|{7}[\s\S]*?)?^={7}\r?\n([\s\S]*?)^>{7}.*(?:\r?\n)?/gm;

/** A file in which a merge has left two versions, with the first of them chosen everywhere. */
export const chooseFirstVersion = (text: string): string => text.replace(conflict, "$1");

export const chooseSecondVersion = (text: string): string => text.replace(conflict, "$2");
