import type { Material } from "../../materials/index.ts";
import type { AbstractMesh, Geometry, InstancedMesh, LinesMesh, Mesh, MorphTargetManager, Skeleton, SubMesh } from "../../meshes/index.ts";
import type { MaterialCopy, Variant } from "./materialCopy.ts";
import type { GroupMember, MeshGroup } from "./meshGroup.ts";
import type { CommonValues } from "./meshValues.ts";

/** The part of a mesh that one material draws. Nearly all meshes have one. */
export class MeshPart implements GroupMember {
	readonly mesh: AbstractMesh;
	readonly material: Material;
	readonly start: number;
	readonly count: number;
	group: MeshGroup | null = null;
	index = 0;
	marks = 0;
	surfaceEntry = 0;
	meshEntry = 0;
	materialCopy: MaterialCopy | null = null;
	variant: Variant | null = null;
	/** What its material was like when it was put into its group. */
	isBlended = false;
	hasEdges = false;

	constructor(mesh: AbstractMesh, material: Material, start: number, count: number) {
		this.mesh = mesh;
		this.material = material;
		this.start = start;
		this.count = count;
	}
}

/** A mesh as it was drawn last: everything that decides with which others it is drawn. */
export class MeshCopy {
	readonly mesh: AbstractMesh;
	/** Empty while it isn't drawn. */
	parts: MeshPart[] = [];
	/** In which shadow maps it is, and whether it is selected, as bits. */
	marks = 0;
	/** The picture in which the scene last had it. */
	seen = 0;
	/** Whose geometry and material are shown: its own, its source's, or those of a level of detail. */
	shown: Mesh;

	geometry: Geometry | null = null;
	geometryVersion = -1;
	thinVersion = -1;
	hasCopies = false;
	material: Material | null = null;
	skeleton: Skeleton | null = null;
	morphs: MorphTargetManager | null = null;
	layerMask = 0;
	receiveShadows = false;
	isFlat = false;
	isFaint = false;
	hasOverlay = false;
	isClockwise = false;
	isMirrored = false;
	worldVersion = -1;
	/** Places of lights that don't shine on it. */
	hiddenLights = "";
	/** State of the light masks for which `hiddenLights` was found out. */
	masksVersion = -1;
	/** In the table of meshes. It is the mesh's own, or one that it shares with others. */
	meshEntry = 0;
	ownEntry: number | null = null;
	commonValues: CommonValues | null = null;

	constructor(mesh: AbstractMesh) {
		this.mesh = mesh;
		this.shown = sourceOf(mesh);
	}
}

/** The mesh that says how this one looks. */
export function sourceOf(mesh: AbstractMesh): Mesh {
	return mesh.isAnInstance ? (mesh as InstancedMesh).sourceMesh : (mesh as Mesh); // there are no other kinds
}

/** True when one material draws all triangles, as on nearly all meshes. */
export function isWhole(subMeshes: SubMesh[], geometry: Geometry): boolean {
	const [first] = subMeshes;
	return subMeshes.length === 1 && first!.indexStart === 0 && first!.indexCount === geometry.getTotalIndices();
}

export function asLines(mesh: Mesh): LinesMesh | null {
	return "color" in mesh && "alpha" in mesh ? (mesh as LinesMesh) : null; // only lines have a colour of their own
}

/** Tells the instances of a mesh in which lists it is now. */
export function setMarks(copy: MeshCopy, marks: number): void {
	copy.marks = marks;
	for (const part of copy.parts) {
		part.marks = marks;
		part.group!.setMarks(part);
	}
}
