import { isRenderingVideo } from "../tools/activity.ts";
import { withCheckedArguments, withReadArguments } from "./arguments.ts";
import { createBatchHandler } from "./batch.ts";
import type { MCPToolHandler } from "./handler.ts";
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

const endpoints: Record<string, MCPToolHandler> = {};

/** Name → what it does, whatever stands in its arguments. */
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

/** These leave scene, view and files as they are. Every other tool counts as changing them, and so does a new one. */
const isReadOnly = (name: string) =>
	name !== "get_screenshot" && /^(get|list|read|search|inspect)_|^(open_marketplace|execute_batch)$/.test(name);

/** A video is drawn frame by frame: the rest of it would show what a tool does meanwhile, and a screenshot moves its bodies on. */
const withVideoLock =
	(name: string, handler: MCPToolHandler): MCPToolHandler =>
	(scene, data, options) => {
		if (isRenderingVideo() && !isReadOnly(name)) {
			throw new Error(
				"A video of the scene is being drawn, and this would show in it. Wait until that is over, or ask the user to cancel it.",
			);
		}
		return handler(scene, data, options);
	};

for (const [name, handler] of Object.entries(handlers)) {
	// What those for games can't use counts as absent.
	const checked = Object.hasOwn(playHandlers, name) ? handler : withCheckedArguments(name, handler);
	endpoints[name] = withVideoLock(name, withReadArguments(name, checked));
}

/** Name → what it does. A batch runs any of them, another batch included. */
export const MCPEndpoints: Readonly<Record<string, MCPToolHandler>> = endpoints;
