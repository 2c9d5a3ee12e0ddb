import type { AbstractMesh, AnimationGroup, Camera, Light, PlainRecord, TransformNode } from "korvale";

/** What one load of a scene folder created. The objects belong to the scene. */
export interface SceneLoadResult {
	lights: Light[];
	meshes: AbstractMesh[];
	cameras: Camera[];
	sceneLinks: TransformNode[];
	transformNodes: TransformNode[];
	animationGroups: AnimationGroup[];
	particleSystems: PlainRecord[];
	soundNodes: TransformNode[];
	spriteMaps: TransformNode[];
	spriteManagers: TransformNode[];
}

export const createSceneLoadResult = (): SceneLoadResult => ({
	lights: [],
	meshes: [],
	cameras: [],
	sceneLinks: [],
	transformNodes: [],
	animationGroups: [],
	particleSystems: [],
	soundNodes: [],
	spriteMaps: [],
	spriteManagers: [],
});
