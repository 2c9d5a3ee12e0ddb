// Loaders for model files of other programs. Importing this package registers them all. To add one, copy the smallest (stl/),
// export it here, and add its reader to readers.ts if it should run in a worker.

export { decodeText } from "./decodeText.ts";
export { DracoDecoder } from "./gltf/draco.ts";
export { gltfLoader } from "./gltf/gltfLoader.ts";
export { FreeId } from "./gltf/nodeTree.ts";
export { ListMaterialImages } from "./obj/mtl.ts";
export { objLoader } from "./obj/objLoader.ts";
export { splatLoader } from "./splats/splatLoader.ts";
export { stlLoader } from "./stl/stlLoader.ts";
