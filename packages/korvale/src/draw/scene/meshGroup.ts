import {
	type BufferGeometry,
	Mesh as DrawnMesh,
	InstancedBufferGeometry,
	InstancedInterleavedBuffer,
	InterleavedBufferAttribute,
	LineSegments,
	Matrix4,
	Sphere,
} from "three/webgpu";
import { Matrix } from "../../maths/matrix.ts";
import type { AbstractMesh, Mesh, MorphTargetManager, Skeleton } from "../../meshes/index.ts";
import type { ThinInstances } from "../../meshes/thinInstances.ts";
import { placeAttributes } from "../surface/placement.ts";
import type { GroupData, SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import type { DeformationCopy } from "./deformationCopy.ts";
import type { GeometryCopy } from "./geometryCopy.ts";

const numbersPerPlace = placeAttributes.length * 4;
/** Larger groups are always drawn: asking each member whether it is seen would cost more than drawing it. */
const largestCulledGroup = 64;

/** The library's world is right-handed, ours is left-handed: everything is drawn mirrored along z. */
const mirror = new Matrix4().makeScale(1, 1, -1);

export interface GroupMember {
	mesh: AbstractMesh;
	group: MeshGroup | null;
	/** Its place among the instances. */
	index: number;
	/** In which shadow maps it is, and whether it is selected, as bits. */
	marks: number;
	/** Its entries in the tables of surfaces and of meshes. */
	surfaceEntry: number;
	meshEntry: number;
}

export interface GroupParts {
	key: string;
	geometry: GeometryCopy;
	surface: SurfaceMaterial;
	/** Corners run clockwise when seen from the front. */
	isClockwise: boolean;
	isLines: boolean;
	/** The part of the geometry that is drawn. */
	start: number;
	count: number;
	layerMask: number;
	deformation: DeformationCopy | null;
}

/** Meshes that share geometry, material and all switches, drawn with one call. */
export class MeshGroup {
	readonly parts: GroupParts;
	readonly drawn: DrawnMesh<InstancedBufferGeometry, SurfaceMaterial>;
	readonly members: GroupMember[] = [];
	/** Must be drawn at once, even if its shader takes time. */
	isUrgent = false;
	/** Counts up when a member comes, goes or moves. */
	version = 0;
	private places = new InstancedInterleavedBuffer(new Float32Array(numbersPerPlace), numbersPerPlace);
	private geometryVersion = -1;
	private firstChanged = Number.POSITIVE_INFINITY;
	private lastChanged = -1;
	private readonly sphere = new Sphere();

	constructor(parts: GroupParts) {
		this.parts = parts;
		parts.geometry.users++;
		const geometry = new InstancedBufferGeometry();
		// Lines differ from meshes in nothing that matters here.
		this.drawn = (parts.isLines ? new LineSegments(geometry, parts.surface) : new DrawnMesh(geometry, parts.surface)) as typeof this.drawn;
		this.drawn.name = parts.key;
		this.drawn.matrixAutoUpdate = false;
		this.drawn.matrixWorldAutoUpdate = false;
		const data: GroupData = { deformation: parts.deformation ?? undefined };
		this.drawn.userData = data;
		geometry.boundingSphere = this.sphere;
		// A mirrored object turns the library's idea of the front round; otherwise the mirror is in the places.
		if (parts.isClockwise) {
			this.drawn.matrixWorld.copy(mirror);
		}
		this.refreshGeometry();
	}

	add(member: GroupMember): void {
		member.group = this;
		member.index = this.members.length;
		this.members.push(member);
		this.reserve(this.members.length);
		this.drawn.geometry.instanceCount = this.members.length;
		this.version++;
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
		this.version++;
	}

	/** Makes room for so many instances. */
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
	place(index: number, { m }: Pick<Matrix, "m">, member: GroupMember): void {
		const to = this.places.array;
		const at = index * numbersPerPlace;
		const depth = this.parts.isClockwise ? 1 : -1;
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
		to[at + 12] = member.marks;
		to[at + 13] = member.surfaceEntry;
		to[at + 14] = member.meshEntry;
		this.markChanged(index);
	}

	/** Many copies of one mesh, each relative to it. */
	placeCopies({ matrices, count }: ThinInstances, world: Matrix, member: GroupMember): void {
		this.reserve(count);
		this.drawn.geometry.instanceCount = count;
		const [from, to] = [new Matrix(), new Matrix()];
		for (let index = 0; index < count; index++) {
			for (let at = 0; at < 16; at++) {
				from.m[at] = matrices[index * 16 + at]!;
			}
			this.place(index, from.multiplyToRef(world, to), member);
		}
	}

	/** Tells whether the vertices have moved. */
	deform(mesh: Mesh, skeleton: Skeleton | null, morphs: MorphTargetManager | null): boolean {
		return this.parts.deformation?.update(mesh, skeleton, morphs) ?? false;
	}

	setMarks(index: number, marks: number): void {
		this.places.array[index * numbersPerPlace + 12] = marks;
		this.markChanged(index);
	}

	private markChanged(index: number): void {
		this.version++;
		if (index < this.firstChanged) {
			this.firstChanged = index;
		}
		if (index > this.lastChanged) {
			this.lastChanged = index;
		}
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
		this.measure();
	}

	/** A sphere round all members, by which the library leaves out what isn't seen and sorts what is see-through. */
	private measure(): void {
		const { members, sphere, parts } = this;
		const isCulled =
			members.length <= largestCulledGroup && !parts.deformation && !members.some(({ mesh }) => mesh.alwaysSelectAsActiveMesh);
		this.drawn.frustumCulled = isCulled;
		if (!isCulled) {
			return;
		}
		sphere.makeEmpty();
		for (const { mesh } of members) {
			const { centerWorld, radiusWorld } = mesh.boundingInfo.boundingSphere;
			memberSphere.center.set(centerWorld.x, centerWorld.y, parts.isClockwise ? centerWorld.z : -centerWorld.z);
			memberSphere.radius = radiusWorld;
			sphere.union(memberSphere);
		}
	}

	private refreshGeometry(): void {
		const copy = this.parts.geometry;
		if (this.geometryVersion === copy.version) {
			return;
		}
		this.geometryVersion = copy.version;
		this.version++;
		const geometry: BufferGeometry = this.drawn.geometry;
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
		geometry.setDrawRange(this.parts.start, this.parts.count);
	}

	/** Frees what belongs to this group alone; the vertices are shared. */
	private freeOwn(): void {
		const geometry: BufferGeometry = this.drawn.geometry;
		for (const name of Object.keys(geometry.attributes)) {
			if (!(placeAttributes as readonly string[]).includes(name)) {
				geometry.deleteAttribute(name);
			}
		}
		geometry.setIndex(null);
		geometry.dispose();
	}

	dispose(): void {
		this.parts.geometry.users--;
		this.freeOwn();
		this.parts.deformation?.dispose();
		this.drawn.removeFromParent();
		// The library drops what it keeps for an object when it hears of its end.
		(this.drawn as unknown as { dispatchEvent(event: { type: string }): void }).dispatchEvent({ type: "dispose" });
	}
}

const memberSphere = new Sphere();
