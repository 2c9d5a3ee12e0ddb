import type { Camera } from "../cameras/index.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { CameraEffect } from "./cameraEffect.ts";

/** Light shafts (god rays) from a bright mesh, cut by whatever stands before it. */
export class VolumetricLightScatteringPostProcess extends CameraEffect {
	/** Where the rays come from. Without one there are none. */
	mesh: AbstractMesh | null;
	/** Strength of the rays. */
	exposure = 0.3;
	/** What is left of a ray from one sample to the next. */
	decay = 0.97;
	weight = 0.6;
	/** How far rays reach: 1 as far as the view, less is shorter. */
	density = 0.9;
	/** Rays run towards the middle of the mesh. */
	invert = false;
	/** Rays go out from `customMeshPosition` instead of the middle of the mesh. */
	useCustomMeshPosition = false;
	customMeshPosition = new Vector3(0, 0, 0);
	/** Samples along each ray. */
	samples: number;

	constructor(name: string, camera: Camera, mesh: AbstractMesh | null = null, samples = 100) {
		super(name, camera.getScene(), [camera]);
		this.mesh = mesh;
		this.samples = samples;
	}

	override getClassName(): string {
		return "VolumetricLightScatteringPostProcess";
	}
}
