/*
 * Packs a mesh's morph targets into two float textures. The larger one holds the offsets of
 * positions and normals and is built anew when the manager, the geometry or a target has another
 * version; the small one holds the influences, which are rewritten in place, since they may change
 * in each frame. Both are replaced and disposed together, and both are null without targets.
 */
import { DataTexture, FloatType, RGBAFormat } from "three/webgpu";
import type { AbstractMesh, MorphTargetManager } from "../../meshes/index.ts";
import { type DeformationData, morphTextureWidth } from "../surface/deformation.ts";

function makeTable(numbers: Float32Array, width: number): DataTexture {
	// Four numbers make a texel, so the length must be a multiple of four times the width.
	return new DataTexture(numbers, width, numbers.length / width / 4, RGBAFormat, FloatType);
}

/** The morph targets of a mesh, as data textures. */
export class DeformationCopy implements DeformationData {
	morphTargets: DataTexture | null = null;
	influences: DataTexture | null = null;
	private seenMorphTargets = "";

	/** Tells whether anything has changed. */
	update(mesh: AbstractMesh, manager: MorphTargetManager): boolean {
		const before = this.version;
		this.updateMorphTargets(mesh, manager);
		return this.version !== before;
	}

	private get version(): number {
		return (this.morphTargets?.id ?? 0) + (this.influences?.version ?? 0);
	}

	private updateMorphTargets(mesh: AbstractMesh, manager: MorphTargetManager): void {
		const count = manager.numTargets;
		// Two targets give something like "3|7|1|1": manager, geometry, then each target, so a
		// change in any of them rebuilds the textures.
		let versions = `${manager.version}|${mesh.geometry?.version}`;
		for (let index = 0; index < count; index++) {
			versions += `|${manager.getTarget(index).version}`;
		}
		if (versions !== this.seenMorphTargets) {
			this.seenMorphTargets = versions;
			this.morphTargets?.dispose();
			this.influences?.dispose();
			this.morphTargets = count > 0 ? makeMorphTargets(mesh, manager) : null;
			// One texel for each target, of which only the first number is used.
			this.influences = count > 0 ? makeTable(new Float32Array(count * 4), count) : null;
		}
		const numbers = this.influences?.image.data as Float32Array | undefined; // made above
		for (let index = 0; numbers && index < count; index++) {
			const { influence } = manager.getTarget(index);
			// The table holds 32-bit floats. Without rounding, an influence such as 0.1 would
			// never equal its stored value and would be uploaded at each update.
			if (numbers[index * 4] !== Math.fround(influence)) {
				numbers[index * 4] = influence;
				this.influences!.needsUpdate = true;
			}
		}
		// If all influences are 0, the loop found no difference in the new table, which still has
		// to be uploaded once.
		if (this.influences && this.influences.version === 0) {
			this.influences.needsUpdate = true;
		}
	}

	dispose(): void {
		this.morphTargets?.dispose();
		this.influences?.dispose();
		this.morphTargets = this.influences = null;
	}
}

/** How far each morph target moves each vertex, and how it changes the vertex's normal. */
function makeMorphTargets(mesh: AbstractMesh, manager: MorphTargetManager): DataTexture {
	const vertexCount = mesh.getTotalVertices();
	// In texels: each target has one for the position and one for the normal of each vertex.
	const size = manager.numTargets * 2 * vertexCount;
	const height = Math.ceil(size / morphTextureWidth);
	const numbers = new Float32Array(height * morphTextureWidth * 4);
	const own = { positions: mesh.getVerticesData("position", false), normals: mesh.getVerticesData("normal", false) };
	for (let index = 0; index < manager.numTargets; index++) {
		const target = manager.getTarget(index);
		for (const [part, key] of (["positions", "normals"] as const).entries()) {
			const [from, to] = [own[key], target[key]];
			// The numbers stay 0 here, so that the target leaves this part as it is.
			if (!from || !to) {
				continue;
			}
			// Blocks of one texel per vertex follow each other: positions of target 0, its
			// normals, positions of target 1 and so on. With 100 vertices, the normals of target 1
			// begin at texel 300, which is number 1200.
			let at = (index * 2 + part) * vertexCount * 4;
			// A target with more vertices than the mesh must not write into the next block.
			const length = Math.min(from.length, to.length, vertexCount * 3);
			for (let offset = 0; offset + 2 < length; offset += 3, at += 4) {
				numbers[at] = to[offset]! - from[offset]!;
				numbers[at + 1] = to[offset + 1]! - from[offset + 1]!;
				numbers[at + 2] = to[offset + 2]! - from[offset + 2]!;
			}
		}
	}
	const texture = makeTable(numbers, morphTextureWidth);
	texture.needsUpdate = true;
	return texture;
}
