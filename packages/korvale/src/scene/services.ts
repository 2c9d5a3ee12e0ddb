import type { Camera } from "../cameras/index.ts";
import type { StandardMaterial } from "../materials/index.ts";
import type { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh, Mesh } from "../meshes/index.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import type { PhysicsEngine, PhysicsPlugin } from "../physics/index.ts";
import type { PickingInfo, Ray } from "../picking/index.ts";
import type { Sprite } from "../sprites/index.ts";
import type { BaseTexture } from "../textures/index.ts";
import type { Scene } from "./scene.ts";

export type MeshPredicate = (mesh: AbstractMesh) => boolean;
export type TrianglePredicate = (p0: Vector3, p1: Vector3, p2: Vector3, ray: Ray, mesh: AbstractMesh) => boolean;

/**
 * Functions of the scene that are implemented in other folders. Each folder registers its functions here when it is loaded. So
 * the scene doesn't import any of them, and modules can be loaded in any order.
 */
export interface SceneServices {
	/** The nearest hit. If there is none, a result with `hit` false. */
	pickWithRay(scene: Scene, ray: Ray, predicate?: MeshPredicate, trianglePredicate?: TrianglePredicate): PickingInfo;
	/** The nearest hit of each mesh, sorted by distance. */
	multiPickWithRay(scene: Scene, ray: Ray, predicate?: MeshPredicate): PickingInfo[];
	/** The nearest sprite at a point of the view. */
	pickSprite(scene: Scene, x: number, y: number, predicate?: (sprite: Sprite) => boolean, camera?: Camera | null): PickingInfo;
	createRay(origin: Vector3, direction: Vector3, length: number): Ray;
	createPickingRay(scene: Scene, x: number, y: number, camera: Camera | null): Ray;
	moveWithCollisions(mover: AbstractMesh, offset: Vector3): void;
	createPhysicsEngine(scene: Scene, plugin?: PhysicsPlugin): PhysicsEngine;
	createDefaultMaterial(scene: Scene): StandardMaterial;
	createDefaultCameraAndLight(scene: Scene): void;
	createDefaultEnvironment(scene: Scene, options?: PlainRecord): PlainRecord;
	createDefaultSkybox(scene: Scene, texture: BaseTexture, options?: PlainRecord): Mesh;
}

export const sceneServices: Partial<SceneServices> = {};

export function service<K extends keyof SceneServices>(name: K): SceneServices[K] {
	const found = sceneServices[name];
	if (!found) {
		throw new Error(`Scene.${name} needs the whole engine package: import it from "korvale".`);
	}
	return found as SceneServices[K];
}
