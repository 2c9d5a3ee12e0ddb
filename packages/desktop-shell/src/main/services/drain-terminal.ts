import { readSync } from "node:fs";
import type { ReadStream } from "node:tty";

/** Bytes. More than a terminal's buffer, but limited, because a program that continues in the background could print for ever. */
const maxUnread = 1024 * 1024;

/**
 * node-pty closes a terminal when its program has ended, even if there is unread output. This would lose the last lines, which
 * tell how it went. So the rest is read before: at the end of the stream, and when a paused terminal is closed.
 */
export function drainTerminal(terminal: object): void {
	const { _socket: stream, _fd: file } = terminal as { _socket: ReadStream; _fd: number }; // there is no public access to either
	const { push, destroy } = stream;
	let hasEnded = false;

	const readRest = () => {
		const piece = Buffer.alloc(64 * 1024);
		for (let length = 1, total = 0; length > 0 && total < maxUnread; total += length) {
			try {
				length = readSync(file, piece);
			} catch {
				return; // everything is read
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
		while (stream.read() !== null); // notifies the listeners of each event
		return destroy.call(stream, error);
	};
}
