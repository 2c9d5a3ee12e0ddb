/*
 * The page that the test of the scene view drives from outside. `show` has to come first: it
 * renders a view whose scene listens for the window's focus, and `paint` then swaps the file
 * access and sends that event.
 */
import { files } from "desktop-shell/page";
import { FreeCamera, MeshBuilder, type Scene, StandardMaterial, Texture, Vector3 } from "korvale";
import { createRoot } from "react-dom/client";
import { SceneView } from "./scene-view.tsx";

/** Shows a preview of this image. */
export function show(path: string): void {
	const fill = (scene: Scene) => {
		new FreeCamera("camera", new Vector3(0, 0, -2), scene);
		const material = new StandardMaterial("picture", scene);
		// The scene has no light, and the image's colours have to arrive unchanged to be compared
		// exactly.
		material.disableLighting = true;
		material.diffuseTexture = new Texture(path, scene);
		MeshBuilder.CreatePlane("canvas", { size: 4 }, scene).material = material;
	};
	createRoot(document.getElementById("root")!).render(<SceneView fill={fill} />);
}

/** Another program fills the image with this colour, and the user comes back from there. */
export async function paint(color: string): Promise<void> {
	const canvas = new OffscreenCanvas(8, 8);
	const context = canvas.getContext("2d")!;
	context.fillStyle = color;
	context.fillRect(0, 0, 8, 8);
	const bytes = await (await canvas.convertToBlob()).arrayBuffer();
	// Has to happen before the event, which makes the view look for changed images. The new tag
	// marks the file as changed, and any path now reads as the painted image.
	Object.assign(files, { getTags: async () => ["newer"], read: async () => new Uint8Array(bytes) });
	window.dispatchEvent(new Event("focus"));
}
