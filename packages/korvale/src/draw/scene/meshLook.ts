import type { Material } from "../../materials/index.ts";
import type { AbstractMesh, Geometry, LinesMesh, Mesh, MorphTargetManager, Skeleton, SubMesh } from "../../meshes/index.ts";
import { maxLights } from "../lights/sceneLights.ts";

/**
 * Everything about a mesh that decides with which others it can be drawn. It is read in each frame. If it differs from the last
 * one, the mesh is assigned to other groups according to it. A value that is missing here is only updated at such a change.
 */
export class MeshLook {
	/** The mesh that provides geometry and material: the mesh itself, its source, or a level of detail. */
	shown: Mesh | null = null;
	geometry: Geometry | null = null;
	geometryVersion = -1;
	material: Material | null = null;
	skeleton: Skeleton | null = null;
	morphTargetManager: MorphTargetManager | null = null;
	layerMask = 0;
	maxLights = 0;
	/** Indices of lights that don't reach it. */
	hiddenLights = "";
	hasMorphTargets = false;
	/** It is transparent, whatever its material. */
	isTransparent = false;
	hasOverlay = false;
	hasFlatShading = false;
	isClockwise = false;
	receivesShadows = false;
	/** It is behind everything, whatever its size. */
	isSky = false;
	hasInstances = false;
	isNeverCulled = false;
	/** It is drawn with several materials, or with one that only draws a part. */
	isSplit = false;

	read(mesh: AbstractMesh, shown: Mesh, geometry: Geometry, material: Material, isMirrored: boolean, hiddenLights: string): void {
		const lines = asLines(shown);
		this.shown = shown;
		this.geometry = geometry;
		this.geometryVersion = geometry.version;
		this.material = material;
		this.skeleton = shown.skeleton;
		this.morphTargetManager = shown.morphTargetManager;
		this.layerMask = mesh.layerMask;
		this.maxLights = maxLights(material);
		this.hiddenLights = hiddenLights;
		this.hasMorphTargets = this.morphTargetManager !== null && this.morphTargetManager.numTargets > 0;
		this.isTransparent = shown.visibility < 1 || (lines !== null && lines.alpha < 1);
		this.hasOverlay = mesh.renderOverlay;
		this.hasFlatShading = shown.useFlatShading;
		this.isClockwise = shown.hasReversedFaces !== isMirrored;
		this.receivesShadows = shown.receiveShadows;
		this.isSky = mesh.infiniteDistance;
		this.hasInstances = shown.hasThinInstances;
		this.isNeverCulled = mesh.alwaysSelectAsActiveMesh || this.skeleton !== null || this.hasMorphTargets || this.isSky;
		this.isSplit = "subMaterials" in material || !isWhole(shown.subMeshes, geometry);
	}

	equals(other: MeshLook): boolean {
		return (
			this.shown === other.shown &&
			this.geometry === other.geometry &&
			this.geometryVersion === other.geometryVersion &&
			this.material === other.material &&
			this.skeleton === other.skeleton &&
			this.morphTargetManager === other.morphTargetManager &&
			this.layerMask === other.layerMask &&
			this.maxLights === other.maxLights &&
			this.hiddenLights === other.hiddenLights &&
			this.hasMorphTargets === other.hasMorphTargets &&
			this.isTransparent === other.isTransparent &&
			this.hasOverlay === other.hasOverlay &&
			this.hasFlatShading === other.hasFlatShading &&
			this.isClockwise === other.isClockwise &&
			this.receivesShadows === other.receivesShadows &&
			this.isSky === other.isSky &&
			this.hasInstances === other.hasInstances &&
			this.isNeverCulled === other.isNeverCulled &&
			this.isSplit === other.isSplit
		);
	}
}

/** True when one material draws all triangles, as on nearly all meshes. */
function isWhole(subMeshes: SubMesh[], geometry: Geometry): boolean {
	const first = subMeshes[0];
	return subMeshes.length === 1 && first!.indexStart === 0 && first!.indexCount === geometry.getTotalIndices();
}

export function asLines(mesh: Mesh): LinesMesh | null {
	return "color" in mesh && "alpha" in mesh ? (mesh as LinesMesh) : null; // only lines have a colour of their own
}
