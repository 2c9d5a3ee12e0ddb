import { Color3 } from "../maths/color.ts";
import type { Mesh } from "../meshes/index.ts";
import type { PBRMaterial } from "./pbrMaterial.ts";

export interface MeshDebugOptions {
	mode?: number;
	wireframeThickness?: number;
	wireframeTrianglesColor?: Color3;
}

/** Shows how the meshes of a material are made: draws the edges of their triangles. */
export class MeshDebugPlugin {
	static readonly MODE_TRIANGLES = 1;

	mode: number;
	/** In pixels. */
	wireframeThickness: number;
	wireframeTrianglesColor: Color3;

	/** Attaches itself to the material, replacing a previous one. */
	constructor(material: PBRMaterial, options: MeshDebugOptions = {}) {
		this.mode = options.mode ?? MeshDebugPlugin.MODE_TRIANGLES;
		this.wireframeThickness = options.wireframeThickness ?? 1;
		this.wireframeTrianglesColor = options.wireframeTrianglesColor ?? new Color3(0, 0, 0);
		material.debugPlugin = this;
	}

	/**
	 * Prepares a mesh to show its triangles, and gives the function that undoes it. There is nothing to do: the
	 * renderer reads the triangles from the geometry as it is, so the mesh stays untouched.
	 */
	static PrepareMesh(_mesh: Mesh): () => void {
		return () => {};
	}
}
