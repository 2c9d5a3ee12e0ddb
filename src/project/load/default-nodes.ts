import { CascadedShadowGenerator, type Node, Vector3 } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { addFreeCamera } from "../../kinds/camera.ts";
import { addDirectionalLight } from "../../kinds/light.ts";
import { addBoxMesh, addGroundMesh } from "../../kinds/mesh/primitives.ts";
import { digestText } from "../../tools/digest.ts";
import { isLight, isMesh } from "../../tools/guards/nodes.ts";

/** What a new scene shows until it is saved for the first time: a box on the ground in the sun, and a camera on it. */
export function createNewSceneDefaultNodes(editor: EditorWindow): Node[] {
	const camera = addFreeCamera(editor);
	camera.speed = 200;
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

/**
 * Gives the nodes of a new scene the same ids at each load, until it is saved: scenes that link to it, and their games, refer to
 * these ids.
 */
export function identifyDefaultNodes(nodes: readonly Node[], relativeScenePath: string): void {
	const digest = digestText(relativeScenePath);
	// Nodes are sorted by these numbers. They are smaller than those of all other objects.
	const firstNumber = digest % 10 ** 12;
	for (const [index, node] of nodes.toSorted((a, b) => a.uniqueId - b.uniqueId).entries()) {
		const id = `${digest.toString(36)}-${index}`;
		Object.assign(node, { id, uniqueId: firstNumber + index });
		if (isMesh(node) && node.geometry) {
			Object.assign(node.geometry, { id, uniqueId: firstNumber + index });
		}
		for (const shadows of (isLight(node) && node.getShadowGenerators()?.values()) || []) {
			shadows.id = id;
		}
	}
}
