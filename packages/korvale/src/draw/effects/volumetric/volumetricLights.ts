import type { Light } from "../../../lights/index.ts";
import type { VolumetricLightSettings } from "../../../postProcesses/volumetricLighting.ts";
import { strengthOf } from "../../lights/readLights.ts";
import { tsl } from "../../tsl.ts";
import { Rows, ValueTable } from "../../valueTable.ts";

/** What a light is in the fog, beside its row in the table of lights. */
export const volumetricLightRows = new Rows(
	[
		/** Colour; 1 / range. */
		"color",
		/** Anisotropy, kind of shadows, their strength, 1 for photometric lights. */
		"scattering",
	],
	() => tsl.int(0),
);

export const occlusions = { none: 0, shadowMap: 1, screen: 2 } as const;

/** All lights of a scene as the fog scatters them, in the order of the table of lights. */
export class VolumetricLights {
	private readonly table = new ValueTable(volumetricLightRows);
	private size = 0;

	/** `reach`: the range of lights that have none. */
	write(lights: Iterable<Light>, settings: readonly (VolumetricLightSettings | null)[], reach: number): void {
		let entry = 0;
		for (const light of lights) {
			if (entry === this.size) {
				this.table.take();
				this.size++;
			}
			this.writeLight(entry, light, settings[entry] ?? null, reach);
			entry++;
		}
	}

	private writeLight(entry: number, light: Light, settings: VolumetricLightSettings | null, reach: number): void {
		const range = Math.min(light.worldRange, reach) * (settings?.range ?? 0);
		const isSun = light.getClassName() === "DirectionalLight";
		if (!settings || light.getClassName() === "HemisphericLight" || !(isSun || range > 0)) {
			this.table.write(entry, "color", 0, 0, 0, 0);
			return;
		}
		const strength = strengthOf(light) * settings.strength;
		const { r, g, b } = light.diffuse;
		const [red = 0, green = 0, blue = 0] = settings.color ?? [r, g, b];
		this.table.write(entry, "color", red * strength, green * strength, blue * strength, 1 / range);
		const anisotropy = Math.max(-0.95, Math.min(0.95, settings.anisotropy));
		const isMeasured = light.unitsPerMeter === null ? 0 : 1;
		this.table.write(entry, "scattering", anisotropy, occlusions[settings.occlusion], settings.shadowDarkness, isMeasured);
	}

	bind(): void {
		this.table.bind();
	}

	dispose(): void {
		this.table.dispose();
	}
}
