/*
 * Decides whether a light's shafts are shadowed by its shadow map, by the depth buffer or not at
 * all, and gives the reason in words. The pipeline asks for both the settings it renders with and
 * the texts of its stats, so the two agree. Nothing is kept between calls: light, scene and camera
 * are read anew.
 */
import type { Camera, Light } from "korvale";

export interface VolumetricOcclusion {
	/** By the light's own shadow map, by what is on the screen, or not at all. */
	usesShadowMap: boolean;
	/** Explanations for the user. */
	reason: string;
}

const byShadowMap = "Occluded using the shadow map the light already renders for the surfaces of the scene.";
const byDepth = "Occluded using the depth buffer of the scene";

/** How the volumetric light of one light is shadowed. */
export function findVolumetricOcclusion(
	light: Light,
	{ camera, isClustered, screenSpaceShadows }: { camera: Camera | null; isClustered: boolean; screenSpaceShadows: boolean },
): VolumetricOcclusion {
	// The generator for this camera comes first; the one found without naming a camera is the
	// fallback.
	const generator = light.getShadowGenerator(camera) ?? light.getShadowGenerator();
	const hasShadows = light.getScene().shadowsEnabled && light.shadowEnabled;
	const isWrongCascade = generator?.getClassName() === "CascadedShadowGenerator" && light.getClassName() !== "DirectionalLight";
	if (!screenSpaceShadows) {
		return hasShadows && !isClustered && generator
			? { usesShadowMap: true, reason: byShadowMap }
			: {
					usesShadowMap: false,
					reason: 'Not occluded at all: this light has no shadow map and "Occlude Lights With Geometry" is disabled on the pipeline.',
				};
	}
	// The first condition that is met gives the reason, so order matters: a clustered light with
	// shadows disabled is told about the shadows. When none is met, the shadow map is used.
	const obstacles: [boolean, string][] = [
		[!hasShadows, `${byDepth}: shadows are disabled on this light or on the scene.`],
		[isClustered, `${byDepth}: clustered lighting doesn't support shadow maps.`],
		[!generator, `${byDepth}. Enable shadows on this light to use its shadow map instead, which is more accurate.`],
		[isWrongCascade, `${byDepth}: cascaded shadow maps are only supported on directional lights.`],
	];
	const reason = obstacles.find(([isMet]) => isMet)?.[1];
	return { usesShadowMap: !reason, reason: reason ?? byShadowMap };
}
