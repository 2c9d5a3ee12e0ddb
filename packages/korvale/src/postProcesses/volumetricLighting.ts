import type { Camera } from "../cameras/index.ts";
import type { Light } from "../lights/index.ts";
import { CameraEffect } from "./cameraEffect.ts";

/** Volumetric light of a scene, and how finely it is sampled. */
export interface VolumetricSettings {
	/** Factor of all scattered light. */
	intensity: number;
	/** Samples along each ray from the camera. */
	steps: number;
	/** Of the view's size. */
	resolutionScale: number;
	/** Accumulates light over frames, of which each new one counts by the factor. */
	temporalAccumulation: boolean;
	temporalAccumulationFactor: number;
	/** How transmittance falls: 0 evenly, 1 with the square of the distance, 2 between `fogStart` and `fogEnd`. */
	fogMode: number;
	fogDensity: number;
	fogStart: number;
	fogEnd: number;
	/** Beyond it nothing is scattered. */
	maxDistance: number;
	/** What is shown: 0 the view, 1 only the scattered light, 2 the transmittance, 3 how many lights reach each point. */
	debugMode: number;
	/** Ambient light in the volume, linear. */
	ambientColor: readonly number[];
	ambientIntensity: number;
	/** How far from a point of the volume something on the screen can shadow it. */
	screenSpaceShadowMaxDistance: number;
}

/** How one light is scattered. */
export interface VolumetricLightSettings {
	/** A factor of the light's own strength. */
	strength: number;
	/** Anisotropy: below 0 more light is scattered back to where it comes from, above 0 more goes on. */
	anisotropy: number;
	/** Linear colour; null: its own. */
	color: readonly number[] | null;
	/** What shadows the volume: nothing, what its shadow maps show, or what the depth buffer shows. */
	occlusion: "none" | "shadowMap" | "screen";
	/** How much of the light shadow maps can take away, from 0 to 1. */
	shadowDarkness: number;
	/** A factor of how far it reaches. */
	range: number;
}

/**
 * Volumetric light of a scene, as one camera sees it. What the settings are, and where they stand, is up to the
 * class that extends this one.
 */
export abstract class VolumetricLighting extends CameraEffect {
	abstract readonly configuration: VolumetricSettings;
	/** Counts up when accumulated light must be discarded. */
	lightsVersion = 0;

	/** All cameras of a scene may have the same effect; this is the one that is drawn. */
	override get camera(): Camera | null {
		const { activeCamera } = this.getScene();
		return activeCamera?.postProcesses.includes(this) ? activeCamera : super.camera;
	}

	override dispose(): void {
		super.dispose();
		for (const camera of this.getScene().cameras) {
			camera.detachPostProcess(this);
		}
	}

	/** Called before each frame, with all enabled lights and whether they are clustered. Null: not scattered. */
	abstract readLights(lights: ReadonlyMap<Light, boolean>): (VolumetricLightSettings | null)[];
}
