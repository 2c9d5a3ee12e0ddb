import { GaussianSplattingCompoundMesh, type GaussianSplattingMesh, type GaussianSplattingPartProxyMesh, type Scene } from "korvale";

const compounds = new WeakMap<Scene, GaussianSplattingCompoundMesh>();

/** One more part that shows the same splats; null when there are as many as can be drawn. */
export function addGaussianSplattingMeshPartProxyMesh(mesh: GaussianSplattingMesh, scene: Scene): GaussianSplattingPartProxyMesh | null {
	const compound = compounds.get(scene) ?? new GaussianSplattingCompoundMesh("GaussianSplattingCompoundMesh", scene);
	compounds.set(scene, compound);
	return compound.addPart(mesh);
}
