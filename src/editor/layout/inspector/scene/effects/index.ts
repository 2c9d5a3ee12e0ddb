import type { Scene } from "korvale";
import type { Row } from "../../../../fields/row-kinds.ts";
import { defaultPipelineSections } from "./default-pipeline.ts";
import { lightScatteringSection } from "./light-scattering.ts";

/** What the camera that is looked through does to its picture, in the order of the inspector. */
export const effectSectionsOfScene: readonly Row<Scene>[] = [...defaultPipelineSections, lightScatteringSection];
