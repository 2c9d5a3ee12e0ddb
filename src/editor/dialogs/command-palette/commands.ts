/*
 * Builds lists of editor commands by joining the texts of the shared item tables with functions
 * that do the work. Each getter made by bind takes the editor and perhaps a parent, and returns
 * fresh commands whose actions remember both. The commands for materials and for the project are
 * written out by hand, since they take no parent.
 */
import type { Material, Node, Scene } from "korvale";
import { addArcRotateCamera, addFreeCamera } from "../../../project/add/camera.ts";
import { addDirectionalLight, addHemisphericLight, addPointLight, addSpotLight } from "../../../project/add/light.ts";
import { addPBRMaterial, addStandardMaterial } from "../../../project/add/material.ts";
import {
	addBoxMesh,
	addCapsuleMesh,
	addCylinderMesh,
	addEmptyMesh,
	addGroundMesh,
	addPlaneMesh,
	addSkyboxMesh,
	addSphereMesh,
	addTorusKnotMesh,
	addTorusMesh,
} from "../../../project/add/mesh.ts";
import { addTransformNode } from "../../../project/add/transform-node.ts";
import { saveProject } from "../../../project/save/save.ts";
import {
	type CommandItem,
	cameraCommandItems,
	lightCommandItems,
	meshCommandItems,
	nodeCommandItems,
} from "../../../tools/command-items.ts";
import type { EditorWindow } from "../../editor-window.ts";

// One table per kind of command; menus, context menus and the palette all read them. A new add command is an item in
// tools/command-items.ts and its factory here.

export interface EditorCommand {
	key: string;
	text: string;
	label: string;
	channelKey?: string;
	disabled?: boolean;
	action: () => unknown;
}

/**
 * The parent is optional, so a factory has to cope with undefined.
 */
type Factory = (editor: EditorWindow, parent?: Node) => unknown;

/**
 * Both tables share the key type K, so an item without a factory of the same name doesn't compile.
 */
function bind<K extends string>(items: Record<K, CommandItem>, factories: Record<K, Factory>) {
	// The commands keep the order of the item table, not that of the factories. Nothing is added
	// until an action is called.
	return (editor: EditorWindow, parent?: Node): EditorCommand[] =>
		(Object.keys(items) as K[]).map((name) => ({ ...items[name], action: () => factories[name](editor, parent) }));
}

export const getNodeCommands = bind(nodeCommandItems, {
	// Here void drops the result, so this action returns undefined, while factories passed
	// directly hand theirs on to the caller.
	transformNode: (editor, parent) => void addTransformNode(editor, parent),
});

export const getMeshCommands = bind(meshCommandItems, {
	box: addBoxMesh,
	plane: addPlaneMesh,
	ground: addGroundMesh,
	sphere: addSphereMesh,
	capsule: addCapsuleMesh,
	cylinder: addCylinderMesh,
	torus: addTorusMesh,
	torusKnot: addTorusKnotMesh,
	skybox: addSkyboxMesh,
	emptyMesh: addEmptyMesh,
});

export const getLightCommands = bind(lightCommandItems, {
	pointLight: addPointLight,
	directionalLight: addDirectionalLight,
	spotLight: addSpotLight,
	hemisphericLight: addHemisphericLight,
});

export const getCameraCommands = bind(cameraCommandItems, {
	freeCamera: addFreeCamera,
	arcRotateCamera: addArcRotateCamera,
});

/** The new material is returned, and used by nothing yet. */
export function getMaterialCommands(editor: EditorWindow): EditorCommand[] {
	// The scene is read when the action runs, not when the list is made, so the list can be built
	// earlier. The preview must have a scene by then.
	const create = (add: (scene: Scene) => Material) => () => add(editor.layout.preview.scene!);
	return [
		{
			key: "add-pbr-material",
			text: "PBR Material",
			label: "Add a new PBR material to the scene",
			action: create(addPBRMaterial),
		},
		{
			key: "add-standard-material",
			text: "Standard Material",
			label: "Add a new standard material to the scene",
			action: create(addStandardMaterial),
		},
	];
}

export function getProjectCommands(editor: EditorWindow): EditorCommand[] {
	// The action returns before the save has finished, so a caller can't wait for it.
	return [{ key: "save-project", text: "Save", label: "Saves the project.", action: () => void saveProject(editor) }];
}

/** All add commands, in the groups in which the menus show them. */
export function getAddCommandGroups(editor: EditorWindow, parent?: Node): EditorCommand[][] {
	// The order is nodes, meshes, lights, cameras, and the same parent goes to each group.
	// Materials aren't among them; they come from getMaterialCommands.
	return [getNodeCommands, getMeshCommands, getLightCommands, getCameraCommands].map((getCommands) => getCommands(editor, parent));
}
