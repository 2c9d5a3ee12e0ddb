import type { MeshGroup } from "./scene/meshGroup.ts";

/** Milliseconds of a frame that may go into new shaders. */
const mostTime = 12;

/**
 * Building a shader holds up the page. While frames run, only a few new kinds of surfaces appear with each of them, so
 * that a large scene comes in piece by piece and the page goes on reacting. A single picture always shows everything.
 */
export class ShaderBudget {
	private readonly built = new Set<string>();
	private readonly admitted = new WeakSet<MeshGroup>();
	/** What one new kind has cost so far. */
	private timeForOne = mostTime;
	private left = 0;
	private taken = 0;

	begin(isRunning: boolean): void {
		this.taken = 0;
		this.left = isRunning ? Math.max(1, Math.floor(mostTime / this.timeForOne)) : Number.POSITIVE_INFINITY;
	}

	/** Tells whether a group may be drawn in this frame. */
	admit(group: MeshGroup): boolean {
		if (this.admitted.has(group)) {
			return true;
		}
		const kind = `${group.parts.surface.customProgramCacheKey()} ${Object.keys(group.drawn.geometry.attributes)}`;
		if (!this.built.has(kind)) {
			if (this.left <= 0 && !group.isUrgent) {
				return false;
			}
			this.left--;
			this.taken++;
			this.built.add(kind);
		}
		this.admitted.add(group);
		return true;
	}

	/** `time` that drawing took, in milliseconds. */
	end(time: number): void {
		if (this.taken > 0) {
			this.timeForOne = Math.max(0.5, (this.timeForOne + time / this.taken) / 2);
		}
	}
}
