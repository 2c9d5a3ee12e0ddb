import { Color3, Material, type Scene, StandardMaterial } from "korvale";

/** How an overlay looks: one bright colour that needs no light, just in front of what it lies on. */
export function createOverlayMaterial(scene: Scene, name: string, color: Color3, alpha: number): StandardMaterial {
	const material = new StandardMaterial(name, scene);
	material.diffuseColor = new Color3(0, 0, 0);
	material.emissiveColor = color.clone();
	material.disableLighting = true;
	material.fogEnabled = false;
	material.transparencyMode = Material.MATERIAL_ALPHABLEND;
	material.alpha = alpha;
	material.zOffset = -10;
	// Far away, what lies on a surface has the same depth as the surface.
	material.zOffsetUnits = -20;
	material.doNotSerialize = true;
	return material;
}

export const navMeshColor = new Color3(1, 0, 1);
export const obstacleColor = new Color3(0, 1, 0);
