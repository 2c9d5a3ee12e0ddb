/** Escape sequences, which terminals interpret and don't show. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: such sequences begin with one
const escapeSequences = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|\x1b\[[\d;?<>=]*[A-Za-z~]|\x1b[()][A-Z\d]/g;
/** The start of a sequence whose rest hasn't arrived yet. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the same
const unfinishedSequence = /\x1b(?:\][^\x07\x1b]*\x1b?|\[[\d;?<>=]*|[()])?$/;

const maxQuestionLength = 2000;

/** The last text that an agent has printed, as the user sees it. Output arrives in pieces that may be split anywhere. */
export class RecentOutput {
	private _text = "";
	private _unfinished = "";

	add(piece: string): string {
		const readable = (this._unfinished + piece).replace(escapeSequences, "");
		const unfinished = unfinishedSequence.exec(readable)?.[0] ?? "";
		this._text = (this._text + readable.slice(0, readable.length - unfinished.length)).slice(-maxQuestionLength);
		this._unfinished = unfinished.length < maxQuestionLength ? unfinished : "";
		return this._text;
	}

	forget(): void {
		this._text = "";
	}
}
