// The public names of the engine. Each folder exports its own; look for a class in the folder of its kind.

import "./collisions/moveWithCollisions.ts";

export * from "./animations/index.ts";
export * from "./audio/index.ts";
export * from "./cameras/index.ts";
export type { CustomShader, LitLayer, ShaderTextureType, ShaderUniformType } from "./draw/surface/customShader.ts";
export type { ShaderContext } from "./draw/surface/shaderContext.ts";
export type { Value as ShaderNode } from "./draw/tsl.ts";
export * from "./engine/index.ts";
export * from "./gizmos/index.ts";
export {
	type BlockOutput,
	type BlockPlugs,
	type BlockValue,
	BlockValueTypes,
	GraphBlock,
	GraphError,
	GraphRisk,
	readBlocks,
} from "./graphs/graphBlock.ts";
export * from "./instrumentation/index.ts";
export * from "./layers/index.ts";
export * from "./lights/index.ts";
export * from "./loading/index.ts";
export * from "./materials/index.ts";
export * from "./maths/index.ts";
export * from "./meshes/index.ts";
export * from "./misc/index.ts";
export * from "./particles/index.ts";
export * from "./physics/index.ts";
export * from "./picking/index.ts";
export * from "./postProcesses/index.ts";
export * from "./scene/index.ts";
export * from "./splats/index.ts";
export * from "./sprites/index.ts";
export * from "./textures/index.ts";
