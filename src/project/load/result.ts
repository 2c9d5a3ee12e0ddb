import type { AbstractMesh, AnimationGroup, Camera, Light, PlainRecord, TransformNode } from "korvale";
import { classNameOf } from "../../tools/guards/class-name.ts";
import { isAbstractMesh, isCamera, isCollisionMesh, isLight, isTransformNode } from "../../tools/guards/nodes.ts";
import { isAnyParticleSystem } from "../../tools/guards/particles.ts";
import { isSceneLinkNode } from "../../tools/guards/scene.ts";
import { isSoundNode } from "../../tools/guards/sound.ts";
import { isSpriteManagerNode, isSpriteMapNode } from "../../tools/guards/sprites.ts";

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

export function createSceneLoadResult(created: readonly object[]): SceneLoadResult {
	const isMesh = (object: unknown): object is AbstractMesh => isAbstractMesh(object) || isCollisionMesh(object);
	const isAnimationGroup = (object: unknown): object is AnimationGroup => classNameOf(object) === "AnimationGroup";
	return {
		lights: created.filter(isLight),
		meshes: created.filter(isMesh),
		cameras: created.filter(isCamera),
		sceneLinks: created.filter(isSceneLinkNode),
		transformNodes: created.filter(isTransformNode),
		animationGroups: created.filter(isAnimationGroup),
		particleSystems: created.filter(isAnyParticleSystem),
		soundNodes: created.filter(isSoundNode),
		spriteMaps: created.filter(isSpriteMapNode),
		spriteManagers: created.filter(isSpriteManagerNode),
	};
}
