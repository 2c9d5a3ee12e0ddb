import { CascadedShadowGenerator, type Node, Vector3 } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { addFreeCamera } from "../../kinds/camera.ts";
import { addDirectionalLight } from "../../kinds/light.ts";
import { addBoxMesh, addGroundMesh } from "../../kinds/mesh/primitives.ts";

/** What a new scene shows until it is saved for the first time: a box on the ground in the sun, and a camera on it. */
export function createNewSceneDefaultNodes(editor: EditorWindow): Node[] {
	const camera = addFreeCamera(editor);
	camera.speed = 200;
	camera.maxZ = 1_500_000;
	camera.position = new Vector3(500, 140, -500);
	camera.target = new Vector3(0, 50, 0);

	const ground = addGroundMesh(editor);
	ground.name = "ground";

	const box = addBoxMesh(editor);
	box.name = "box";
	box.position.y = 50;

	const sun = addDirectionalLight(editor);
	sun.name = "sun";
	const shadows = new CascadedShadowGenerator(4096, sun, true);
	shadows.lambda = 1;
	shadows.bias = 0.01;
	shadows.getShadowMap()?.renderList?.push(box);

	return [sun, camera, box, ground];
}
