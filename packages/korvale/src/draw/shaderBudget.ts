import type { MeshGroup } from "./scene/meshGroup.ts";

/** Milliseconds of a frame that may go into new shaders. */
const mostTime = 12;
/** Whoever has had more than this to do before, in milliseconds, leaves new shaders to the next frame. */
const busyTime = 3;

/**
 * Building a shader holds up the page. While frames run, only a few new kinds of surfaces appear with each of them, so
 * that a large scene comes in piece by piece and the page goes on reacting. The same holds when all surfaces need other
 * shaders, as for the first lamp of a scene. A single picture always shows everything.
 */
export class ShaderBudget {
	/** By shader: the kinds of geometry for which it was built. */
	private readonly built = new Map<string, Set<string>>();
	private readonly admitted = new WeakSet<MeshGroup>();
	/** Those that had to wait for a frame already. */
	private readonly postponed = new WeakSet<MeshGroup>();
	/** What one new kind has cost so far. */
	private timeForOne = mostTime;
	private left = 0;
	private taken = 0;

	/** This frame has had enough to do already, so that a new shader comes with the next one. */
	private isPutOff = false;
	private start = 0;

	begin(isRunning: boolean): void {
		this.taken = 0;
		this.start = isRunning ? performance.now() : Number.POSITIVE_INFINITY;
		this.left = isRunning ? Math.max(1, Math.floor(mostTime / this.timeForOne)) : Number.POSITIVE_INFINITY;
	}

	/** This picture needs shaders that are new. */
	get hasNew(): boolean {
		return this.taken > 0;
	}

	/** Tells whether a group may be drawn in this frame. */
	admit(group: MeshGroup): boolean {
		if (this.admitted.has(group)) {
			return true;
		}
		const shader = group.parts.surface.customProgramCacheKey();
		const geometry = Object.keys(group.parts.geometry.attributes).join();
		if (!this.built.get(shader)?.has(geometry)) {
			if (!group.isUrgent && !this.takeOne()) {
				return false;
			}
			this.taken++;
			this.kindsOf(shader).add(geometry);
		} else if (!group.isUrgent && this.mustWait(group)) {
			return false;
		}
		this.admitted.add(group);
		return true;
	}

	/** A frame that builds a shader leaves the other groups that need it to the next one: each takes its time, too. */
	private mustWait(group: MeshGroup): boolean {
		if (this.taken === 0 || this.left === Number.POSITIVE_INFINITY || this.postponed.has(group)) {
			return false;
		}
		this.postponed.add(group);
		return true;
	}

	/** Tells whether surfaces that are to be seen may change to this shader in this frame. */
	admitChange(shader: string): boolean {
		if (!this.built.has(shader)) {
			if (!this.takeOne()) {
				return false;
			}
			this.kindsOf(shader);
		}
		return true;
	}

	/** The graphics card has let go of it. */
	forget(shader: string): void {
		this.built.delete(shader);
	}

	private takeOne(): boolean {
		if (this.left <= 0) {
			return false;
		}
		if (this.taken === 0 && !this.isPutOff && performance.now() - this.start > busyTime) {
			this.isPutOff = true;
			this.left = 0;
			return false;
		}
		this.isPutOff = false;
		this.left--;
		return true;
	}

	private kindsOf(shader: string): Set<string> {
		let kinds = this.built.get(shader);
		if (!kinds) {
			kinds = new Set();
			this.built.set(shader, kinds);
		}
		return kinds;
	}

	/** `time` that drawing took, in milliseconds. */
	end(time: number): void {
		if (this.taken > 0) {
			this.timeForOne = Math.max(0.5, (this.timeForOne + time / this.taken) / 2);
		}
	}
}
