export * from "./assetContainer.ts";
export * from "./frameStages.ts";
export * from "./lastScene.ts";
export * from "./node.ts";
export * from "./nodeRecord.ts";
export * from "./objectLists.ts";
export * from "./scene.ts";
export * from "./services.ts";
export * from "./transformNode.ts";
export type { DefaultEnvironmentOptions, DefaultSkyboxOptions } from "./viewerHelpers.ts";

import "./viewerHelpers.ts";
