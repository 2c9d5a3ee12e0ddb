import { ClusteredLightContainer, type Light } from "korvale";
import type { ExportedScene } from "./exported-scene.ts";

/** Many small lights that are drawn together. Ignores lights that weren't exported. */
export function readClusteredLights({ scene }: ExportedScene): void {
	const settings = scene.metadata?.clusteredLight;
	if (!settings) {
		return;
	}
	const lights = (settings.lights ?? []).map((id: string) => scene.getLightById(id)).filter((light: Light | null) => light !== null);
	const container = new ClusteredLightContainer("clustered lights", lights, scene);
	for (const key of ["horizontalTiles", "verticalTiles", "depthSlices", "maxRange"] as const) {
		container[key] = settings[key] ?? container[key];
	}
}
