import type { Light } from "../../lights/index.ts";
import type { AbstractMesh } from "../../meshes/index.ts";

interface Restriction {
	/** In the light table. */
	index: number;
	included: Set<AbstractMesh> | null;
	excluded: Set<AbstractMesh>;
	/** Its range; infinite when that doesn't matter. */
	range: number;
	light: Light;
}

/** As many as a 32-bit float holds exactly. */
export const bitsInNumber = 24;

export type LightBits = [number, number, number, number];

/** Which lights affect which mesh: some lights only affect selected meshes, and materials only support a limited number. */
export class LightMasks {
	/** Increases when the results of `hiddenFrom` may have changed, even for meshes that haven't moved. */
	version = 0;
	private restrictions: Restriction[] = [];
	/** All that `restrictions` was made of. */
	private sources: unknown[] = [];
	lightCount = 0;

	/** `areScarce`: some material supports fewer lights than there are, so none must be wasted on a light that doesn't reach the mesh. */
	update(lights: readonly Light[], areScarce: boolean): void {
		this.lightCount = lights.length;
		this.restrictions = [];
		const sources: unknown[] = [];
		for (const [index, light] of lights.entries()) {
			const { includedOnlyMeshes, excludedMeshes } = light;
			const range = areScarce && "position" in light && light.worldRange < 1e30 ? light.worldRange : Number.POSITIVE_INFINITY;
			if (includedOnlyMeshes.length > 0 || excludedMeshes.length > 0 || range !== Number.POSITIVE_INFINITY) {
				const included = includedOnlyMeshes.length > 0 ? new Set(includedOnlyMeshes) : null;
				this.restrictions.push({ index, included, excluded: new Set(excludedMeshes), range, light });
				const { m } = light.worldMatrix;
				sources.push(index, range, m[12], m[13], m[14], includedOnlyMeshes.length);
				for (const mesh of includedOnlyMeshes) {
					sources.push(mesh);
				}
				for (const mesh of excludedMeshes) {
					sources.push(mesh);
				}
			}
		}
		if (sources.length !== this.sources.length || sources.some((source, index) => source !== this.sources[index])) {
			this.version++;
			this.sources = sources;
		}
	}

	get hasRestrictions(): boolean {
		return this.restrictions.length > 0;
	}

	/** The indices of the lights that don't affect this mesh. Only meshes with the same ones are drawn together. */
	hiddenFrom(mesh: AbstractMesh): string {
		let hidden = "";
		for (const { index, included, excluded, range, light } of this.restrictions) {
			if (excluded.has(mesh) || (included && !included.has(mesh)) || !reaches(light, range, mesh)) {
				hidden += `${index},`;
			}
		}
		return hidden;
	}

	/** The bits of the lights that count: the first `max` of those that aren't hidden. */
	bitsFor(hidden: string, max: number): LightBits {
		const left = new Set(hidden.split(",").slice(0, -1).map(Number));
		const bits: LightBits = [0, 0, 0, 0];
		let taken = 0;
		for (let index = 0; index < Math.min(this.lightCount, bitsInNumber * 4) && taken < max; index++) {
			if (!left.has(index)) {
				bits[Math.floor(index / bitsInNumber)]! += 2 ** (index % bitsInNumber);
				taken++;
			}
		}
		return bits;
	}
}

function reaches(light: Light, range: number, mesh: AbstractMesh): boolean {
	if (range === Number.POSITIVE_INFINITY) {
		return true;
	}
	const { centerWorld, radiusWorld } = mesh.boundingInfo.boundingSphere;
	const { m } = light.worldMatrix;
	return Math.hypot(centerWorld.x - m[12]!, centerWorld.y - m[13]!, centerWorld.z - m[14]!) < range + radiusWorld;
}
