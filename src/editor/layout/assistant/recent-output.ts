/** What terminals read and don't show. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: such sequences begin with one
const escapeSequences = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|\x1b\[[\d;?<>=]*[A-Za-z~]|\x1b[()][A-Z\d]/g;
/** The beginning of one, of which the rest is still to come. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the same
const unfinishedSequence = /\x1b(?:\][^\x07\x1b]*\x1b?|\[[\d;?<>=]*|[()])?$/;

const maxQuestionLength = 2000;

/** The end of what an agent has printed, as its user reads it. Output comes in pieces that end anywhere. */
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
