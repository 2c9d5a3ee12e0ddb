import type { BaseTexture } from "../textures/index.ts";
import { MaterialPart } from "./materialPart.ts";

export const TonemappingOperator = { Hable: 0, Reinhard: 1, HejiDawson: 2, Photographic: 3 } as const;

/** Tone mapping and colour grading: from linear colours to what a screen shows. */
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

	/** The camera's effects do it, so the material itself must not. */
	applyByPostProcess = false;
	exposure = 1;
	contrast = 1;
	/** For a camera's effects. A material's own light is always linear. */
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
