import { CameraEffects } from "../effects/cameraEffects.ts";
import { BehindGlass } from "../glass/behindGlass.ts";
import { TextureLayers } from "../layers/textureLayers.ts";
import { Mirrors } from "../mirrors/mirrors.ts";
import { SelectionOutline } from "../outline/selectionOutline.ts";
import { ShadowMaps } from "../shadows/shadowMaps.ts";
import { SurroundingsShadows } from "../surroundingsShadows/surroundingsShadows.ts";
import type { PictureStep, Stage } from "./picture.ts";
import { SceneStep } from "./sceneStep.ts";

/** The steps of a picture, in their order. */
export const pictureSteps: ((stage: Stage) => PictureStep)[] = [
	(stage) => new ShadowMaps(stage),
	(stage) => new SurroundingsShadows(stage),
	(stage) => new Mirrors(stage),
	(stage) => new BehindGlass(stage),
	(stage) => new TextureLayers(stage, true),
	(stage) => new SceneStep(stage),
	(stage) => new CameraEffects(stage),
	(stage) => new SelectionOutline(stage),
	(stage) => new TextureLayers(stage, false),
];
