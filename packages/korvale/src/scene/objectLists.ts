import type { AnimationGroup } from "../animations/index.ts";
import type { Camera } from "../cameras/index.ts";
import type { Light } from "../lights/index.ts";
import type { Material, MultiMaterial } from "../materials/index.ts";
import type { AbstractMesh, Geometry, MorphTargetManager, Skeleton } from "../meshes/index.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import type { BaseTexture } from "../textures/index.ts";
import type { TransformNode } from "./transformNode.ts";

/** Lists that a scene and an asset container have in common. */
export class ObjectLists {
	meshes: AbstractMesh[] = [];
	transformNodes: TransformNode[] = [];
	lights: Light[] = [];
	cameras: Camera[] = [];
	materials: Material[] = [];
	multiMaterials: MultiMaterial[] = [];
	textures: BaseTexture[] = [];
	geometries: Geometry[] = [];
	skeletons: Skeleton[] = [];
	morphTargetManagers: MorphTargetManager[] = [];
	animationGroups: AnimationGroup[] = [];
	particleSystems: PlainRecord[] = [];
}
