/*
 * Sorts the objects that one load created into lists by their kind. Each list is a pass of its own
 * over `created`, so it keeps the order of creation. An object that no guard accepts is in none of
 * them. The result's type is derived from the returned object, so a list added there is in the
 * type as well.
 */
import type { AbstractMesh, AnimationGroup } from "korvale";
import { classNameOf } from "../../tools/guards/class-name.ts";
import { isAbstractMesh, isCamera, isCollisionMesh, isLight, isTransformNode } from "../../tools/guards/nodes.ts";
import { isAnyParticleSystem } from "../../tools/guards/particles.ts";
import { isSceneLinkNode } from "../../tools/guards/scene.ts";
import { isSoundNode } from "../../tools/guards/sound.ts";
import { isSpriteManagerNode, isSpriteMapNode } from "../../tools/guards/sprites.ts";

/** What one load of a scene folder created. The objects belong to the scene. */
export type SceneLoadResult = ReturnType<typeof createSceneLoadResult>;

export function createSceneLoadResult(created: readonly object[]) {
	const isMesh = (object: unknown): object is AbstractMesh => isAbstractMesh(object) || isCollisionMesh(object);
	// Goes by the class name, without importing the class as a value.
	const isAnimationGroup = (object: unknown): object is AnimationGroup => classNameOf(object) === "AnimationGroup";
	// `filter` makes new arrays: changing a list changes neither `created` nor the scene.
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
