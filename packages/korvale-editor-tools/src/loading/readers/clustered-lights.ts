/*
 * Gathers the lights whose ids are in the scene's metadata into one container, and applies the
 * stored settings to it.
 */
import { ClusteredLightContainer, type Light } from "korvale";
import { applyClusterSettings } from "../../clustered-lights.ts";
import type { ExportedScene } from "./exported-scene.ts";

/** Many small lights that are drawn together. Ignores lights that weren't exported. */
export function readClusteredLights({ scene, former }: ExportedScene): void {
	const settings = scene.metadata?.clusteredLight;
	// A part that is loaded later mustn't build a second container from the same metadata.
	if (!settings || former) {
		return;
	}
	const lights = (settings.lights ?? []).map((id: string) => scene.getLightById(id)).filter((light: Light | null) => light !== null);
	applyClusterSettings(new ClusteredLightContainer("clustered lights", lights, scene), settings);
}
