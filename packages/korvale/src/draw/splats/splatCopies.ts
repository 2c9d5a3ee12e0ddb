/*
 * Gathers the splats of the meshes that a camera shows into one table and draws them as instanced
 * quads, sorted together. Each frame, `update` picks the meshes, reloads the table only if their
 * contents were replaced, then brings the material, the matrices of the parts and the order up to
 * date. A splat carries the number of its part, so a moved mesh needs a new table of parts and
 * perhaps a new order, but no reload. Loading empties the stored matrices and sort factors, which
 * forces the later steps to make theirs anew.
 */
import { BufferAttribute, DataTexture, InstancedBufferGeometry, Mesh, RGBAFormat, UnsignedByteType } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Scene } from "../../scene/index.ts";
import { GaussianSplattingMeshBase } from "../../splats/gaussianSplattingMesh.ts";
import { readSplats, writeSpread } from "../../splats/splatData.ts";
import { noteChange } from "../changes.ts";
import { DepthOrder } from "../depthOrder.ts";
import type { Renderable, RenderView, SceneContext } from "../frame/renderView.ts";
import type { SeenValues } from "../seenValues.ts";
import { harmonicsInLine, texelsOfHarmonics } from "./splatHarmonics.ts";
import { makeTable, SplatMaterial, splatsInLine, splatsPerGroup, texelsPerPart, texelsPerSplat } from "./splatMaterial.ts";

const numbersPerSplat = texelsPerSplat * 4;
const numbersPerPart = texelsPerPart * 4;

/** three.js draws what is see-through by its depth. Splats come first, but for skies, which have the largest number. */
function makeDrawn(depth: number): Mesh<InstancedBufferGeometry> {
	const drawn = new Mesh(new InstancedBufferGeometry());
	drawn.userData = { depth };
	// The geometry is only quads around the origin, so culling by its bounds would drop splats
	// that stand elsewhere.
	drawn.frustumCulled = drawn.matrixAutoUpdate = drawn.visible = false;
	return drawn;
}

/**
 * All Gaussian splats of a scene as one mesh, drawn from back to front whatever part they belong to. Where something reads the
 * depth, they are then drawn into that, too.
 */
export class SplatCopies implements Renderable {
	/**
	 * Twice the number of `drawnDepth`, so the splats themselves are drawn first and their depth
	 * follows.
	 */
	readonly drawn = makeDrawn(Number.MAX_VALUE / 2);
	private readonly drawnDepth = makeDrawn(Number.MAX_VALUE / 4);
	private readonly scene: Scene;
	private readonly look: SceneContext["look"];
	private readonly groups: SceneContext["meshes"]["groups"];
	private readonly order = new DepthOrder(splatsPerGroup);
	private material: SplatMaterial | null = null;
	private shown: GaussianSplattingMeshBase[] = [];
	private contents: (Uint8Array | null)[] = [];
	private harmonics: DataTexture | null = null;
	private numbers = new Float32Array(0);
	private positions = new Float32Array(0);
	/** The first splat of each part, and how many it has. */
	private ranges: [first: number, count: number][] = [];
	/** Factors of the depths that the present order was made of. */
	private sortedBy: number[] = [];

	constructor({ scene, look, meshes }: SceneContext) {
		this.scene = scene;
		this.look = look;
		this.groups = meshes.groups;
		// As a child, it is hidden whenever `drawn` is.
		this.drawn.add(this.drawnDepth);
	}

	update({ camera, width, height }: RenderView): void {
		const parts = this.scene.meshes.filter(
			(mesh): mesh is GaussianSplattingMeshBase =>
				// Asked first, since it is quickly answered for thousands of others.
				!mesh._isDrawnAsMesh &&
				mesh instanceof GaussianSplattingMeshBase &&
				mesh.isVisible &&
				mesh.visibility > 0 &&
				(mesh.layerMask & camera.layerMask) !== 0 &&
				mesh.isEnabled(),
		);
		const contents = parts.map(({ _shownSplats }) => _shownSplats);
		// Compared by identity, place by place: a different array or a different order of the
		// meshes reloads everything, while a moved mesh doesn't.
		if (parts.length !== this.shown.length || contents.some((content, index) => content !== this.contents[index])) {
			this.load(contents, parts);
		}
		this.shown = parts;
		// `load` makes the material as soon as there is one splat, so after the return below it is
		// never null.
		this.drawn.visible = this.numbers.length > 0;
		if (!this.drawn.visible) {
			return;
		}
		this.drawnDepth.visible = this.isDepthRead(camera);
		this.updateMaterial();
		// In pixels of the camera's own viewport: at a width of 1920 and a viewport of 0.5, that
		// is 960.
		this.material!.size.set(width * camera.viewport.width, height * camera.viewport.height);
		this.updatePositions(parts);
		this.sort(parts, camera.getWorldMatrix().m);
	}

	/** By effects, or by what is see-through and may stand behind them. */
	private isDepthRead({ postProcesses }: Camera): boolean {
		// Groups that are see-through but not shown don't count, which spares the second drawing.
		const { between, byKey } = this.groups;
		const isSeeThrough = between.size > 0 || [...byKey.values()].some((group) => group.isShown && group.isTransparent);
		return isSeeThrough || postProcesses.some((effect) => effect._readsDepth);
	}

	/** The splats themselves, which change seldom. */
	private load(contents: (Uint8Array | null)[], parts: readonly GaussianSplattingMeshBase[]): void {
		this.contents = contents;
		const readers = contents.map((content) => readSplats(content ?? new Uint8Array()));
		const count = readers.reduce((sum, reader) => sum + reader.count, 0);
		const lines = Math.ceil(count / splatsInLine);
		// Filled up to whole lines, since a texture is a rectangle. If a line held 100 splats, 250
		// of them would take 3 lines, with the last 50 places left at zero.
		this.numbers = new Float32Array(lines * splatsInLine * numbersPerSplat);
		this.ranges = [];
		let index = 0;
		for (const [part, reader] of readers.entries()) {
			this.ranges.push([index, reader.count]);
			for (let own = 0; own < reader.count; own++, index++) {
				// A splat takes 32 bytes in the source, or 8 floats: for `own` = 2, the position
				// is in floats 16 to 18 and the channels are in bytes 88 to 91.
				const at = index * numbersPerSplat;
				for (let axis = 0; axis < 3; axis++) {
					this.numbers[at + axis] = reader.floats[own * 8 + axis]!;
				}
				this.numbers[at + 3] = part;
				writeSpread(reader, own, this.numbers, at + 4);
				for (let channel = 0; channel < 4; channel++) {
					this.numbers[at + 12 + channel] = reader.bytes[own * 32 + 24 + channel]! / 255;
				}
			}
		}
		// Must come before the new tables are assigned. Afterwards, nothing here would refer to
		// the old ones, and they would stay on the GPU.
		this.disposeTables();
		this.harmonics = makeHarmonicsTable(parts, this.ranges, count);
		const groups = Math.ceil(count / splatsPerGroup);
		this.order.reserve(count);
		this.positions = new Float32Array(0);
		this.sortedBy = [];
		this.drawn.geometry.dispose();
		if (count > 0) {
			this.drawn.geometry = this.drawnDepth.geometry = makeGeometry(groups);
			// Needs `harmonics` to be set already, since `readLook` asks whether there are any.
			this.material ??= new SplatMaterial(this.readLook(), this.order);
			this.material.splats.value = makeTable(this.numbers, splatsInLine * texelsPerSplat);
		}
		noteChange();
	}

	private readLook = () => ({
		hasFog: this.look.hasFog,
		hasLogarithmicDepth: this.look.hasLogarithmicDepth,
		hasHarmonics: this.harmonics !== null,
	});

	isIdle({ scene }: RenderView, seen: SeenValues): boolean {
		// Every mesh that comes or goes is listed there.
		seen.see(scene._treeChanges, "end");
		// All meshes of the scene are asked, not just the shown ones, so a splat mesh that is
		// hidden at present still prevents idling.
		return this.shown.length === 0 && scene.meshes.every((mesh) => mesh._isDrawnAsMesh);
	}

	private updateMaterial(): void {
		const look = this.readLook();
		const present = this.material!.look; // there are splats
		if (
			look.hasFog !== present.hasFog ||
			look.hasLogarithmicDepth !== present.hasLogarithmicDepth ||
			look.hasHarmonics !== present.hasHarmonics
		) {
			// The look is fixed when a material is made, so another look takes another material.
			// It inherits both tables, which spares a reload.
			const next = new SplatMaterial(look, this.order);
			next.splats.value = this.material!.splats.value;
			next.parts.value = this.material!.parts.value;
			this.material!.dispose();
			this.material = next;
		}
		if (this.harmonics) {
			// Assigned each time, because `load` may have made another table while the look stayed
			// the same.
			this.material!.harmonics.value = this.harmonics;
		}
		this.drawn.material = this.material!.material;
		this.drawnDepth.material = this.material!.depthMaterial;
	}

	/** World matrices and visibility of the parts. */
	private updatePositions(parts: readonly GaussianSplattingMeshBase[]): void {
		const isNew = this.positions.length !== parts.length * numbersPerPart;
		const next = isNew ? new Float32Array(parts.length * numbersPerPart) : this.positions;
		let hasChanged = isNew;
		for (const [index, part] of parts.entries()) {
			const { m } = part.getWorldMatrix();
			for (let row = 0; row < 3; row++) {
				for (let column = 0; column < 4; column++) {
					// `m` has the translation at 12 to 14, which goes to the fourth column here:
					// row 0 takes the numbers 0, 4, 8 and 12.
					const at = index * numbersPerPart + row * 4 + column;
					// The table has 32-bit floats. Without rounding, a number like 0.1 would never
					// equal its stored copy, and each frame would make a new texture.
					const value = Math.fround(m[column * 4 + row]!);
					hasChanged ||= next[at] !== value;
					next[at] = value;
				}
			}
			const at = index * numbersPerPart + 12;
			const visibility = Math.fround(part.visibility);
			hasChanged ||= next[at] !== visibility;
			next[at] = visibility;
		}
		if (hasChanged) {
			this.positions = next;
			(this.material!.parts.value as DataTexture).dispose(); // the table of before
			this.material!.parts.value = makeTable(next, texelsPerPart);
			noteChange();
		}
	}

	private sort(parts: readonly GaussianSplattingMeshBase[], camera: ArrayLike<number>): void {
		const [x, y, z] = [camera[8]!, camera[9]!, camera[10]!];
		// Each part's matrix is reduced to four factors, so that the depth of a splat is a sum
		// over its own position. With the camera looking along z and an unrotated part at z = 5,
		// they are 0, 0, 1, 5, and a splat at z = 2 gets 7. The camera's position is left out: it
		// would shift all depths alike, so the order stays valid while the camera moves without
		// turning.
		const planes = parts.map((part): [number, number, number, number] => {
			const { m } = part.getWorldMatrix();
			const along = (row: number) => m[row * 4]! * x + m[row * 4 + 1]! * y + m[row * 4 + 2]! * z;
			return [along(0), along(1), along(2), along(3)];
		});
		const sortedBy = planes.flat();
		if (sortedBy.length === this.sortedBy.length && sortedBy.every((value, index) => value === this.sortedBy[index])) {
			return;
		}
		this.sortedBy = sortedBy;
		let all = 0;
		for (const [index, [first, count]] of this.ranges.entries()) {
			// All parts are measured before the one sort below, so splats of meshes that overlap
			// are ordered among each other.
			this.order.measure(this.numbers, numbersPerSplat, first, count, planes[index]!);
			all += count;
		}
		this.order.sort(all);
	}

	/** They are the largest that splats have on the GPU. */
	private disposeTables(): void {
		(this.material?.splats.value as DataTexture | undefined)?.dispose();
		this.harmonics?.dispose();
	}

	dispose(): void {
		this.disposeTables();
		this.order.dispose();
		(this.material?.parts.value as DataTexture | undefined)?.dispose();
		this.drawn.geometry.dispose();
		this.material?.dispose();
	}
}

/** As many quads as a group has splats. */
function makeGeometry(groups: number): InstancedBufferGeometry {
	const corners = [-0.5, -0.5, 0, 0.5, -0.5, 0, 0.5, 0.5, 0, -0.5, 0.5, 0];
	const triangles = [0, 1, 2, 0, 2, 3];
	const rectangles = Array.from({ length: splatsPerGroup }, (_, index) => index);
	const geometry = new InstancedBufferGeometry();
	geometry.setAttribute("position", new BufferAttribute(new Float32Array(rectangles.flatMap(() => corners)), 3));
	// Four corners per quad, so quad 1 has the indices 4, 5, 6 and 4, 6, 7.
	geometry.setIndex(rectangles.flatMap((index) => triangles.map((vertex) => index * 4 + vertex)));
	geometry.instanceCount = groups;
	return geometry;
}

/** Those of all splats in one texture, with zeros for parts that have fewer; null when none has any. */
function makeHarmonicsTable(
	parts: readonly GaussianSplattingMeshBase[],
	ranges: readonly [number, number][],
	count: number,
): DataTexture | null {
	if (parts.every(({ _shownHarmonics }) => !_shownHarmonics)) {
		return null;
	}
	const size = texelsOfHarmonics * 4;
	// The byte 128 stands for zero, so whatever isn't overwritten below adds nothing.
	const bytes = new Uint8Array(Math.ceil(count / harmonicsInLine) * harmonicsInLine * size).fill(128);
	for (const [index, part] of parts.entries()) {
		const [first, own] = ranges[index]!;
		const given = part._shownHarmonics;
		// How many numbers each splat has follows from the length: 3000 for 125 splats make 24. A
		// part without splats divides by zero here, but then the loop doesn't run.
		const length = Math.min(45, Math.floor((given?.length ?? 0) / own));
		for (let splat = 0; given && splat < own; splat++) {
			for (let number = 0; number < length; number++) {
				bytes[(first + splat) * size + number] = given[splat * length + number]!;
			}
		}
	}
	const texture = new DataTexture(
		bytes,
		harmonicsInLine * texelsOfHarmonics,
		bytes.length / 4 / harmonicsInLine / texelsOfHarmonics,
		RGBAFormat,
		UnsignedByteType,
	);
	texture.needsUpdate = true;
	return texture;
}
