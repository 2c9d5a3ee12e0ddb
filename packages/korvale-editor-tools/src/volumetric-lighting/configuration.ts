import type { PlainRecord, VolumetricSettings } from "korvale";

/** How transmittance falls with distance. Scene files hold the numbers. */
export enum VolumetricFogMode {
	Exponential = 0,
	ExponentialSquared = 1,
	Linear = 2,
}

/** What the view shows instead of the scene. Scene files hold the numbers. */
export enum VolumetricDebugMode {
	None = 0,
	Scattering = 1,
	Transmittance = 2,
	LightCount = 3,
}

export interface VolumetricLightingConfiguration extends VolumetricSettings {
	fogMode: VolumetricFogMode;
	debugMode: VolumetricDebugMode;
	/** Replaced as a whole when it changes. */
	ambientColor: number[];
	/** Lights without a shadow map are shadowed by what is on the screen. */
	screenSpaceShadows: boolean;
}

/** In the order of files. Distances are those of a room; a pipeline measures its scene. */
const defaults: VolumetricLightingConfiguration = {
	intensity: 1,
	steps: 24,
	resolutionScale: 0.5,
	temporalAccumulation: true,
	temporalAccumulationFactor: 0.1,
	fogMode: VolumetricFogMode.Exponential,
	fogDensity: 0.0005,
	fogStart: 0,
	fogEnd: 1000,
	maxDistance: 10_000,
	debugMode: VolumetricDebugMode.None,
	ambientColor: [0, 0, 0],
	ambientIntensity: 1,
	screenSpaceShadows: true,
	screenSpaceShadowMaxDistance: 1000,
};

/** A whole configuration made of what a record holds. Missing and damaged values become the usual ones. */
export function normalizeVolumetricLightingConfiguration(record: PlainRecord | null | undefined): VolumetricLightingConfiguration {
	const entries = Object.entries(defaults).map(([key, usual]) => [key, takeOver(record?.[key], usual)]);
	return Object.fromEntries(entries);
}

/** The stored value if it is of the same kind as the usual one. */
export function takeOver(stored: unknown, usual: number | boolean | readonly number[]): unknown {
	if (Array.isArray(usual)) {
		const isWhole = Array.isArray(stored) && stored.length === usual.length && stored.every(Number.isFinite);
		return [...(isWhole ? stored : usual)];
	}
	const isUsable = typeof usual === "number" ? Number.isFinite(stored) : typeof stored === typeof usual;
	return isUsable ? stored : usual;
}
