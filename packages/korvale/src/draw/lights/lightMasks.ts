import type { Light } from "../../lights/index.ts";
import type { AbstractMesh } from "../../meshes/index.ts";

interface Restriction {
	/** The light's place in the table. */
	place: number;
	included: Set<AbstractMesh> | null;
	excluded: Set<AbstractMesh>;
}

const bitsInNumber = 24;

export type LightBits = [number, number, number, number];

/** Which lights count for which mesh: some shine on chosen meshes only, and materials take only so many. */
export class LightMasks {
	private restrictions: Restriction[] = [];
	private count = 0;

	update(lights: readonly Light[]): void {
		this.count = lights.length;
		if (this.restrictions.length > 0) {
			this.restrictions = [];
		}
		for (const [place, light] of lights.entries()) {
			if (light.includedOnlyMeshes.length > 0 || light.excludedMeshes.length > 0) {
				const included = light.includedOnlyMeshes.length > 0 ? new Set(light.includedOnlyMeshes) : null;
				this.restrictions.push({ place, included, excluded: new Set(light.excludedMeshes) });
			}
		}
	}

	get hasRestrictions(): boolean {
		return this.restrictions.length > 0;
	}

	/** The places of the lights that leave out this mesh; part of what decides with which others it is drawn. */
	hiddenFrom(mesh: AbstractMesh): string {
		let hidden = "";
		for (const { place, included, excluded } of this.restrictions) {
			if (excluded.has(mesh) || (included && !included.has(mesh))) {
				hidden += `${place},`;
			}
		}
		return hidden;
	}

	/** The bits of the lights that count: the first `most` of those that aren't hidden. */
	bitsFor(hidden: string, most: number): LightBits {
		const left = new Set(hidden.split(",").slice(0, -1).map(Number));
		const bits: LightBits = [0, 0, 0, 0];
		let taken = 0;
		for (let place = 0; place < Math.min(this.count, bitsInNumber * 4) && taken < most; place++) {
			if (!left.has(place)) {
				bits[Math.floor(place / bitsInNumber)]! += 2 ** (place % bitsInNumber);
				taken++;
			}
		}
		return bits;
	}
}
