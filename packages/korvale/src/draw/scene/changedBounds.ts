import type { MeshCopy } from "./meshCopy.ts";
import type { WorldSphere } from "./viewFrustum.ts";

/** With more changes, the whole frame counts as changed. */
const maxNoted = 64;

/** The bounds in which something looks different, because meshes have moved or changed their colours. */
export class ChangedBounds {
	/** Notes of a change that came from them. */
	changes = 0;
	private noted: WorldSphere[] = [];

	begin(): void {
		this.changes = 0;
		if (this.noted.length > 0) {
			this.noted = [];
		}
	}

	/** Call it before and after a mesh moves, or once for other changes. */
	add({ x, y, z, radius, look, parts }: MeshCopy): void {
		if (!this.areMany) {
			const staysInside = !look.hasInstances && parts.every(({ surface }) => surface.staysInside);
			this.noted.push({ x, y, z, radius: staysInside ? radius : Number.POSITIVE_INFINITY });
		}
	}

	get areMany(): boolean {
		return this.noted.length > maxNoted;
	}

	/** Null when they were many. */
	get spheres(): readonly WorldSphere[] | null {
		return this.areMany ? null : this.noted;
	}
}
