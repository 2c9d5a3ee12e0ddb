import type { Scene } from "korvale";
import type { Row } from "../../../../fields/row-kinds.ts";
import { defaultPipelineSections } from "./default-pipeline.ts";
import { lightScatteringSection } from "./light-scattering.ts";
import { motionBlurSection } from "./motion-blur.ts";
import { ssaoSection } from "./ssao.ts";
import { ssrSection } from "./ssr.ts";
import { taaSection } from "./taa.ts";

/** The post-processing effects of the active camera, in the order of the inspector. */
export const effectSectionsOfScene: readonly Row<Scene>[] = [
	...defaultPipelineSections,
	taaSection,
	ssaoSection,
	motionBlurSection,
	ssrSection,
	lightScatteringSection,
];
