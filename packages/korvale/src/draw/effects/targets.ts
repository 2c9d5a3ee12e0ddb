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
		const { free } = this;
		let index = free.length - 1;
		while (index >= 0 && (free[index]!.target.width !== width || free[index]!.target.height !== height)) {
			index--;
		}
		const target = index < 0 ? makeTarget(width, height) : free[index]!.target;
		if (index >= 0) {
			free.splice(index, 1);
		}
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
