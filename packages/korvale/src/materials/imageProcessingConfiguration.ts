import type { BaseTexture } from "../textures/index.ts";
import { MaterialPart } from "./materialPart.ts";

export const TonemappingOperator = { Hable: 0, Reinhard: 1, HejiDawson: 2, Photographic: 3 } as const;

/** Tone mapping and colour grading: converts linear colours to those of the screen. */
export class ImageProcessingConfiguration extends MaterialPart {
	static override serializedFields = {
		applyByPostProcess: "value",
		exposure: "value",
		contrast: "value",
		fromLinearSpace: "value",
		toneMappingEnabled: "value",
		toneMappingType: "value",
		ditheringEnabled: "value",
		ditheringIntensity: "value",
		vignetteEnabled: "value",
		colorGradingEnabled: "value",
		colorGradingTexture: "texture",
		colorGradingWithGreenDepth: "value",
		colorCurvesEnabled: "value",
	} as const;

	/** The camera's effects do this, so the material itself must not. */
	applyByPostProcess = false;
	exposure = 1;
	contrast = 1;
	/** Used by a camera's effects. Materials always compute light with linear colours. */
	fromLinearSpace = false;
	toneMappingEnabled = false;
	toneMappingType: number = TonemappingOperator.Hable;
	ditheringEnabled = false;
	ditheringIntensity = 1 / 255;
	vignetteEnabled = false;
	colorGradingEnabled = false;
	colorGradingTexture: BaseTexture | null = null;
	colorGradingWithGreenDepth = true;
	colorCurvesEnabled = false;
}
