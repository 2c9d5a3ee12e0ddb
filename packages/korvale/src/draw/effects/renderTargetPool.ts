import { HalfFloatType, RenderTarget } from "three/webgpu";

export function makeTarget(width: number, height: number): RenderTarget {
	return new RenderTarget(width, height, { type: HalfFloatType, depthBuffer: false, samples: 0 });
}

/** A target is freed after this many frames in which no target of its size was needed. */
const maxIdleFrames = 60;

/** Render targets for the passes of effects. Several views may alternate, each with its own size. */
export class RenderTargetPool {
	private entries: { target: RenderTarget; isLent: boolean; since: number }[] = [];
	private frame = 0;

	/** Always takes the first free one, so that each pass gets the same target in every frame, and can repeat its draw calls. */
	lend(width: number, height: number): RenderTarget {
		for (const entry of this.entries) {
			if (!entry.isLent && entry.target.width === width && entry.target.height === height) {
				entry.isLent = true;
				return entry.target;
			}
		}
		const target = makeTarget(width, height);
		this.entries.push({ target, isLent: true, since: this.frame });
		return target;
	}

	/** Targets that weren't borrowed here stay with their owners. */
	giveBack(target: RenderTarget): void {
		for (const entry of this.entries) {
			if (entry.target === target) {
				entry.isLent = false;
				entry.since = this.frame;
			}
		}
	}

	endFrame(): void {
		this.frame++;
		let isOld = false;
		for (const entry of this.entries) {
			if (entry.isLent) {
				entry.isLent = false;
				entry.since = this.frame;
			}
			isOld ||= this.frame - entry.since > maxIdleFrames;
		}
		if (isOld) {
			this.keep(({ since }) => this.frame - since <= maxIdleFrames);
		}
	}

	private keep(isKept: (entry: { since: number }) => boolean): void {
		for (const entry of this.entries) {
			if (!isKept(entry)) {
				entry.target.dispose();
			}
		}
		this.entries = this.entries.filter(isKept);
	}

	dispose(): void {
		this.keep(() => false);
	}
}
