import { HalfFloatType, RenderTarget } from "three/webgpu";

export function makeTarget(width: number, height: number): RenderTarget {
	return new RenderTarget(width, height, { type: HalfFloatType, depthBuffer: false, samples: 0 });
}

/** After so many pictures in which nobody wanted one of its size, a target is given up. */
const longestRest = 60;

/** Pictures that effects draw on the way to their result. Several views take turns, each with its own size. */
export class Targets {
	private readonly free: { target: RenderTarget; since: number }[] = [];
	private readonly lent = new Set<RenderTarget>();
	private picture = 0;

	lend(width: number, height: number): RenderTarget {
		const index = this.free.findLastIndex(({ target }) => target.width === width && target.height === height);
		const target = index < 0 ? makeTarget(width, height) : this.free.splice(index, 1)[0]!.target;
		this.lent.add(target);
		return target;
	}

	/** Others than lent ones stay with their owners. */
	giveBack(target: RenderTarget): void {
		if (this.lent.delete(target)) {
			this.free.push({ target, since: this.picture });
		}
	}

	endPicture(): void {
		for (const target of [...this.lent]) {
			this.giveBack(target);
		}
		this.picture++;
		while (this.free.length > 0 && this.picture - this.free[0]!.since > longestRest) {
			this.free.shift()!.target.dispose();
		}
	}

	dispose(): void {
		this.endPicture();
		for (const { target } of this.free.splice(0)) {
			target.dispose();
		}
	}
}
