import type { MeshCopy } from "./meshCopy.ts";
import type { WorldSphere } from "./viewFrustum.ts";

/** More count as everything. */
const most = 64;

/** Bounds within which something looks different: meshes have moved there, or changed their colours. */
export class ChangedBounds {
	/** Notes of a change that came from them. */
	changes = 0;
	private balls: WorldSphere[] = [];

	begin(): void {
		this.changes = 0;
		if (this.balls.length > 0) {
			this.balls = [];
		}
	}

	/** To be called before a mesh moves and after it, or once. */
	add({ x, y, z, radius, look, parts }: MeshCopy): void {
		if (!this.areMany) {
			const staysInside = !look.hasInstances && parts.every(({ surface }) => surface.staysInside);
			this.balls.push({ x, y, z, radius: staysInside ? radius : Number.POSITIVE_INFINITY });
		}
	}

	get areMany(): boolean {
		return this.balls.length > most;
	}

	/** Null when they were many. */
	get spheres(): readonly WorldSphere[] | null {
		return this.areMany ? null : this.balls;
	}
}
