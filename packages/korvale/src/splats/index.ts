export { GaussianSplattingCompoundMesh, GaussianSplattingPartProxyMesh } from "./gaussianSplattingCompoundMesh.ts";
export { GaussianSplattingMesh, GaussianSplattingMeshBase } from "./gaussianSplattingMesh.ts";
export { bytesPerSplat } from "./splatData.ts";
export { FindSplatSurface } from "./splatSurface.ts";
