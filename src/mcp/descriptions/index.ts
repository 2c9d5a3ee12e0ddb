import { agentScriptsTools } from "./agent-scripts.ts";
import { animationsTools } from "./animations.ts";
import { assetsTools } from "./assets.ts";
import { decalsTools } from "./decals.ts";
import { lightsAndCamerasTools } from "./lights-and-cameras.ts";
import { marketplaceTools } from "./marketplace.ts";
import { materialsTools } from "./materials.ts";
import { meshesTools } from "./meshes.ts";
import { particlesAndSoundsTools } from "./particles-and-sounds.ts";
import { playTools } from "./play.ts";
import { sceneTools } from "./scene.ts";
import { scriptValuesTools } from "./script-values.ts";
import { scriptsTools } from "./scripts.ts";
import type { ToolTable } from "./tool-table.ts";

/** Every tool, in the order in which agents list them. */
export const tools: ToolTable = {
	...sceneTools,
	...lightsAndCamerasTools,
	...meshesTools,
	...decalsTools,
	...materialsTools,
	...assetsTools,
	...particlesAndSoundsTools,
	...animationsTools,
	...marketplaceTools,
	...playTools,
	...scriptsTools,
	...scriptValuesTools,
	...agentScriptsTools,
	execute_batch: {
		description:
			"Runs several tools one after another in one request, which is much quicker than single calls. Answers the result or the error of each. When the user interrupts you, no further one begins.",
		arguments: {
			actions: {
				type: "array",
				items: { type: "object" },
				description: 'What to run, in order: { "endpoint": name of a tool, "data": its arguments }.',
			},
			continueOnError: { type: "boolean", description: "Go on after an entry that failed. Default: false." },
		},
	},
};
