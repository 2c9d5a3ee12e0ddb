import { Color3 } from "../maths/color.ts";
import type { Mesh } from "../meshes/index.ts";
import type { PBRMaterial } from "./pbrMaterial.ts";

export interface MeshDebugOptions {
	mode?: number;
	wireframeThickness?: number;
	wireframeTrianglesColor?: Color3;
}

/** Shows the wireframe of all meshes with a material, over their surfaces. */
export class MeshDebugPlugin {
	static readonly MODE_TRIANGLES = 1;

	mode: number;
	/** In pixels. */
	wireframeThickness: number;
	wireframeTrianglesColor: Color3;

	/** Adds itself to the material, and replaces a previous one. */
	constructor(material: PBRMaterial, options: MeshDebugOptions = {}) {
		this.mode = options.mode ?? MeshDebugPlugin.MODE_TRIANGLES;
		this.wireframeThickness = options.wireframeThickness ?? 1;
		this.wireframeTrianglesColor = options.wireframeTrianglesColor ?? new Color3(0, 0, 0);
		material.debugPlugin = this;
	}

	/**
	 * Prepares a mesh to show its wireframe, and returns a function that reverts this. Nothing has to be done, because the
	 * renderer reads the triangles from the unchanged geometry.
	 */
	static PrepareMesh(_mesh: Mesh): () => void {
		return () => {};
	}
}
