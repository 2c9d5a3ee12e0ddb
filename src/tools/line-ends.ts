// Git may check out text files with Windows line ends. These don't count as different content: otherwise a save would rewrite
// files that nobody has edited.

const lineFeed = 10;
const carriageReturn = 13;

/** A new version of a text, with the line ends that the previous one has. */
export const withLineEndsOf = (previous: string, text: string): string =>
	previous.includes("\r\n") ? text.replace(/\r?\n/g, "\r\n") : text;

/** A text with the line ends that the editor writes. */
export const withOwnLineEnds = (text: Uint8Array): Uint8Array =>
	text.includes(carriageReturn) ? text.filter((byte, index) => byte !== carriageReturn || text[index + 1] !== lineFeed) : text;
