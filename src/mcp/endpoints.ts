/*
 * Builds the table of tools that an agent can call by name. The handlers of all tool modules are
 * merged into one record, and a loop then wraps each in its argument and refusal layers and stores
 * the result in a shared object. The batch tool receives that object while it is still empty, so
 * it must look names up when it runs, not when it is created.
 */
import { withCheckedArguments, withReadArguments } from "./arguments.ts";
import { createBatchHandler } from "./batch.ts";
import type { MCPToolHandler } from "./handler.ts";
import { withNamesakes } from "./objects.ts";
import { withRefusals } from "./refusals.ts";
import { agentScriptsHandlers } from "./tools/agent-scripts.ts";
import { animationsHandlers } from "./tools/animations.ts";
import { assetsHandlers } from "./tools/assets.ts";
import { decalsHandlers } from "./tools/decals.ts";
import { lightsAndCamerasHandlers } from "./tools/lights-and-cameras.ts";
import { marketplaceHandlers } from "./tools/marketplace.ts";
import { materialsHandlers } from "./tools/materials.ts";
import { meshesHandlers } from "./tools/meshes.ts";
import { particlesAndSoundsHandlers } from "./tools/particles-and-sounds.ts";
import { playHandlers } from "./tools/play.ts";
import { sceneHandlers } from "./tools/scene.ts";
import { scriptValuesHandlers } from "./tools/script-values.ts";
import { scriptsHandlers } from "./tools/scripts.ts";

/**
 * Must stay this one object: the batch handler keeps the reference, and the loop below fills it,
 * execute_batch included.
 */
const endpoints: Record<string, MCPToolHandler> = {};

/** Name → tool, whatever arguments it takes. */
export const handlers: Readonly<Record<string, MCPToolHandler>> = {
	...sceneHandlers,
	...lightsAndCamerasHandlers,
	...meshesHandlers,
	...decalsHandlers,
	...materialsHandlers,
	...assetsHandlers,
	...particlesAndSoundsHandlers,
	...animationsHandlers,
	...marketplaceHandlers,
	...playHandlers,
	...scriptsHandlers,
	...scriptValuesHandlers,
	...agentScriptsHandlers,
	execute_batch: createBatchHandler(endpoints),
};

for (const [name, handler] of Object.entries(handlers)) {
	// Tools for games ignore arguments that they can't use.
	const checked = Object.hasOwn(playHandlers, name) ? handler : withCheckedArguments(name, withNamesakes(handler));
	// The outermost wrapper encloses the other layers, so what they throw passes through it too.
	endpoints[name] = withRefusals(name, withReadArguments(name, checked));
}

/** Name → tool. A batch can run any of them, even another batch. */
export const MCPEndpoints: Readonly<Record<string, MCPToolHandler>> = endpoints;
