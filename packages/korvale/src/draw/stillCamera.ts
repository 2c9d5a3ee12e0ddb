import type { OrthographicCamera, PerspectiveCamera } from "three/webgpu";

/** Lets a camera stand where its world matrix says: the library would work that out anew for every picture. */
export function still<T extends PerspectiveCamera | OrthographicCamera>(camera: T): T {
	camera.matrixAutoUpdate = false;
	camera.matrixWorldAutoUpdate = false;
	return camera;
}
