/*
 * Shares one drawn material among all users whose states have equal keys, and counts those users.
 * Each `take` needs one `giveBack`; the last one disposes the material and drops its shader from
 * the budget if no other entry uses it.
 */
import type { ShaderBudget } from "../shaderBudget.ts";
import { SurfaceMaterial } from "./surfaceMaterial.ts";
import type { SurfaceState } from "./surfaceState.ts";

/** One drawn material for each state, however many materials of the scene have it. */
export class Surfaces {
	private readonly budget: ShaderBudget;
	private readonly keys = new WeakMap<SurfaceMaterial, string>();
	private readonly byKey = new Map<string, { surface: SurfaceMaterial; users: number }>();

	constructor(budget: ShaderBudget) {
		this.budget = budget;
	}

	take(state: SurfaceState): SurfaceMaterial {
		const { key } = state;
		let entry = this.byKey.get(key);
		if (!entry) {
			entry = { surface: new SurfaceMaterial(state), users: 0 };
			this.byKey.set(key, entry);
			this.keys.set(entry.surface, key);
		}
		entry.users++;
		return entry.surface;
	}

	giveBack(surface: SurfaceMaterial): void {
		const key = this.keys.get(surface)!; // given by `take`
		const entry = this.byKey.get(key);
		if (entry && --entry.users === 0) {
			// Has to come before `isUsed`, which would otherwise find this very surface and keep
			// its shader in the budget.
			this.byKey.delete(key);
			surface.dispose();
			const shader = surface.customProgramCacheKey();
			if (!this.isUsed(shader)) {
				this.budget.forget(shader);
			}
		}
	}

	private isUsed(shader: string): boolean {
		for (const { surface } of this.byKey.values()) {
			if (surface.customProgramCacheKey() === shader) {
				return true;
			}
		}
		return false;
	}

	/**
	 * Ignores the counts. With the map emptied, a late `giveBack` finds no entry and does nothing.
	 */
	dispose(): void {
		for (const { surface } of this.byKey.values()) {
			surface.dispose();
			this.budget.forget(surface.customProgramCacheKey());
		}
		this.byKey.clear();
	}
}
