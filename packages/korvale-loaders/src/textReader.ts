const [newLine, carriageReturn, tab, space, hash, backslash] = [10, 13, 9, 32, 35, 92];
const [zero, nine, dot, plus, minus, slash] = [48, 57, 46, 43, 45, 47];

const powers = Array.from({ length: 23 }, (_, exponent) => 10 ** exponent);

/** Numbers beyond this become infinite as soon as a vertex array takes them. */
const maxFloat = 3.4028234663852886e38;

function isEnd(byte: number | undefined): boolean {
	return byte === undefined || byte === newLine || byte === space || byte === carriageReturn || byte === tab || byte === hash;
}

/**
 * Reads words and numbers straight from a file's bytes: as strings, the lines of a large model would take several times as
 * long, and as much memory again.
 */
export class TextReader {
	line = 1;
	private _at = 0;

	private readonly _decoder: TextDecoder;

	constructor(
		private readonly _bytes: Uint8Array,
		encoding?: string,
	) {
		this._decoder = new TextDecoder(encoding);
	}

	/** Goes to the beginning of the next line; false when there is none. */
	nextLine(): boolean {
		const next = this._bytes.indexOf(newLine, this._at);
		this._at = next < 0 ? this._bytes.length : next + 1;
		this.line++;
		return next >= 0;
	}

	/** Whether the line goes on with another word. A backslash at its end continues it on the next one, "#" begins a comment. */
	hasMore(): boolean {
		const bytes = this._bytes;
		for (;;) {
			const byte = bytes[this._at];
			if (byte === space || byte === tab || byte === carriageReturn) {
				this._at++;
			} else if (byte === backslash && (bytes[this._at + 1] === newLine || bytes[this._at + 2] === newLine)) {
				this._at += bytes[this._at + 1] === newLine ? 2 : 3;
				this.line++;
			} else {
				return byte !== undefined && byte !== newLine && byte !== hash;
			}
		}
	}

	/** In lower case. */
	readWord(): string {
		const start = this._at;
		while (!isEnd(this._bytes[this._at])) {
			this._at++;
		}
		let word = "";
		for (let at = start; at < this._at; at++) {
			word += String.fromCharCode(this._bytes[at]!);
		}
		return word.toLowerCase();
	}

	/** All that is left of the line, comments too: names may have a "#" in them. */
	readRest(): string {
		const end = this._bytes.indexOf(newLine, this._at);
		const rest = this._decoder.decode(this._bytes.subarray(this._at, end < 0 ? undefined : end));
		return rest.trim();
	}

	/** What a word that belongs elsewhere looks like, for messages. */
	private _showWord(start: number): string {
		let end = start;
		while (!isEnd(this._bytes[end])) {
			end++;
		}
		return this._decoder.decode(this._bytes.subarray(start, Math.min(end, start + 40)));
	}

	readNumber(): number {
		const bytes = this._bytes;
		if (!this.hasMore()) {
			throw new Error(`line ${this.line} ends where a number belongs`);
		}
		const start = this._at;
		let at = start;
		const sign = bytes[at];
		at += sign === minus || sign === plus ? 1 : 0;
		let [value, digits, exponent] = [0, 0, 0];
		let byte = bytes[at]!;
		for (; byte >= zero && byte <= nine; byte = bytes[++at]!) {
			value = value * 10 + byte - zero;
			digits++;
		}
		if (byte === dot) {
			for (byte = bytes[++at]!; byte >= zero && byte <= nine; byte = bytes[++at]!) {
				value = value * 10 + byte - zero;
				digits++;
				exponent--;
			}
		}
		if (digits > 0 && digits < 16 && exponent > -23 && isEnd(byte)) {
			this._at = at;
			value = exponent < 0 ? value / powers[-exponent]! : value;
			return sign === minus ? -value : value;
		}
		return this._readOtherNumber(start);
	}

	/** With an exponent, or more digits than add up exactly. */
	private _readOtherNumber(start: number): number {
		const word = this.readWord();
		const value = /^[-+]?[\d.]/.test(word) ? Number(word) : Number.NaN;
		if (!(Math.abs(value) <= maxFloat)) {
			throw new Error(`line ${this.line} has "${this._showWord(start)}" where a number belongs`);
		}
		return value;
	}

	/** Entries of lists, such as "3/1/2". 0 for one that is left out. Returns how many there were. */
	readEntries(entries: Int32Array): number {
		const bytes = this._bytes;
		const start = this._at;
		let count = 0;
		entries.fill(0);
		for (;;) {
			const isNegative = bytes[this._at] === minus;
			this._at += isNegative ? 1 : 0;
			let value = 0;
			for (let byte = bytes[this._at]!; byte >= zero && byte <= nine; byte = bytes[++this._at]!) {
				value = value * 10 + byte - zero;
			}
			entries[count++] = isNegative ? -value : value;
			const byte = bytes[this._at];
			if (byte === slash && count < entries.length) {
				this._at++;
			} else if (isEnd(byte)) {
				return count;
			} else {
				throw new Error(`line ${this.line} has "${this._showWord(start)}" where vertices belong`);
			}
		}
	}
}
