import type { Light, PlainRecord } from "korvale";
import { takeOver } from "./configuration.ts";

/** Volumetric settings of one light. */
export interface VolumetricLightConfiguration {
	enabled: boolean;
	/** Strength of its shafts, as a factor of the light's own. */
	volumeIntensity: number;
	/** From -0.95 to 0.95. Below 0 more light goes back to where it comes from, above 0 more goes on. */
	anisotropy: number;
	useCustomColor: boolean;
	/** Red, green and blue from 0 to 1. Replaced as a whole when it changes. */
	color: number[];
	castVolumetricShadows: boolean;
	/** How dark it is behind what stands in the light, for lights with a shadow map. */
	shadowDarkness: number;
	/** A factor of the light's range. */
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

/** Where the metadata of a light hold what differs, so that it travels with files, copies and games. */
const storedAs = "volumetricLighting";

const configurations = new WeakMap<Light, VolumetricLightConfiguration>();

/** The settings of a light, the same object on every call. A light that was only looked at stores nothing. */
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
