import type { Light } from "../../lights/index.ts";
import type { Vector3 } from "../../maths/vector3.ts";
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

/** Two rows of the table of meshes. */
const numbers = 8;
const maxLights = bitsInNumber * numbers;

/** The weight of lights that affect the mesh. */
const shown = Number.POSITIVE_INFINITY;

/** Which lights affect which mesh: some lights only affect selected meshes, and materials only support a limited number. */
export class LightMasks {
	/** Increases when the results of `hiddenFrom` may have changed, even for meshes that haven't moved. */
	version = 0;
	private restrictions: Restriction[] = [];
	/** All that `restrictions` was made of. */
	private sources: unknown[] = [];
	lightCount = 0;
	/** Those that stand somewhere, by their index, if there may be too many of them for some mesh. */
	private lamps: { index: number; light: Light; strength: number }[] = [];
	/** Of each light at one mesh. Kept, because all meshes are asked in each frame while a lamp moves. */
	private weights = new Float64Array();

	/** `areScarce`: some material supports fewer lights than there are, so none must be wasted on a light that doesn't reach the mesh. */
	update(lights: readonly Light[], areScarce: boolean): void {
		this.lightCount = lights.length;
		this.weights = this.weights.length === lights.length ? this.weights : new Float64Array(lights.length);
		this.restrictions = [];
		this.lamps = [];
		const sources: unknown[] = [];
		for (const [index, light] of lights.entries()) {
			if (areScarce && "position" in light && index < maxLights && !isSun(light)) {
				// In steps, or a torch that flickers would regroup the meshes around it.
				const strength = 2 ** Math.round(Math.log2(Math.max(light.intensity, 1e-6)));
				const { m } = light.worldMatrix;
				this.lamps.push({ index, light, strength });
				sources.push(index, strength, m[12], m[13], m[14]);
			}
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
		return this.restrictions.length + this.lamps.length > 0;
	}

	/**
	 * The indices of the lights that don't affect this mesh. Only meshes with the same ones are drawn together. If more than `max` are
	 * left, those from everywhere count, and of the others the strongest at the mesh.
	 */
	hiddenFrom(mesh: AbstractMesh, max: number): string {
		const weights = this.weights.fill(shown);
		let count = this.lightCount;
		for (const { index, included, excluded, range, light } of this.restrictions) {
			if (excluded.has(mesh) || (included && !included.has(mesh)) || !(range === Number.POSITIVE_INFINITY || light.reaches(mesh, range))) {
				weights[index] = 0;
				count--;
			}
		}
		if (count > max) {
			const { centerWorld } = mesh.boundingInfo.boundingSphere;
			for (const { index, light, strength } of this.lamps) {
				if (weights[index] === shown) {
					weights[index] = strength / measureSquare(light, centerWorld);
					count--;
				}
			}
			for (; count < max; count++) {
				let strongest = -1;
				for (const { index } of this.lamps) {
					if (weights[index]! < shown && weights[index]! > (weights[strongest] ?? 0)) {
						strongest = index;
					}
				}
				weights[strongest] = shown;
			}
		}
		let hidden = "";
		for (let index = 0; index < weights.length; index++) {
			hidden += weights[index] === shown ? "" : `${index},`;
		}
		return hidden;
	}

	/** The bits of the lights that count: the first `max` of those that aren't hidden. */
	bitsFor(hidden: string, max: number): number[] {
		const left = new Set(hidden.split(",").slice(0, -1).map(Number));
		const bits = new Array<number>(numbers).fill(0);
		let taken = 0;
		for (let index = 0; index < Math.min(this.lightCount, maxLights) && taken < max; index++) {
			if (!left.has(index)) {
				bits[Math.floor(index / bitsInNumber)]! += 2 ** (index % bitsInNumber);
				taken++;
			}
		}
		return bits;
	}
}

const isSun = (light: Light) => light.getClassName() === "DirectionalLight";

function measureSquare({ worldMatrix: { m } }: Light, { x, y, z }: Vector3): number {
	return Math.max(1e-6, (x - m[12]!) ** 2 + (y - m[13]!) ** 2 + (z - m[14]!) ** 2);
}
