import type { Light, PlainRecord } from "korvale";
import { takeOver } from "./configuration.ts";

/** Volumetric settings of one light. */
export interface VolumetricLightConfiguration {
	enabled: boolean;
	/** Intensity of the light shafts, relative to that of the light. */
	volumeIntensity: number;
	/** Anisotropy, from -0.95 to 0.95: below 0, more light is scattered back; above 0, more is scattered forward. */
	anisotropy: number;
	useCustomColor: boolean;
	/** Red, green and blue from 0 to 1. Replaced as a whole when it changes. */
	color: number[];
	castVolumetricShadows: boolean;
	/** How dark the shadows of objects are, for lights with a shadow map. */
	shadowDarkness: number;
	/** Relative to the light's range. */
	rangeMultiplier: number;
}

type Key = keyof VolumetricLightConfiguration;

const defaults: VolumetricLightConfiguration = {
	enabled: true,
	volumeIntensity: 1,
	anisotropy: 0.2,
	useCustomColor: false,
	color: [1, 1, 1],
	castVolumetricShadows: true,
	shadowDarkness: 1,
	rangeMultiplier: 1,
};
const keys = Object.keys(defaults) as Key[]; // of a constant

/** The key in a light's metadata for all changed values, so that they are included in files, copies and games. */
const storedAs = "volumetricLighting";

const configurations = new WeakMap<Light, VolumetricLightConfiguration>();

/** The settings of a light, always the same object. Only changed values are saved. */
export function ensureVolumetricLightConfiguration(light: Light): VolumetricLightConfiguration {
	const known = configurations.get(light);
	if (known) {
		return known;
	}
	const configuration = {} as VolumetricLightConfiguration; // gets all keys below
	for (const key of keys) {
		Object.defineProperty(configuration, key, {
			enumerable: true,
			get: () => takeOver(light.metadata?.[storedAs]?.[key], defaults[key]),
			set: (value) => store(light, key, value),
		});
	}
	configurations.set(light, configuration);
	return configuration;
}

function store(light: Light, key: Key, value: unknown): void {
	const record: PlainRecord = { ...defaults, ...light.metadata?.[storedAs], [key]: value };
	if (Object.keys(record).some((key) => String(record[key]) !== String(defaults[key as Key]))) {
		light.metadata ??= {};
		light.metadata[storedAs] = record;
	} else {
		delete light.metadata?.[storedAs];
	}
}
