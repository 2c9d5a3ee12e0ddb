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

/** These tools change neither the scene, nor the view, nor files. Every other tool, also a new one, counts as changing them. */
const isReadOnly = (name: string) =>
	name !== "get_screenshot" && /^(get|list|read|search|inspect)_|^(open_marketplace|execute_batch)$/.test(name);

/** A video is rendered frame by frame: its remaining frames would show what a tool changes meanwhile, and a screenshot advances physics. */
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
	// Tools for games ignore arguments that they can't use.
	const checked = Object.hasOwn(playHandlers, name) ? handler : withCheckedArguments(name, handler);
	endpoints[name] = withVideoLock(name, withReadArguments(name, checked));
}

/** Name → tool. A batch can run any of them, even another batch. */
export const MCPEndpoints: Readonly<Record<string, MCPToolHandler>> = endpoints;
