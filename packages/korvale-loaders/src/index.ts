// Readers of foreign model files. Importing this package registers them all; to add one, copy the smallest (stl/), export it
// here, and name in readers.ts what reads its bytes beside the page.

export { DracoDecoder } from "./gltf/draco.ts";
export { gltfLoader } from "./gltf/gltfLoader.ts";
export { objLoader } from "./obj/objLoader.ts";
export { splatLoader } from "./splats/splatLoader.ts";
export { stlLoader } from "./stl/stlLoader.ts";
