import type { OrthographicCamera, PerspectiveCamera } from "three/webgpu";

/** Keeps a camera's world matrix as it was set: three.js would compute it anew for every frame. */
export function still<T extends PerspectiveCamera | OrthographicCamera>(camera: T): T {
	camera.matrixAutoUpdate = false;
	camera.matrixWorldAutoUpdate = false;
	return camera;
}
