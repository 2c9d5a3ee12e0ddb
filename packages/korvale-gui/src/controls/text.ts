/*
 * Breaks a string into lines that fit a width and draws them on a canvas. Sizing and drawing both
 * go through _breakLines, which first sets the font on the context, so widths measured afterwards
 * belong to that font. No lines are kept between the two, so changed fields take effect at the
 * next call.
 */
import { RegisterClass } from "korvale";
import { type Box, type CanvasContext, Control, type Size } from "./control.ts";

/** Scripts without spaces between words. */
const unspaced = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;
/**
 * The first letter decides: digits and signs before it are skipped, so "12" followed by a Hebrew
 * word counts as right to left.
 */
const startsRightToLeft = /^[^\p{L}]*[\p{Script=Arabic}\p{Script=Hebrew}]/u;
let segmenter: Intl.Segmenter | undefined;

/** The parts between which a line may be broken. A full stop stays with the word before. */
function splitWord(word: string): string[] {
	// Players may have browsers that don't know words.
	if (!unspaced.test(word) || !("Segmenter" in Intl)) {
		return [word];
	}
	segmenter ??= new Intl.Segmenter(undefined, { granularity: "word" });
	const parts: string[] = [];
	for (const { segment, isWordLike } of segmenter.segment(word)) {
		const last = parts.at(-1);
		// A new part begins at a word that touches an unspaced script. Signs aren't word-like, so
		// they join the part before, and so does a Latin word after a Latin part.
		if (last === undefined || (isWordLike && (unspaced.test(segment) || unspaced.test(last)))) {
			parts.push(segment);
		} else {
			parts[parts.length - 1] = last + segment;
		}
	}
	return parts;
}

/** Names of fonts as the canvas takes them. It refuses words that begin with a digit, unless they are in quotes. */
function toFontList(names: string): string {
	const isPlain = (name: string) =>
		/^(["']).*\1$/.test(name) || name.split(/\s+/).every((word) => /^-?[\p{L}_][\p{L}\p{N}_-]*$/u.test(word));
	// Empty names drop out, so "Arial, ,8bit" becomes Arial,"8bit"; if no name is left, sans-serif
	// stands in.
	const list = names.split(",").flatMap((name) => name.trim() || []);
	return list.map((name) => (isPlain(name) ? name : JSON.stringify(name))).join() || "sans-serif";
}

/** Lines of text. Those that are too long for the width are wrapped. */
export class Text extends Control {
	static override fields: typeof Control.fields = {
		text: "lines",
		color: "color",
		fontFamily: "text",
		fontSize: "size",
		fontWeight: ["300", "normal", "500", "600", "bold", "900"],
		textAlignment: ["left", "center", "right"],
	};

	text: string;
	color = "white";
	fontFamily = "sans-serif";
	fontSize = 18;
	fontWeight = "normal";
	textAlignment: "left" | "center" | "right" = "center";

	constructor(name = "", text = "") {
		super(name);
		this.text = text;
	}

	override getClassName(): string {
		return "Text";
	}

	private get _lineHeight(): number {
		return this.fontSize * 1.25;
	}

	private _breakLines(context: CanvasContext, width: number): string[] {
		context.font = `${this.fontWeight} ${this.fontSize}px ${toFontList(this.fontFamily)}`;
		return this.text.split("\n").flatMap((line) => {
			const lines: string[] = [];
			let current = "";
			for (const word of line.split(" ")) {
				for (const [index, part] of splitWord(word).entries()) {
					const longer = current + (current && index === 0 ? " " : "") + part;
					// The slack keeps rounding from wrapping a line again when the box is exactly
					// as wide as measure found. A part that is too wide by itself stays whole, on
					// a line of its own.
					if (current && context.measureText(longer).width > width + 0.01) {
						lines.push(current);
						current = part;
					} else {
						current = longer;
					}
				}
			}
			// An empty line yields one empty string, so blank lines keep their height.
			return [...lines, current];
		});
	}

	protected override measure(context: CanvasContext, room: Size): Size {
		const lines = this._breakLines(context, room.width);
		return { width: Math.max(...lines.map((line) => context.measureText(line).width)), height: lines.length * this._lineHeight };
	}

	protected override paint(context: CanvasContext, { left, top, width, height }: Box): void {
		const lines = this._breakLines(context, width);
		const x = { left, center: left + width / 2, right: left + width }[this.textAlignment] ?? left;
		// Middle of the first line: two lines of 22.5 in a box 45 high from top 0 stand at 11.25
		// and 33.75.
		const first = top + (height - (lines.length - 1) * this._lineHeight) / 2;
		context.fillStyle = this.color;
		context.textAlign = this.textAlignment;
		context.textBaseline = "middle";
		context.direction = startsRightToLeft.test(this.text) ? "rtl" : "ltr"; // decides where signs stand
		for (const [index, line] of lines.entries()) {
			context.fillText(line, x, first + index * this._lineHeight);
		}
	}
}

RegisterClass("KORVALE.GUI.Text", Text);
