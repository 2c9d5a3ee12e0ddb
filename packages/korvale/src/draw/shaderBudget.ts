import type { MeshGroup } from "./scene/meshGroup.ts";

/** The time in each frame that may be spent on new shaders, in milliseconds. */
const maxTime = 12;
/** If a frame has already taken longer than this, in milliseconds, new shaders have to wait for the next one. */
const busyTime = 3;
/** How many new groups one frame may show whose shaders are ready: each of them takes some time, too. */
const maxNewGroups = 8;

/**
 * Building a shader blocks the main thread. In a running render loop, objects that need new ones only appear once these were
 * compiled asynchronously (see `ShaderCompilation`). Visible surfaces change to other shaders a few at a time, for instance when
 * a scene gets its first light. A single frame, as for a screenshot, always shows everything.
 */
export class ShaderBudget {
	/** By shader: the kinds of geometry for which it was built. */
	private readonly built = new Map<string, Set<string>>();
	private readonly admitted = new WeakSet<MeshGroup>();
	/** The cost of a new kind so far. */
	private timeForOne = maxTime;
	private isRunning = false;
	private left = 0;
	private groupsLeft = 0;
	private taken = 0;
	private readonly coming = new Set<MeshGroup>();
	/** Some have become ready since the last frame. */
	private hasFinished = false;

	/** This frame has taken long already, so new shaders wait for the next one. */
	private isDeferred = false;
	private start = 0;

	begin(isRunning: boolean): void {
		this.isRunning = isRunning;
		this.taken = this.hasFinished ? 1 : 0;
		this.hasFinished = false;
		this.start = performance.now();
		this.left = isRunning ? Math.max(1, Math.floor(maxTime / this.timeForOne)) : Number.POSITIVE_INFINITY;
		this.groupsLeft = maxNewGroups;
	}

	/** This frame needs shaders that are new. */
	get hasNew(): boolean {
		return this.taken > 0;
	}

	/** Whether a group may be drawn in this frame. Otherwise it must be compiled first. */
	admit(group: MeshGroup): boolean {
		if (this.admitted.has(group)) {
			return true;
		}
		const isBuilt = this.built.get(shaderOf(group))?.has(kindOf(group)) === true;
		if (this.isRunning && !group.isUrgent && !(isBuilt && this.groupsLeft-- > 0)) {
			return false;
		}
		this.taken += isBuilt ? 0 : 1;
		this.add(group);
		return true;
	}

	private add(group: MeshGroup): void {
		this.kindsOf(shaderOf(group)).add(kindOf(group));
		this.admitted.add(group);
	}

	/** Some groups are visible, but not yet ready. */
	get isPreparing(): boolean {
		return this.coming.size > 0;
	}

	/** These are compiled while frames run. */
	prepare(groups: readonly MeshGroup[]): void {
		for (const group of groups) {
			this.coming.add(group);
		}
	}

	/** These have become ready. */
	finish(groups: readonly MeshGroup[]): void {
		this.hasFinished = true;
		for (const group of groups) {
			this.coming.delete(group);
			this.add(group);
		}
	}

	/** Whether visible surfaces may change to this shader in this frame. */
	admitChange(shader: string): boolean {
		if (!this.built.has(shader)) {
			if (!this.takeOne()) {
				return false;
			}
			this.kindsOf(shader);
		}
		return true;
	}

	/** The GPU has freed it. */
	forget(shader: string): void {
		this.built.delete(shader);
	}

	private takeOne(): boolean {
		if (this.left <= 0) {
			return false;
		}
		if (this.taken === 0 && this.isRunning && !this.isDeferred && performance.now() - this.start > busyTime) {
			this.isDeferred = true;
			this.left = 0;
			return false;
		}
		this.isDeferred = false;
		this.left--;
		this.taken++;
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

	/** To be called when the frame has been drawn. */
	end(): void {
		if (this.taken > 0) {
			const time = performance.now() - this.start;
			this.timeForOne = Math.max(0.5, (this.timeForOne + time / this.taken) / 2);
		}
	}
}

const shaderOf = ({ parts }: MeshGroup): string => parts.surface.customProgramCacheKey();
const kindOf = ({ parts }: MeshGroup): string => Object.keys(parts.geometry.attributes).join();
