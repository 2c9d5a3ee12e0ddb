/** What agents read before they write an automation script. Its example runs without changes. */
export const editorReference = `# Automation scripts of the Korvale Editor

An automation script runs in the editor's window. It gets the live \`editor\`, and can do to the open scene whatever the editor can.

## Skeleton

A ".js" file in the project's folder "agentdata", written with write_agent_script and run with run_agent_script:

export async function main(editor) {
	// ...
	return "A short text that you get as the result.";
}

## Imports

- "korvale": the engine (Vector3, Quaternion, Color3, MeshBuilder, VertexData, Mesh, TransformNode, Tools, ...).
- Beside it: "korvale-materials", "korvale-gui", "korvale-loaders", "korvale-addons".
- "korvale-editor": the editor's own helpers, such as UniqueNumber.
Names such as "@korvale/core/..." are rewritten to these. You always get the engine that the editor itself runs on.

## The editor

editor.layout.preview, the viewport:
- scene: the edited scene. Begin here.
- engine, and camera: the editor's own camera.
- clusteredLightContainer: takes many lights without shadows (addLight).
- switchToCamera(camera): looks through another camera; each camera keeps its effects.
editor.layout.graph, the tree of the scene:
- refresh(): call it after you have added or removed nodes.
- setSelectedNode(node), getSelectedNodes().
editor.layout.inspector:
- setEditedObject(object), forceUpdate().
editor.layout.assets, the assets browser:
- refresh().
editor.layout.console:
- log(text), warn(text), error(text): the user reads them, and you do with get_console_logs.
editor.path: the folder of the application.

## Conventions

- Never save the project: the user reviews your work, and saves it.
- The folder "agentdata" is removed when you have finished your answer.
- Lengths are centimetres, angles radians; y points up.
- Make objects in the live scene. Each needs an \`id\` (Tools.RandomId()) and a \`uniqueId\` (UniqueNumber.Get()), or it can't be selected, inspected and saved.
- For many copies make instances of one mesh, with the same parent, not clones. The root of a model has no geometry: the tool create_instance repeats all of it.
- Nodes of imported models have a rotationQuaternion: \`rotation\` does nothing until that is null.
- When you are done, refresh the graph and select a node that stands for your work.
- The editor's sources describe everything else.

## Example: a forest of 200 trees

import { Tools } from "korvale";
import { UniqueNumber } from "korvale-editor";

export async function main(editor) {
	const { preview, graph } = editor.layout;
	const tree = preview.scene.getMeshByName("Tree");
	if (!tree?.getTotalVertices()) {
		return 'There is no mesh named "Tree" with geometry.';
	}
	const size = 20000;
	for (let index = 0; index < 200; index++) {
		const instance = tree.createInstance("Tree " + (index + 1));
		instance.id = Tools.RandomId();
		instance.uniqueId = UniqueNumber.Get();
		instance.parent = tree.parent;
		instance.position.set((Math.random() - 0.5) * size, tree.position.y, (Math.random() - 0.5) * size);
		instance.rotation.set(0, Math.random() * Math.PI * 2, 0);
		const scale = 0.8 + Math.random() * 0.5;
		instance.scaling.set(scale, scale, scale);
	}
	await graph.refresh();
	graph.setSelectedNode(tree);
	return "Scattered 200 trees.";
}

## When to use scripts

For geometry of your own, for scattering by a rule, and for changes of many objects. Build ordinary scenes with the other tools: the result stays simple, and easy to edit by hand. What a script makes is ordinary content of the scene, like everything else.
`;
