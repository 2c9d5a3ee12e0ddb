// Readers of foreign model files. Importing this package registers them all; to add one, copy the smallest (stl/) and
// export it here.

export { DracoDecoder } from "./gltf/draco.ts";
export { gltfLoader } from "./gltf/gltfLoader.ts";
export { objLoader } from "./obj/objLoader.ts";
export { splatLoader } from "./splats/splatLoader.ts";
export { stlLoader } from "./stl/stlLoader.ts";
