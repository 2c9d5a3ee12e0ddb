// The agent's terminal: a full screen with a prompt at its lower edge.

// biome-ignore lint/suspicious/noControlCharactersInRegex: this is what terminals send
const pieces = /\x1b\[200~([\s\S]*?)\x1b\[201~|\x1b\]11;rgb:([\da-f/]+)(?:\x07|\x1b\\)|\x1b\[[\d;]*[A-Za-z~]|\x1bO[A-Z]|[\s\S]/g;

/**
 * Holds the text on the screen and the line being typed, and redraws everything after a change.
 * Input goes from stdin to `take`, which hands a finished line to `onLine` if someone is reading,
 * or else keeps it in `waiting`.
 */
export class Screen {
	lines = [];
	typed = "";
	/** Stands above the prompt until it is answered. */
	question = null;
	onStop = null;
	onLine = null;
	/** Requests that were typed while it worked. */
	waiting = [];
	onBackground = null;

	constructor(title, log) {
		this.title = title;
		this.log = log;
		process.stdin.setRawMode(true);
		process.stdin.setEncoding("utf8").on("data", (text) => this.take(text));
		process.stdout.on("resize", () => {
			log({ size: [process.stdout.columns, process.stdout.rows] });
			this.draw();
		});
		// The other screen, and pastes in one piece.
		process.stdout.write("\x1b[?1049h\x1b[?2004h");
		this.draw();
	}

	close() {
		process.stdout.write("\x1b[?2004l\x1b[?1049l");
	}

	draw(status = "") {
		const { columns, rows } = process.stdout;
		const cut = (line) => [...line].slice(0, columns - 2).join("");
		// Only the newest lines fit. With 24 rows that is the title, up to 21 lines, an empty row
		// and the prompt.
		const above = [...this.lines, ...(this.question ?? []), status].slice(-(rows - 3));
		const lines = [`\x1b[1;35m${cut(this.title)}\x1b[0m`, ...above.map(cut)];
		while (lines.length < rows - 1) {
			lines.push("");
		}
		lines.push(`\x1b[32m>\x1b[0m ${cut(this.typed)}`);
		process.stdout.write(`\x1b[H${lines.map((line) => `\x1b[2K${line}`).join("\r\n")}`);
	}

	print(line) {
		this.lines.push(line);
		this.draw();
	}

	take(text) {
		this.log({ typed: text });
		// A bracketed paste matches as one piece, so a line break within it is text and doesn't
		// send the line.
		for (const [piece, pasted, background] of text.matchAll(pieces)) {
			if (pasted !== undefined) {
				this.log({ pasted });
				this.typed += pasted;
			} else if (background !== undefined) {
				this.onBackground?.(background);
			} else if (piece === "\r") {
				const line = this.typed.trim();
				this.typed = "";
				this.question = null;
				if (this.onLine) {
					this.onLine(line);
				} else {
					this.waiting.push(line);
				}
			} else if (piece === "\x7f") {
				this.typed = this.typed.slice(0, -1);
			} else if (piece === "\x1b" || piece === "\x03") {
				// Escape or Ctrl+C drops what was typed, the open question and the queued requests
				// before `onStop` hears of it.
				this.typed = "";
				this.question = null;
				this.waiting = [];
				this.onStop?.();
			} else if (piece >= " " && piece[0] !== "\x1b") {
				this.typed += piece;
			}
		}
		this.draw();
	}

	/** The next request. */
	async readRequest() {
		// An empty line in the queue counts as no request, hence `||` and not `??`.
		return this.waiting.shift() || this.readLine();
	}

	readLine() {
		return new Promise((resolve) => {
			this.onLine = (line) => {
				// An empty line leaves the reader in place, so the promise waits for one with
				// text.
				if (line) {
					this.onLine = null;
					resolve(line);
				}
			};
		});
	}

	async ask(question, signal) {
		this.question = question;
		this.draw();
		// Whichever comes first settles it: a line resolves it, an abort rejects it with the
		// signal's reason.
		return Promise.race([this.readLine(), new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)))]);
	}

	askBackground() {
		process.stdout.write("\x1b]11;?\x07");
		return new Promise((resolve) => {
			this.onBackground = resolve;
		});
	}
}
