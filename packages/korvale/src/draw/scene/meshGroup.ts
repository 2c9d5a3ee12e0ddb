import { InstancedBufferGeometry, InstancedInterleavedBuffer, InterleavedBufferAttribute, Matrix4, Mesh } from "three/webgpu";
import type { Matrix } from "../../maths/matrix.ts";
import { groupRows } from "../parameters.ts";
import { placeAttributes } from "../surface/placement.ts";
import type { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import type { GeometryCopy } from "./geometryCopy.ts";

const numbersPerPlace = 12;

/** The library's world is right-handed, ours is left-handed: everything is drawn mirrored along z. */
const mirror = new Matrix4().makeScale(1, 1, -1);

export interface GroupMember {
	group: MeshGroup | null;
	/** Its place among the instances. */
	index: number;
}

/** Meshes that share geometry, material and all switches, drawn with one call. */
export class MeshGroup {
	readonly geometryCopy: GeometryCopy;
	readonly drawn: Mesh<InstancedBufferGeometry, SurfaceMaterial>;
	readonly values = groupRows.create();
	/** Corners run clockwise when seen from the front. */
	private readonly isClockwise: boolean;
	private readonly start: number;
	private readonly length: number;
	private members: GroupMember[] = [];
	private places = new InstancedInterleavedBuffer(new Float32Array(numbersPerPlace), numbersPerPlace);
	private geometryVersion = -1;
	private firstChanged = Number.POSITIVE_INFINITY;
	private lastChanged = -1;

	constructor(geometry: GeometryCopy, material: SurfaceMaterial, isClockwise: boolean, start: number, length: number) {
		this.geometryCopy = geometry;
		geometry.users++;
		this.isClockwise = isClockwise;
		this.start = start;
		this.length = length;
		this.drawn = new Mesh(new InstancedBufferGeometry(), material);
		this.drawn.frustumCulled = false;
		this.drawn.matrixAutoUpdate = false;
		this.drawn.matrixWorldAutoUpdate = false;
		this.drawn.userData = { values: this.values };
		// A mirrored object turns the library's idea of the front round; otherwise the mirror is in the places.
		if (isClockwise) {
			this.drawn.matrixWorld.copy(mirror);
		}
		this.refreshGeometry();
	}

	get size(): number {
		return this.members.length;
	}

	add(member: GroupMember): void {
		member.group = this;
		member.index = this.members.length;
		this.members.push(member);
		this.reserve(this.members.length);
		this.drawn.geometry.instanceCount = this.members.length;
	}

	/** The last member takes the free place. */
	remove(member: GroupMember): void {
		const last = this.members.pop()!;
		if (last !== member) {
			const array = this.places.array;
			array.copyWithin(member.index * numbersPerPlace, last.index * numbersPerPlace, (last.index + 1) * numbersPerPlace);
			this.markChanged(member.index);
			last.index = member.index;
			this.members[last.index] = last;
		}
		member.group = null;
		this.drawn.geometry.instanceCount = this.members.length;
	}

	reserve(count: number): void {
		const present = this.places.array;
		if (count * numbersPerPlace <= present.length) {
			return;
		}
		const larger = new Float32Array(Math.max(count, (present.length / numbersPerPlace) * 2) * numbersPerPlace);
		larger.set(present);
		this.freeOwn();
		this.places = new InstancedInterleavedBuffer(larger, numbersPerPlace);
		this.geometryVersion = -1;
		this.refreshGeometry();
	}

	/** Writes where an instance stands. */
	place(index: number, { m }: Matrix): void {
		const to = this.places.array;
		const at = index * numbersPerPlace;
		const depth = this.isClockwise ? 1 : -1;
		to[at] = m[0]!;
		to[at + 1] = m[4]!;
		to[at + 2] = m[8]!;
		to[at + 3] = m[12]!;
		to[at + 4] = m[1]!;
		to[at + 5] = m[5]!;
		to[at + 6] = m[9]!;
		to[at + 7] = m[13]!;
		to[at + 8] = m[2]! * depth;
		to[at + 9] = m[6]! * depth;
		to[at + 10] = m[10]! * depth;
		to[at + 11] = m[14]! * depth;
		this.markChanged(index);
	}

	private markChanged(index: number): void {
		this.firstChanged = Math.min(this.firstChanged, index);
		this.lastChanged = Math.max(this.lastChanged, index);
	}

	/** Sends to the graphics card what has changed since the last picture. */
	upload(): void {
		this.refreshGeometry();
		if (this.lastChanged < 0) {
			return;
		}
		this.places.clearUpdateRanges();
		this.places.addUpdateRange(this.firstChanged * numbersPerPlace, (this.lastChanged - this.firstChanged + 1) * numbersPerPlace);
		this.places.needsUpdate = true;
		this.firstChanged = Number.POSITIVE_INFINITY;
		this.lastChanged = -1;
	}

	private refreshGeometry(): void {
		const copy = this.geometryCopy;
		if (this.geometryVersion === copy.version) {
			return;
		}
		this.geometryVersion = copy.version;
		const { geometry } = this.drawn;
		for (const name of Object.keys(geometry.attributes)) {
			geometry.deleteAttribute(name);
		}
		for (const [name, { attribute }] of copy.attributes) {
			geometry.setAttribute(name, attribute);
		}
		for (const [row, name] of placeAttributes.entries()) {
			geometry.setAttribute(name, new InterleavedBufferAttribute(this.places, 4, row * 4));
		}
		geometry.setIndex(copy.index);
		geometry.setDrawRange(this.start, this.length);
	}

	/** Frees what belongs to this group alone; the vertices are shared. */
	private freeOwn(): void {
		const { geometry } = this.drawn;
		for (const name of this.geometryCopy.attributes.keys()) {
			geometry.deleteAttribute(name);
		}
		geometry.setIndex(null);
		geometry.dispose();
	}

	dispose(): void {
		this.geometryCopy.users--;
		this.freeOwn();
		this.drawn.removeFromParent();
		// The library drops what it keeps for an object when it hears of its end.
		(this.drawn as unknown as { dispatchEvent(event: { type: string }): void }).dispatchEvent({ type: "dispose" });
	}
}
