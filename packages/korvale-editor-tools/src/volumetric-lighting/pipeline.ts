import {
	type Camera,
	type Engine,
	type Light,
	type PlainRecord,
	type Scene,
	Vector3,
	VolumetricLighting,
	type VolumetricLightSettings,
} from "korvale";
import { normalizeVolumetricLightingConfiguration, type VolumetricLightingConfiguration } from "./configuration.ts";
import { ensureVolumetricLightConfiguration } from "./light-configuration.ts";
import { findVolumetricOcclusion } from "./occlusion.ts";

export interface VolumetricLightingStats {
	/** By the lights' `uniqueId`. */
	perLight: Record<number, { reason: string }>;
}

/** Not enumerable, because drawing and animations iterate over the values of an effect. */
const seen = Symbol("seen");

/** Volumetric light: light shafts through windows, cones below lamps. */
export class VolumetricLightingRenderingPipeline extends VolumetricLighting {
	/** Can be changed in place; each frame reads it again. */
	readonly configuration: VolumetricLightingConfiguration;
	/** The lights of the last frame, and whether they are clustered. */
	[seen]: ReadonlyMap<Light, boolean> | null = null;

	static IsSupported(engine: Engine): boolean {
		return !engine.isWebGPU;
	}

	/** So that the far end of the scene keeps most of its colours. */
	static GetDefaultFogDensity(scene: Scene, camera: Camera): number {
		return 0.3 / VolumetricLightingRenderingPipeline.GetDefaultFogEnd(scene, camera);
	}

	/** The distance from this camera to the far end of the scene. */
	static GetDefaultFogEnd(scene: Scene, camera: Camera): number {
		let end = 0;
		for (const mesh of scene.meshes) {
			if (mesh.isEnabled() && mesh.getTotalVertices() > 0 && !mesh.infiniteDistance) {
				const { centerWorld, radiusWorld } = mesh.getBoundingInfo().boundingSphere;
				end = Math.max(end, Vector3.Distance(centerWorld, camera.globalPosition) + radiusWorld);
			}
		}
		return Math.max(1, Math.min(end || Number.POSITIVE_INFINITY, camera.maxZ));
	}

	constructor(name: string, scene: Scene, camera: Camera) {
		super(name, scene, [camera]);
		const fogEnd = VolumetricLightingRenderingPipeline.GetDefaultFogEnd(scene, camera);
		this.configuration = normalizeVolumetricLightingConfiguration({
			fogDensity: VolumetricLightingRenderingPipeline.GetDefaultFogDensity(scene, camera),
			fogEnd,
			maxDistance: fogEnd,
			screenSpaceShadowMaxDistance: fogEnd,
		});
	}

	override getClassName(): string {
		return "VolumetricLightingRenderingPipeline";
	}

	/** the scene in which it was created */
	get scene(): Scene {
		return this.getScene();
	}

	serializeConfiguration(): VolumetricLightingConfiguration {
		return normalizeVolumetricLightingConfiguration(this.configuration);
	}

	applyConfiguration(record: PlainRecord): void {
		Object.assign(this.configuration, normalizeVolumetricLightingConfiguration(record));
	}

	/** Notified when lights or their settings change. */
	markLightsDirty(): void {
		this.lightsVersion++;
	}

	/** Null before the first frame. */
	getStats(): VolumetricLightingStats | null {
		const lights = this[seen];
		if (!lights) {
			return null;
		}
		const entries = [...lights].map(([light, isClustered]) => [light.uniqueId, { reason: this.describe(light, isClustered) }]);
		return { perLight: Object.fromEntries(entries) };
	}

	private describe(light: Light, isClustered: boolean): string {
		const { enabled, castVolumetricShadows } = ensureVolumetricLightConfiguration(light);
		if (!enabled) {
			return "Produces no light shafts: volumetric lighting is disabled on this light.";
		}
		return castVolumetricShadows
			? this.findOcclusion(light, isClustered).reason
			: 'Not occluded at all: "Occluded By Geometry" is disabled on this light.';
	}

	private findOcclusion(light: Light, isClustered: boolean) {
		const { screenSpaceShadows } = this.configuration;
		return findVolumetricOcclusion(light, { camera: this.camera, isClustered, screenSpaceShadows });
	}

	override readLights(lights: ReadonlyMap<Light, boolean>): (VolumetricLightSettings | null)[] {
		this[seen] = lights;
		return [...lights].map(([light, isClustered]) => this.readLight(light, isClustered));
	}

	private readLight(light: Light, isClustered: boolean): VolumetricLightSettings | null {
		const own = ensureVolumetricLightConfiguration(light);
		if (!own.enabled) {
			return null;
		}
		const screenOcclusion = this.configuration.screenSpaceShadows ? "screen" : "none";
		const { usesShadowMap } = this.findOcclusion(light, isClustered);
		return {
			strength: own.volumeIntensity,
			anisotropy: own.anisotropy,
			color: own.useCustomColor ? own.color : null,
			occlusion: !own.castVolumetricShadows ? "none" : usesShadowMap ? "shadowMap" : screenOcclusion,
			shadowDarkness: own.shadowDarkness,
			range: own.rangeMultiplier,
		};
	}
}
