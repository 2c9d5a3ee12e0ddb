import type { Camera } from "../cameras/index.ts";
import type { Light } from "../lights/index.ts";
import { CameraEffect } from "./cameraEffect.ts";

/** The air of a scene, and how exactly light is looked for in it. */
export interface VolumetricSettings {
	/** Of all light that the air scatters. */
	intensity: number;
	/** Places on each line of sight at which light is looked for. */
	steps: number;
	/** Of the picture's size. */
	resolutionScale: number;
	/** Gathers light over several pictures, of which each new one counts by the factor. */
	temporalAccumulation: boolean;
	temporalAccumulationFactor: number;
	/** How sight fades: 0 evenly, 1 with the square of the distance, 2 between `fogStart` and `fogEnd`. */
	fogMode: number;
	fogDensity: number;
	fogStart: number;
	fogEnd: number;
	/** Beyond it there is no air. */
	maxDistance: number;
	/** What is shown: 0 the picture, 1 only the scattered light, 2 how clear the air is, 3 how many lights reach it. */
	debugMode: number;
	/** Light that is everywhere, as amounts. */
	ambientColor: readonly number[];
	ambientIntensity: number;
	/** How far from a place in the air something on the screen can shade it. */
	screenSpaceShadowMaxDistance: number;
}

/** How one light shines in the air. */
export interface VolumetricLightSettings {
	/** A factor of the light's own strength. */
	strength: number;
	/** Below 0 more light goes back to where it comes from, above 0 more goes on. */
	anisotropy: number;
	/** As amounts of light; null: its own. */
	color: readonly number[] | null;
	/** What keeps it from the air: nothing, what its shadow maps show, or what stands on the screen. */
	occlusion: "none" | "shadowMap" | "screen";
	/** How much of the light shadow maps can take away, from 0 to 1. */
	shadowDarkness: number;
	/** A factor of how far it reaches. */
	range: number;
}

/**
 * Lets the lights of a scene show in its air, as one camera sees it. What the settings are, and where they stand, is up to the
 * class that extends this one.
 */
export abstract class VolumetricLighting extends CameraEffect {
	abstract readonly configuration: VolumetricSettings;
	/** Counts up when light that was gathered over former pictures must be forgotten. */
	lightsVersion = 0;

	/** All cameras of a scene may have the same effect; this is the one that looks. */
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

	/** Asked before each picture, with all lights that shine and whether they are clustered. Null: doesn't show in the air. */
	abstract readLights(lights: ReadonlyMap<Light, boolean>): (VolumetricLightSettings | null)[];
}
