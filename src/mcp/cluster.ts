import type { Light } from "korvale";
import { canBeClustered, type LightCluster } from "../tools/light/cluster.ts";

/** Puts a light into the clustered container, which would silently ignore a light that it can't hold. */
export function addToCluster(container: LightCluster, light: Light): void {
	if (light.getShadowGenerator()) {
		throw new Error(`Light "${light.name}" casts shadows and cannot be added to the clustered light container.`);
	}
	if (!canBeClustered(light)) {
		const kinds = "point and spot lights without a projection texture";
		throw new Error(`Light "${light.name}" cannot be added to the clustered light container, which only holds ${kinds}.`);
	}
	container.addLight(light);
}
