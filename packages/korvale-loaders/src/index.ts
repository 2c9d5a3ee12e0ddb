// Readers of foreign model files. Importing this package registers them all; to add one, copy the smallest (stl/) and
// import it here.

export { gltfLoader } from "./gltf/gltfLoader.ts";
