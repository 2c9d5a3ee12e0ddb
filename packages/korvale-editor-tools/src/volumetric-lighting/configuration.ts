import type { PlainRecord, VolumetricSettings } from "korvale";

/** How transmittance falls with distance. Scene files contain these numbers. */
export enum VolumetricFogMode {
	Exponential = 0,
	ExponentialSquared = 1,
	Linear = 2,
}

/** What the view shows instead of the scene. Scene files contain these numbers. */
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
	/** Lights without a shadow map use shadows of what is on the screen. */
	screenSpaceShadows: boolean;
}

/** In the order of files. Distances fit a room; a pipeline adapts them to its scene. */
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

/** Creates a complete configuration from a record. Missing and damaged values are replaced by defaults. */
export function normalizeVolumetricLightingConfiguration(record: PlainRecord | null | undefined): VolumetricLightingConfiguration {
	const entries = Object.entries(defaults).map(([key, usual]) => [key, takeOver(record?.[key], usual)]);
	return Object.fromEntries(entries);
}

/** The saved value if it has the same type as the default. */
export function takeOver(stored: unknown, usual: number | boolean | readonly number[]): unknown {
	if (Array.isArray(usual)) {
		const isWhole = Array.isArray(stored) && stored.length === usual.length && stored.every(Number.isFinite);
		return [...(isWhole ? stored : usual)];
	}
	const isUsable = typeof usual === "number" ? Number.isFinite(stored) : typeof stored === typeof usual;
	return isUsable ? stored : usual;
}
