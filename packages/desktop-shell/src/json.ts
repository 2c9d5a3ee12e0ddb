/** Users of git may have files that it could not merge. A position in the text, which the parser's error gives, would not help them. */
export function parseJson(text: string): unknown {
	try {
		return JSON.parse(text);
	} catch (error) {
		throw /^<{7} /m.test(text) ? new Error("it holds two versions that git could not merge") : error;
	}
}

/** Errors include the name of the file. */
export function parseJsonFile(path: string, text: string): unknown {
	try {
		return parseJson(text);
	} catch (error) {
		throw new Error(`${path} is not valid JSON: ${(error as Error).message}`);
	}
}

const conflict = /^<{7}.*\r?\n([\s\S]*?)(?:^\|{7}[\s\S]*?)?^={7}\r?\n([\s\S]*?)^>{7}.*(?:\r?\n)?/gm;

/** A file that contains two versions after a merge. Returns its text with the first version everywhere. */
export const chooseFirstVersion = (text: string): string => text.replace(conflict, "$1");

export const chooseSecondVersion = (text: string): string => text.replace(conflict, "$2");
