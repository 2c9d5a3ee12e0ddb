/** Colours, links and whatever else a program tells its terminal beside the text. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is looked for
const controlSequences = /\u001b(?:\][^\u0007\u001b]*(?:\u0007|\u001b\\)|[@-Z\\^_]|\[[0-?]*[ -/]*[@-~])/g;

// biome-ignore lint/suspicious/noControlCharactersInRegex: as above
const toLineStart = /\u001b\[[01]?G/g;

/** Longer than any line in which a URL stands. */
const keptLength = 4096;

/** Reads what a development server prints. It comes in pieces that can end anywhere, within a URL or a colour. */
export class ServerOutput {
	private _end = "";

	/** The system's operation that has failed, such as "symlink", as npm names it. */
	get failedOperation(): string | undefined {
		return /^npm error syscall (\w+)/m.exec(listShownLines(this._end).join("\n"))?.[1];
	}

	/** npm refuses packages that want other versions of each other, and names the flags with which it takes them. */
	get hasConflict(): boolean {
		return listShownLines(this._end).some((line) => /^npm error .*--legacy-peer-deps/.test(line));
	}

	/** The URL is complete only when something follows it: its last digit may come with the next piece. */
	url: string | undefined;
	isReady = false;
	/** Then no browser has to show the game. */
	hasWindow = false;

	read(piece: string): void {
		const all = this._end + piece;
		this._end = all.slice(-keptLength);
		const text = all.replace(controlSequences, "");
		this.url ??= /\bhttps?:\/\/localhost:\d+(\/[\w.~%/-]*(?=[^\w.~%/-])|(?=[^\d/]))/.exec(text)?.[0].replace(/(:\d+)\/$/, "$1");
		this.hasWindow ||= text.includes("The game has its own window.");
		this.isReady ||= /\bready\b/i.test(text);
	}

	get lastLines(): string {
		return getLastLines(this._end);
	}
}

/** Without what was written over, such as npm's progress at the beginning of each line. */
const listShownLines = (output: string): string[] =>
	output
		.replace(toLineStart, "\r")
		.replace(controlSequences, "")
		.split(/\r*\n/)
		.map((line) => line.slice(line.lastIndexOf("\r") + 1));

/**
 * The last lines that a program printed, which tell why it ended. Positions in the program's code are left out: the reason stands
 * before them.
 */
export function getLastLines(output: string): string {
	const telling = listShownLines(output)
		// Package managers end by naming their own newer version.
		.filter((line) => line.trim() && !line.startsWith("npm notice") && !/^\s+at /.test(line));
	// npm gives its reason first, and then advice.
	const reason = telling.findLastIndex((line) => /^npm error code E/.test(line));
	return telling.slice(reason < 0 ? -5 : reason).join("\n");
}
