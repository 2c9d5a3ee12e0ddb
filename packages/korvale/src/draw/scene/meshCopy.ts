import type { Material } from "../../materials/index.ts";
import type { AbstractMesh, Geometry, InstancedMesh, LinesMesh, Mesh, MorphTargetManager, Skeleton, SubMesh } from "../../meshes/index.ts";
import type { MaterialCopy } from "./materialCopy.ts";
import type { GroupMember, MeshGroup } from "./meshGroup.ts";

/** A part of a mesh with a material of its own. */
export interface MeshPart extends GroupMember {
	material: Material;
	start: number;
	count: number;
}

/** A mesh as it was drawn last: everything that decides with which others it is drawn. */
export class MeshCopy implements GroupMember {
	mesh: AbstractMesh;
	group: MeshGroup | null = null;
	index = 0;
	casting = 0;
	/** The picture in which the scene last had it. */
	seen = 0;
	/** Whose geometry and material are shown: its own, its source's, or those of a level of detail. */
	shown: Mesh;
	/** Further parts of a mesh with several materials; the copy itself stands for the first. */
	parts: MeshPart[] | null = null;

	geometry: Geometry | null = null;
	material: Material | null = null;
	skeleton: Skeleton | null = null;
	morphs: MorphTargetManager | null = null;
	layerMask = 0;
	receiveShadows = false;
	isFlat = false;
	hasOverlay = false;
	isClockwise = false;
	isMirrored = false;
	worldVersion = -1;
	thinVersion = -1;
	geometryVersion = -1;
	materialCopy: MaterialCopy | null = null;
	isBlended = false;
	/** No other mesh is drawn with it, so that values of its own can change at any time. */
	isAlone = false;
	/** Places of lights that don't shine on it. */
	hiddenLights = "";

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
