import type { Material, Node, Scene } from "korvale";
import { addArcRotateCamera, addFreeCamera } from "../../project/add/camera.ts";
import { addDirectionalLight, addHemisphericLight, addPointLight, addSpotLight } from "../../project/add/light.ts";
import { addPBRMaterial, addStandardMaterial } from "../../project/add/material.ts";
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
} from "../../project/add/mesh.ts";
import { addTransformNode } from "../../project/add/transform-node.ts";
import type { Command } from "../commands.ts";
import type { EditorWindow } from "../editor-window.ts";
import { createObjects } from "../edits/create-objects.ts";

/** Makes an object of the scene. Menus and context menus show the groups in their own order. */
export interface AddCommand {
	id: string;
	text: string;
	/** The object hangs under `parent`; without it, under nothing. */
	make(editor: EditorWindow, parent?: Node): Node;
}

/** Makes the object of a command as a step of the history. */
export function addObject(editor: EditorWindow, { make }: AddCommand, parent?: Node): void {
	createObjects(editor, () => [make(editor, parent)]);
}

export const addCommands = {
	node: [{ id: "add-transform-node", text: "Transform Node", make: addTransformNode }],
	mesh: [
		{ id: "add-box-mesh", text: "Box Mesh", make: addBoxMesh },
		{ id: "add-plane-mesh", text: "Plane Mesh", make: addPlaneMesh },
		{ id: "add-ground-mesh", text: "Ground Mesh", make: addGroundMesh },
		{ id: "add-sphere-mesh", text: "Sphere Mesh", make: addSphereMesh },
		{ id: "add-capsule-mesh", text: "Capsule Mesh", make: addCapsuleMesh },
		{ id: "add-cylinder-mesh", text: "Cylinder Mesh", make: addCylinderMesh },
		{ id: "add-torus-mesh", text: "Torus Mesh", make: addTorusMesh },
		{ id: "add-torus-knot-mesh", text: "Torus Knot Mesh", make: addTorusKnotMesh },
		{ id: "add-skybox-mesh", text: "Skybox Mesh", make: addSkyboxMesh },
		{ id: "add-empty-mesh", text: "Empty Mesh", make: addEmptyMesh },
	],
	light: [
		{ id: "add-point-light", text: "Point Light", make: addPointLight },
		{ id: "add-directional-light", text: "Directional Light", make: addDirectionalLight },
		{ id: "add-spot-light", text: "Spot Light", make: addSpotLight },
		{ id: "add-hemispheric-light", text: "Hemispheric Light", make: addHemisphericLight },
	],
	camera: [
		{ id: "add-free-camera", text: "Free Camera", make: addFreeCamera },
		{ id: "add-arc-rotate-camera", text: "Arc Rotate Camera", make: addArcRotateCamera },
	],
} satisfies Record<string, AddCommand[]>;

export const addGroups: AddCommand[][] = Object.values(addCommands);

/** The new material is returned, and used by nothing yet. */
export const materialCommands: { id: string; text: string; make(scene: Scene): Material }[] = [
	{ id: "add-pbr-material", text: "PBR Material", make: addPBRMaterial },
	{ id: "add-standard-material", text: "Standard Material", make: addStandardMaterial },
];

export const commands: Record<string, Command> = Object.fromEntries(
	addGroups.flat().map((command): [string, Command] => [command.id, { text: command.text, run: (editor) => addObject(editor, command) }]),
);
