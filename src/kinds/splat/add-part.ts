import { GaussianSplattingCompoundMesh, type GaussianSplattingMesh, type GaussianSplattingPartProxyMesh, type Scene } from "korvale";

/** One more part that shows the same splats; null when there are as many as can be drawn. */
export function addGaussianSplattingMeshPartProxyMesh(mesh: GaussianSplattingMesh, scene: Scene): GaussianSplattingPartProxyMesh | null {
	return new GaussianSplattingCompoundMesh("GaussianSplattingCompoundMesh", scene).addPart(mesh);
}
