import type { Scene } from "korvale";
import { isEditorCamera } from "../../../../../tools/guards/nodes.ts";
import type { Row } from "../../../../fields/row-kinds.ts";
import { defaultPipelineSections } from "./default-pipeline.ts";
import { lightScatteringSection } from "./light-scattering.ts";
import { motionBlurSection } from "./motion-blur.ts";
import { ssaoSection } from "./ssao.ts";
import { ssrSection } from "./ssr.ts";
import { taaSection } from "./taa.ts";

/** The viewport looks through a camera of its own at first, which no game has. */
function describeOwner({ activeCamera }: Scene): string {
	return isEditorCamera(activeCamera)
		? "Effects of Editor Camera. Games use those of their own camera."
		: `Effects of ${activeCamera?.name ?? "no camera"}.`;
}

/** The post-processing effects of the active camera, in the order of the inspector. */
export const effectSectionsOfScene: readonly Row<Scene>[] = [
	{ kind: "info", text: describeOwner },
	...defaultPipelineSections,
	taaSection,
	ssaoSection,
	motionBlurSection,
	ssrSection,
	lightScatteringSection,
];
