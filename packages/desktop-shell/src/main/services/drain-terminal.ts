import { readSync } from "node:fs";
import type { ReadStream } from "node:tty";

/** A terminal holds less than this; a program that goes on in the background could print for ever. */
const maxUnread = 1024 * 1024;

/**
 * node-pty closes a terminal when its program has ended, also where it has not read everything by then. What gets lost are
 * the last lines, which tell how it went. So the rest is read before: at the stream's end, and at the closing of one that was paused.
 */
export function drainTerminal(terminal: object): void {
	const { _socket: stream, _fd: file } = terminal as { _socket: ReadStream; _fd: number }; // it has no public access to either
	const { push, destroy } = stream;
	let hasEnded = false;

	const readRest = () => {
		const piece = Buffer.alloc(64 * 1024);
		for (let length = 1, total = 0; length > 0 && total < maxUnread; total += length) {
			try {
				length = readSync(file, piece);
			} catch {
				return; // nothing is left
			}
			push.call(stream, Buffer.from(piece.subarray(0, length)));
		}
	};

	stream.push = (piece, encoding) => {
		if (piece === null && !hasEnded) {
			hasEnded = true;
			readRest();
		}
		return push.call(stream, piece, encoding);
	};

	stream.destroy = (error) => {
		if (!hasEnded) {
			stream.push(null);
		}
		while (stream.read() !== null); // tells its listeners of each
		return destroy.call(stream, error);
	};
}
