import type { BaseTexture } from "korvale";

/** Whether something in the scene shows the texture, so that it must not end. */
export function isTextureUsed(texture: BaseTexture): boolean {
	const scene = texture.getScene();
	if (!scene) {
		return false;
	}
	return (
		scene.environmentTexture === texture ||
		[...scene.materials, ...scene.multiMaterials].some((material) => material.hasTexture(texture)) ||
		scene.cameras.some(({ postProcesses }) => postProcesses.some((effect) => effect.hasTexture(texture))) ||
		scene.particleSystems.some((system) => (system as { particleTexture?: unknown }).particleTexture === texture)
	);
}
