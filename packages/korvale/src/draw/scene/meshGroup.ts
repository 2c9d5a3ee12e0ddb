import { Mesh as DrawnMesh, type Frustum, type InstancedBufferGeometry, LineSegments, Matrix4, Points, Sphere } from "three/webgpu";
import { Matrix } from "../../maths/matrix.ts";
import type { AbstractMesh, Mesh, MorphTargetManager, Skeleton } from "../../meshes/index.ts";
import type { ThinInstances } from "../../meshes/thinInstances.ts";
import type { GroupData, SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import type { DeformationCopy } from "./deformationCopy.ts";
import type { GeometryCopy } from "./geometryCopy.ts";
import { InstanceGeometry, placeSize } from "./instanceGeometry.ts";

/** Larger groups are always drawn: asking each member whether it is seen would cost more than drawing it. */
const largestCulledGroup = 64;
/** But members that aren't seen are left out of groups with more triangles than this. */
const heavyGroup = 300_000;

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

/** Lines and points differ from meshes in nothing but their type. */
export function drawnType({ isLines, surface }: GroupParts): typeof DrawnMesh {
	const type = isLines ? LineSegments : surface.shape.has("points") ? Points : DrawnMesh;
	return type as unknown as typeof DrawnMesh;
}

/** Meshes that share geometry, surface and all switches, drawn with one call. */
export class MeshGroup {
	readonly parts: GroupParts;
	readonly drawn: DrawnMesh<InstancedBufferGeometry, SurfaceMaterial>;
	readonly members: GroupMember[] = [];
	/** Must be drawn at once, even if its shader takes time. */
	isUrgent = false;
	/** The picture since which it has no members, when it has none. */
	lastUsed = 0;
	/** Counts up when a member comes, goes or moves. */
	version = 0;
	private readonly sphere = new Sphere();
	private readonly all: InstanceGeometry;
	/** Only those that the camera sees; for heavy groups. */
	private seen: InstanceGeometry | null = null;
	private seenIndices: number[] = [];
	private seenVersion = -1;
	/** Copies of the only member, when it has many without identity. */
	private copies = 0;
	private firstChanged = Number.POSITIVE_INFINITY;
	private lastChanged = -1;

	constructor(parts: GroupParts) {
		this.parts = parts;
		parts.geometry.users++;
		this.all = new InstanceGeometry(parts.geometry, parts.start, parts.count, this.sphere);
		this.drawn = new (drawnType(parts))(this.all.geometry, parts.surface);
		this.drawn.name = parts.key;
		this.drawn.matrixAutoUpdate = false;
		this.drawn.matrixWorldAutoUpdate = false;
		const data: GroupData = { deformation: parts.deformation ?? undefined };
		this.drawn.userData = data;
		// A mirrored object turns the library's idea of the front round; otherwise the mirror is in the places.
		if (parts.isClockwise) {
			this.drawn.matrixWorld.copy(mirror);
		}
	}

	/** With all members, seen or not: shadows come from behind the camera too. */
	get geometry(): InstancedBufferGeometry {
		return this.all.geometry;
	}

	add(member: GroupMember): void {
		member.group = this;
		member.index = this.members.length;
		this.members.push(member);
		this.all.reserve(this.members.length);
		this.geometry.instanceCount = this.members.length;
		this.version++;
	}

	/** The last member takes the free place. */
	remove(member: GroupMember): void {
		const last = this.members.pop()!;
		if (last !== member) {
			this.all.places.copyWithin(member.index * placeSize, last.index * placeSize, (last.index + 1) * placeSize);
			this.markChanged(member.index);
			last.index = member.index;
			this.members[last.index] = last;
		}
		member.group = null;
		this.geometry.instanceCount = this.members.length;
		this.version++;
	}

	/** Writes where an instance stands. */
	place(index: number, { m }: Pick<Matrix, "m">, member: GroupMember): void {
		const to = this.all.places;
		const at = index * placeSize;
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
		this.all.reserve(count);
		this.copies = count;
		this.geometry.instanceCount = count;
		const [from, to] = [new Matrix(), new Matrix()];
		for (let index = 0; index < count; index++) {
			for (let at = 0; at < 16; at++) {
				from.m[at] = matrices[index * 16 + at]!;
			}
			this.place(index, from.multiplyToRef(world, to), member);
		}
	}

	setMarks({ index, marks }: GroupMember): void {
		const last = this.copies > 0 ? this.copies - 1 : index;
		for (let place = this.copies > 0 ? 0 : index; place <= last; place++) {
			this.all.places[place * placeSize + 12] = marks;
			this.markChanged(place);
		}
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

	/** Tells whether the vertices have moved. */
	deform(mesh: Mesh, skeleton: Skeleton | null, morphs: MorphTargetManager | null): boolean {
		return this.parts.deformation?.update(mesh, skeleton, morphs) ?? false;
	}

	/** Sends to the graphics card what has changed since the last picture. */
	upload(frustum: Frustum): void {
		if (this.all.refresh()) {
			this.version++;
		}
		if (this.lastChanged >= 0) {
			this.all.upload(this.firstChanged, this.lastChanged);
			this.firstChanged = Number.POSITIVE_INFINITY;
			this.lastChanged = -1;
			this.measure();
		}
		this.leaveOutUnseen(frustum);
	}

	/** A sphere round all members, by which the library leaves out what isn't seen and sorts what is see-through. */
	private measure(): void {
		const { members, sphere, parts } = this;
		const isSmall = members.length <= largestCulledGroup;
		this.drawn.frustumCulled = isSmall && !parts.deformation && !members.some(({ mesh }) => mesh.alwaysSelectAsActiveMesh);
		if (!isSmall) {
			return;
		}
		sphere.makeEmpty();
		for (const { mesh } of members) {
			sphere.union(this.sphereOf(mesh, parts.isClockwise ? 1 : -1));
		}
	}

	/** `depth`: 1 or -1, as the group's places are mirrored by the object or by themselves. */
	private sphereOf(mesh: AbstractMesh, depth: number): Sphere {
		const { centerWorld, radiusWorld } = mesh.boundingInfo.boundingSphere;
		memberSphere.center.set(centerWorld.x, centerWorld.y, centerWorld.z * depth);
		memberSphere.radius = radiusWorld;
		return memberSphere;
	}

	private get isHeavy(): boolean {
		const { geometry, count, deformation } = this.parts;
		const corners = Math.min(count, geometry.index?.count ?? geometry.geometry.getTotalVertices());
		return this.members.length > 1 && this.copies === 0 && !deformation && (corners / 3) * this.members.length > heavyGroup;
	}

	private leaveOutUnseen(frustum: Frustum): void {
		if (!this.isHeavy) {
			this.drawn.geometry = this.all.geometry;
			return;
		}
		const { parts, members } = this;
		this.seen ??= new InstanceGeometry(parts.geometry, parts.start, parts.count, this.sphere);
		const { seen, seenIndices } = this;
		seen.refresh();
		let count = 0;
		let hasChanged = this.seenVersion !== this.version;
		for (let index = 0; index < members.length; index++) {
			const { mesh } = members[index]!;
			if (mesh.alwaysSelectAsActiveMesh || frustum.intersectsSphere(this.sphereOf(mesh, -1))) {
				hasChanged ||= seenIndices[count] !== index;
				seenIndices[count++] = index;
			}
		}
		hasChanged ||= seen.geometry.instanceCount !== count;
		this.drawn.geometry = seen.geometry;
		this.drawn.frustumCulled = false;
		if (!hasChanged) {
			return;
		}
		this.seenVersion = this.version;
		seen.reserve(count);
		seen.geometry.instanceCount = count;
		for (let index = 0; index < count; index++) {
			const from = seenIndices[index]! * placeSize;
			seen.places.set(this.all.places.subarray(from, from + placeSize), index * placeSize);
		}
		if (count > 0) {
			seen.upload(0, count - 1);
		}
	}

	dispose(): void {
		this.parts.geometry.users--;
		this.all.free();
		this.seen?.free();
		this.parts.deformation?.dispose();
		this.drawn.removeFromParent();
		// The library drops what it keeps for an object when it hears of its end.
		(this.drawn as unknown as { dispatchEvent(event: { type: string }): void }).dispatchEvent({ type: "dispose" });
	}
}

const memberSphere = new Sphere();
