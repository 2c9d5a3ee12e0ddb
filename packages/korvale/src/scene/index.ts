export { AssetContainer } from "./assetContainer.ts";
export { CastSameShadows, type Clones, JoinClones } from "./clones.ts";
export type { FrameStage, StageListener } from "./frameStages.ts";
export { createHelperScene } from "./helperScene.ts";
export { type AnimationRange, Node } from "./node.ts";
export { type ListedObject, type ListName, listNames, ObjectLists, type ObjectOf } from "./objectLists.ts";
export { Scene } from "./scene.ts";
export { readPointerPosition } from "./scenePointer.ts";
export type { MeshPredicate, TrianglePredicate } from "./services.ts";
export { readTransformRecord, TransformNode } from "./transformNode.ts";
export type { DefaultEnvironmentOptions, DefaultSkyboxOptions } from "./viewerHelpers.ts";
export { writeRotation } from "./writeRotation.ts";

import "./viewerHelpers.ts";
