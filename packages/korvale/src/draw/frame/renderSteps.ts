import { CameraEffects } from "../effects/cameraEffects.ts";
import { IblShadows } from "../iblShadows/iblShadows.ts";
import { TextureLayers } from "../layers/textureLayers.ts";
import { Mirrors } from "../mirrors/mirrors.ts";
import { SelectionOutline } from "../outline/selectionOutline.ts";
import { ShadowMaps } from "../shadows/shadowMaps.ts";
import { TransmissionStep } from "../transmission/transmissionStep.ts";
import type { RenderStep, SceneContext } from "./renderView.ts";
import { SceneStep } from "./sceneStep.ts";

/** The steps that render a view, in their order. */
export const renderSteps: ((context: SceneContext) => RenderStep)[] = [
	(context) => new ShadowMaps(context),
	(context) => new IblShadows(context),
	(context) => new Mirrors(context),
	(context) => new TransmissionStep(context),
	(context) => new TextureLayers(context, true),
	(context) => new SceneStep(context),
	(context) => new CameraEffects(context),
	(context) => new SelectionOutline(context),
	(context) => new TextureLayers(context, false),
];
