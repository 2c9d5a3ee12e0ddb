export type Frame = string | Uint8Array<ArrayBuffer>;

/** Frames after which, at the latest, the other side is told that they have arrived. */
const maxUnconfirmed = 16;
/** Bytes. Larger frames don't stay in memory for longer than necessary. */
const largeFrame = 64 * 1024;

/**
 * One side of a link between a page and the main process. Browsers close all connections before the computer sleeps. Therefore
 * both sides count the frames that arrive, and keep theirs until the other side has them: after an interruption, each sends what
 * the other lacks.
 */
export class Delivery {
	/** Frames of the other side. */
	received = 0;
	private confirmed = 0;
	private readonly kept: Frame[] = [];

	keep(frame: Frame): Frame {
		this.kept.push(frame);
		return frame;
	}

	/** The other side has received this many frames. Returns those that it lacks. */
	confirm(count: number): readonly Frame[] {
		this.kept.splice(0, count - this.confirmed);
		this.confirmed = count;
		return this.kept;
	}

	/** Handles what has arrived: a frame, or the number of own frames that have arrived there. */
	receive(frame: string | Uint8Array, reply: (count: string) => void, read: (frame: string | Uint8Array) => void): void {
		if (typeof frame === "string" && /^\d+$/.test(frame)) {
			this.confirm(Number(frame));
			return;
		}
		this.received++;
		if (this.received % maxUnconfirmed === 0 || frame.length > largeFrame) {
			reply(String(this.received));
		}
		read(frame);
	}
}
