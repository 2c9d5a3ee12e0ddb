/** Users of git may have files that it could not merge. A position in the text, which the parser's error gives, would not help them. */
export function parseJson(text: string): unknown {
	try {
		return JSON.parse(text);
	} catch (error) {
		throw chooseFirstVersion(text) === text ? error : new Error("it holds two versions that git could not merge");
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

/** A file that contains two versions after a merge, with the first one everywhere. */
export const chooseFirstVersion = (text: string): string => chooseVersion(text, "<");

export const chooseLastVersion = (text: string): string => chooseVersion(text, "=");

/**
 * `start`: the mark before that version. Marks are longer than seven characters where git has also renamed the file, or merged in
 * several steps: then some stand within others.
 */
function chooseVersion(text: string, start: "<" | "="): string {
	if (!/^<{7,} /m.test(text)) {
		return text;
	}
	const open: { size: number; start: string }[] = [];
	const lines = text.split(/(?<=\n)/).filter((line) => {
		const [mark = ""] = /^([<|=>])\1{6,}(?=\s|$)/.exec(line) ?? [];
		const conflict = open.at(-1);
		if (mark.startsWith("<")) {
			open.push({ size: mark.length, start: "<" });
		} else if (mark === "" || mark.length !== conflict?.size) {
			return open.every((conflict) => conflict.start === start);
		} else if (mark.startsWith(">")) {
			open.pop();
		} else {
			conflict.start = mark[0]!;
		}
		return false;
	});
	return lines.join("");
}
