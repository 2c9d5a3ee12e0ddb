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
	/** Of a level of detail. What isn't one stands in the world as its own mode says. */
	billboardMode = 0;
	isNeverCulled = false;
	/** It is drawn with several materials, or with one that only draws a part. */
	isSplit = false;

	/** Takes over how the mesh looks now. Tells whether that differs from before. */
	read(mesh: AbstractMesh, shown: Mesh, geometry: Geometry, material: Material, isMirrored: boolean, hiddenLights: string): boolean {
		const { version } = geometry;
		const { skeleton, morphTargetManager, useFlatShading, hasThinInstances } = shown;
		// Levels of detail take these from their mesh.
		const { layerMask, renderOverlay, infiniteDistance, visibility, receiveShadows } = mesh;
		const lines = asLines(shown);
		const lightCount = maxLights(material);
		const hasMorphTargets = morphTargetManager !== null && morphTargetManager.numTargets > 0;
		const isTransparent = visibility < 1 || (lines !== null && lines.alpha < 1);
		const isClockwise = shown.hasReversedFaces !== isMirrored;
		const isNeverCulled = mesh.alwaysSelectAsActiveMesh || skeleton !== null || hasMorphTargets || infiniteDistance;
		const billboardMode = shown._masterMesh ? shown.billboardMode : 0;
		const isSplit = "subMaterials" in material || !isWhole(shown.subMeshes, geometry);
		if (
			this.shown === shown &&
			this.geometry === geometry &&
			this.geometryVersion === version &&
			this.material === material &&
			this.skeleton === skeleton &&
			this.morphTargetManager === morphTargetManager &&
			this.layerMask === layerMask &&
			this.maxLights === lightCount &&
			this.hiddenLights === hiddenLights &&
			this.hasMorphTargets === hasMorphTargets &&
			this.isTransparent === isTransparent &&
			this.hasOverlay === renderOverlay &&
			this.hasFlatShading === useFlatShading &&
			this.isClockwise === isClockwise &&
			this.receivesShadows === receiveShadows &&
			this.isSky === infiniteDistance &&
			this.hasInstances === hasThinInstances &&
			this.billboardMode === billboardMode &&
			this.isNeverCulled === isNeverCulled &&
			this.isSplit === isSplit
		) {
			return false;
		}
		this.shown = shown;
		this.geometry = geometry;
		this.geometryVersion = version;
		this.material = material;
		this.skeleton = skeleton;
		this.morphTargetManager = morphTargetManager;
		this.layerMask = layerMask;
		this.maxLights = lightCount;
		this.hiddenLights = hiddenLights;
		this.hasMorphTargets = hasMorphTargets;
		this.isTransparent = isTransparent;
		this.hasOverlay = renderOverlay;
		this.hasFlatShading = useFlatShading;
		this.isClockwise = isClockwise;
		this.receivesShadows = receiveShadows;
		this.isSky = infiniteDistance;
		this.hasInstances = hasThinInstances;
		this.billboardMode = billboardMode;
		this.isNeverCulled = isNeverCulled;
		this.isSplit = isSplit;
		return true;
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
