import { type BufferGeometry, LineSegments, type Material, Matrix4, Mesh, Points } from "three/webgpu";
import type { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import { type MultiDrawMesh, makeMultiDrawMesh } from "../threeInternals/multiDrawMesh.ts";
import { DeformationCopy } from "./deformationCopy.ts";
import type { DrawList } from "./drawList.ts";
import type { MeshCopy, MeshPart, TransformTable } from "./meshCopy.ts";
import { asLines } from "./meshLook.ts";

/** three.js is right-handed and this engine left-handed, so everything is drawn mirrored along z. */
const mirror = new Matrix4().makeScale(1, 1, -1);

/** In larger groups all members are drawn, since culling each one would take longer than drawing it. */
const maxCulledMembers = 64;
/** But not of groups with more vertices than this. */
const heavyGroup = 1_000_000;

interface GroupParts {
	key: string;
	/** Contains the vertices of all members. */
	geometry: BufferGeometry;
	surface: SurfaceMaterial;
	/** Front faces run clockwise. */
	isClockwise: boolean;
	isLines: boolean;
	layerMask: number;
	transforms: TransformTable;
	deformation: DeformationCopy | null;
}

let nextNumber = 1;
const numbers = new WeakMap<object, number>();

/** A short name for an object, for keys. */
function numberOf(object: object): number {
	let number = numbers.get(object);
	if (number === undefined) {
		number = nextNumber++;
		numbers.set(object, number);
	}
	return number;
}

/** The same for all parts of meshes that can be drawn with one call. */
export function groupKeyOf({ copy, geometry, surface }: MeshPart): string {
	const { look } = copy;
	return [
		numberOf(geometry.drawn),
		numberOf(surface),
		look.layerMask,
		look.isClockwise ? 1 : 0,
		look.hasInstances || look.isSky ? numberOf(copy) : "",
		look.hasMorphTargets ? numberOf(look.shown!) : "",
	].join("|");
}

/** Meshes that share a shader, its textures and all switches, drawn with one call whatever their geometry. */
export class MeshGroup {
	readonly parts: GroupParts;
	readonly members: MeshPart[] = [];
	/** It must be drawn at once, even if building its shader takes time. */
	isUrgent = false;
	/** The present camera sees it, and its shader may be built. */
	isShown = false;
	/** The frame since which it has no members, when it has none. */
	lastUsed = 0;
	/** Increases when a member is added or removed, or has other instances. */
	version = 0;
	/** It has members of different geometries. */
	isMixed = false;
	/** Each member is culled individually. */
	cullsMembers = false;
	isDisposed = false;
	private isSorted = true;
	/** That all members have together. */
	private vertexCount = 0;

	/** For all parts with this key; it takes what they have in common from any of them. */
	constructor(key: string, { copy: { look, transforms }, geometry, surface }: MeshPart) {
		this.parts = {
			key,
			geometry: geometry.drawn,
			surface,
			isClockwise: look.isClockwise,
			isLines: asLines(look.shown!) !== null,
			layerMask: look.layerMask,
			transforms: transforms!,
			deformation: look.hasMorphTargets ? new DeformationCopy() : null,
		};
	}

	get isTransparent(): boolean {
		return this.parts.surface.transparent;
	}

	get isSmall(): boolean {
		return this.members.length <= maxCulledMembers;
	}

	/** Culling each member saves more than it costs, however many there are. */
	get isHeavy(): boolean {
		return this.vertexCount > heavyGroup;
	}

	add(member: MeshPart): void {
		member.group = this;
		member.index = this.members.length;
		this.members.push(member);
		this.isSorted = false;
		this.version++;
	}

	/** The last member takes the free index. */
	remove(member: MeshPart): void {
		const last = this.members.pop()!;
		if (last !== member) {
			last.index = member.index;
			this.members[last.index] = last;
			this.isSorted = false;
		}
		member.group = null;
		this.version++;
	}

	/**
	 * Puts members with the same geometry next to each other, so that they become instances of one range. Their order there doesn't
	 * depend on when they have joined: if two cameras see other levels of detail, members come and go in each frame.
	 */
	sort(): void {
		if (this.isSorted) {
			return;
		}
		this.isSorted = true;
		const { members } = this;
		members.sort(
			({ drawnRange: a, copy }, { drawnRange: b, copy: other }) =>
				a.first - b.first || a.count - b.count || copy.firstTransform - other.firstTransform,
		);
		const { first, count } = members[0]!.drawnRange;
		this.isMixed = false;
		this.vertexCount = 0;
		for (let index = 0; index < members.length; index++) {
			const member = members[index]!;
			member.index = index;
			this.vertexCount += member.drawnRange.count;
			this.isMixed ||= member.drawnRange.first !== first || member.drawnRange.count !== count;
		}
	}

	/** An object that can draw members of this group, with this material. */
	makeDrawn(material: Material): MultiDrawMesh {
		const { parts } = this;
		// Lines and points differ from meshes in nothing but their type.
		const type = parts.isLines ? LineSegments : parts.surface.variant.has("points") ? Points : Mesh;
		const data = { transforms: parts.transforms, deformation: parts.deformation ?? undefined };
		const drawn = makeMultiDrawMesh(type as unknown as typeof Mesh, parts.geometry, material, data);
		drawn.name = parts.key;
		// With a mirrored matrix, three.js swaps front and back faces; otherwise the mirror is in the transforms.
		if (parts.isClockwise) {
			drawn.matrixWorld.copy(mirror);
		}
		if (parts.surface.variant.has("behindAll") && !this.isTransparent) {
			Object.defineProperty(drawn, "renderOrder", { get: () => this.skyOrder });
		}
		return drawn;
	}

	/**
	 * Skyboxes come after everything that covers them, and the largest first: near the far plane, their depth isn't precise
	 * enough to tell which is in front.
	 */
	private get skyOrder(): number {
		const radius = this.members[0]?.copy.mesh.boundingInfo.boundingSphere.radiusWorld ?? 0;
		return 1 + 1 / (1 + radius);
	}

	/** Prepares a list of members; wireframes need another one than filled triangles. */
	begin(list: DrawList, isWireframe = this.parts.surface.wireframe && !this.parts.isLines): void {
		const { index, attributes } = this.parts.geometry;
		if (isWireframe) {
			// three.js makes the wireframe's indices, of this size.
			list.begin(attributes.position!.count >= 65535 ? 4 : 2, 2);
		} else {
			list.begin(index ? 4 : 1, 1);
		}
	}

	listMembers(list: DrawList, isWanted: (copy: MeshCopy) => boolean, isWireframe?: boolean): void {
		this.begin(list, isWireframe);
		for (const member of this.members) {
			if (isWanted(member.copy)) {
				member.addTo(list);
			}
		}
		list.end();
	}

	/** Tells whether the vertices have moved. */
	deform(): boolean {
		const { shown, morphTargetManager } = this.members[0]!.copy.look;
		return this.parts.deformation?.update(shown!, morphTargetManager!) ?? false; // groups with morph targets have both
	}

	dispose(): void {
		this.isDisposed = true;
		this.parts.deformation?.dispose();
	}
}
